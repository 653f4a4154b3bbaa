// Bundles a TypeScript program into a single JavaScript file, for tools such as the measurements.
import { basename, dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const target = fileURLToPath(new URL('../dist/tools/', import.meta.url))

/** Returns the path of the bundled file. */
export async function bundle(/** @type {string} */ entryPoint) {
  const { build } = await import('esbuild')
  // Two folders may each have a worker.ts, and be tested at the same time.
  const name = `${basename(dirname(entryPoint))}-${basename(entryPoint, '.ts')}.js`
  const outfile = join(target, name)
  await build({
    entryPoints: [entryPoint],
    outfile,
    bundle: true,
    platform: 'node',
    target: 'node22',
    format: 'esm',
    packages: 'external',
  })
  return outfile
}
