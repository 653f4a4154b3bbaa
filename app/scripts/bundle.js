// Bundles a TypeScript program into a single JavaScript file, for tools such as the measurements.
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const target = fileURLToPath(new URL('../dist/tools/', import.meta.url))

/** Returns the path of the bundled file. */
export async function bundle(/** @type {string} */ entryPoint) {
  const { build } = await import('esbuild')
  const outfile = join(target, basename(entryPoint).replace(/\.ts$/, '.js'))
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
