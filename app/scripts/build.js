// Builds the program into app/dist: the main process, its threads, and the page that its window shows.
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { bringOnce } from './packages.js'
import { step } from './steps.js'

const root = fileURLToPath(new URL('../../', import.meta.url))
const source = join(root, 'app/src')
const target = join(root, 'app/dist')
const stamp = join(target, '.built')

/** A file with the `id` and `secret` by which Google knows the program. Whoever builds a release puts it there. */
const googleClient = join(root, 'google-client.json')

/**
 * Parts of Puppeteer that can download a browser. The program never does, so they are left out, which makes it start
 * sooner.
 */
const DOWNLOADING = ['extract-zip', 'tar-fs', 'yargs']

/** Builds the program if any of its files has changed since the last build. */
export const build = () => bringOnce(isUpToDate, () => step('Building the program…', buildAll))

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
 * Writes the window's page with the script inside it, and allows no other script. If the script were a file of its own,
 * the browser would hide the details of its errors, and the window could not report them.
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
