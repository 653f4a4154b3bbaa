// Builds the program into app/dist: the main process, its threads, and the page that its window shows.
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { step } from './steps.js'

const root = fileURLToPath(new URL('../../', import.meta.url))
const source = join(root, 'app/src')
const target = join(root, 'app/dist')
const stamp = join(target, '.built')

/** What Google knows the program by: an `id` and a `secret`. Whoever builds it for others puts the file there. */
const googleClient = join(root, 'google-client.json')

/** What drives the browser could also download one. The program never does, and starts sooner without these parts. */
const DOWNLOADING = ['extract-zip', 'tar-fs', 'yargs']

/** Builds what has changed since the last build, if anything. */
export async function build() {
  if (!isUpToDate()) await step('Building the program…', buildAll)
}

async function buildAll() {
  const startedAt = new Date()
  const { build: bundle } = await import('esbuild')
  const google = existsSync(googleClient) ? JSON.parse(readFileSync(googleClient, 'utf8')) : {}
  await Promise.all([
    bundle({
      entryPoints: [join(source, 'main.ts'), join(source, 'core/all-rooms/long-work.ts')],
      outdir: target,
      bundle: true,
      platform: 'node',
      target: 'node22',
      format: 'esm',
      minifySyntax: true,
      minifyWhitespace: true,
      lineLimit: 120,
      logLevel: 'silent',
      define: {
        'process.env.ORVANE_GOOGLE_CLIENT_ID': JSON.stringify(google.id ?? ''),
        'process.env.ORVANE_GOOGLE_CLIENT_SECRET': JSON.stringify(google.secret ?? ''),
      },
      external: ['better-sqlite3', '@napi-rs/keyring', ...DOWNLOADING],
      alias: { 'proxy-agent': 'data:text/javascript,export const ProxyAgent = null' },
      banner: {
        js: "import * as nodeModule from 'node:module'; const require = nodeModule.createRequire(import.meta.url);",
      },
    }),
    bundle({
      entryPoints: [join(source, 'renderer/app.ts'), join(source, 'renderer/style.css')],
      outdir: join(target, 'renderer'),
      bundle: true,
      target: 'chrome123',
      logLevel: 'silent',
      format: 'iife',
      minify: true,
    }),
  ])
  writePage()
  writeFileSync(stamp, '')
  utimesSync(stamp, startedAt, startedAt)
}

/**
 * Writes the window's page with its script inside it, and lets it run no other. From a page on disk, the browser hides
 * what goes wrong in a script that is a file of its own, and the window could not tell the person.
 */
function writePage() {
  const script = readFileSync(join(target, 'renderer/app.js'), 'utf8')
  const digest = createHash('sha256').update(script).digest('base64')
  const page = readFileSync(join(source, 'renderer/index.html'), 'utf8')
    .replace("script-src 'self'", `script-src 'sha256-${digest}'`)
    .replace('<script src="app.js" defer></script>', '')
    .replace('</body>', () => `<script>${script}</script></body>`)
  writeFileSync(join(target, 'renderer/index.html'), page)
}

function isUpToDate() {
  const builtAt = changedAt(stamp)
  const own = ['package.json', 'package-lock.json', 'google-client.json', 'app/scripts/build.js', 'app/src']
  const parts = own.map((path) => join(root, path))
  const files = readdirSync(source, { recursive: true }).map((path) => join(source, String(path)))
  return [...parts, ...files].every((path) => changedAt(path) < builtAt)
}

const changedAt = (/** @type {string} */ path) => statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0
