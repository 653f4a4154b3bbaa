/** Describes the tools to AI assistants: in the Model Context Protocol, and as OpenAI functions. */
import { ARG_TYPES, type Schema } from './argument-types'
import { TOOLS, type Tool } from './tools'

export function schemaFor({ name, args = [], required = [], types }: Tool): Schema {
  const typeOf = (argument: string): Schema => {
    const schema = types?.[argument] ?? ARG_TYPES[argument]
    if (!schema) throw new Error(`The tool ${name} takes ${argument}, which is not in ARG_TYPES.`)
    return schema
  }
  return {
    type: 'object',
    properties: Object.fromEntries(args.map((argument) => [argument, typeOf(argument)])),
    required,
    additionalProperties: false,
  }
}

export const mcpTools = () =>
  TOOLS.map((tool) => ({
    name: tool.name,
    description: tool.about,
    inputSchema: schemaFor(tool),
    annotations: {
      readOnlyHint: !tool.writes,
      destructiveHint: tool.changesEntry !== undefined,
      idempotentHint: !tool.writes,
      openWorldHint: false,
    },
  }))

export const openAiTools = () =>
  TOOLS.map((tool) => ({
    type: 'function',
    function: { name: tool.name, description: tool.about, parameters: schemaFor(tool) },
  }))
