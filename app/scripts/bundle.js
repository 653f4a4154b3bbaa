// Makes one plain file of a program that is written in TypeScript and runs beside the window, such as a measurement.
import { basename, join } from 'node:path'
import { fileURLToPath } from 'node:url'

const target = fileURLToPath(new URL('../dist/tools/', import.meta.url))

/** Gives the path of what Node can run. */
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
