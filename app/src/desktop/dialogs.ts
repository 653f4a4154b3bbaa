/**
 * The desktop's dialogs for folders and files. A small program of the system shows each one, and ends with this
 * program.
 */
import { execFile } from 'node:child_process'
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { promisify } from 'node:util'
import type { FilesQuestion, FolderQuestion } from '../core/host'
import { WINDOWS_DIALOG } from './dialog-windows'

const ALL_FILES = 'All files'

/** The window that a dialog belongs to. */
export interface Below {
  /** The process of the window. */
  pid?: number
  ending: AbortSignal
}

export async function chooseFolder(question: FolderQuestion, below: Below): Promise<string | null> {
  const [folder] = (await ask(folderDialogs(question, below), below)) ?? []
  if (folder === undefined) return null
  // Asks again when the person has typed a name that does not exist.
  return existsSync(folder) ? folder : chooseFolder(question, below)
}

export async function chooseFiles(question: FilesQuestion, below: Below): Promise<string[] | null> {
  return ask(filesDialogs(question, below), below)
}

interface Dialog {
  program: string
  args: string[]
  env?: Record<string, string>
  /** Some dialog programs end with an error when the person cancels. This tells that from a real failure. */
  isCancelled?(code: unknown, complaint: string): boolean
}

function folderDialogs({ title, buttonLabel, startIn = homedir() }: FolderQuestion, { pid }: Below): Dialog[] {
  if (process.platform === 'win32') return [powerShell({ pid, title, buttonLabel })]
  if (process.platform === 'darwin') return [appleScript(FOLDER_MAC, title)]
  return [zenity(title, startIn, '--directory'), kdialog(title, '--getexistingdirectory', startIn)]
}

function filesDialogs({ title, kind, extensions }: FilesQuestion, { pid }: Below): Dialog[] {
  const patterns = extensions.map((extension) => `*.${extension}`)
  if (process.platform === 'win32') return [powerShell({ pid, title, kind, patterns: patterns.join(';') })]
  if (process.platform === 'darwin') return [appleScript(FILES_MAC, title)]
  // Linux tells capitals from small letters, and files from elsewhere often have extensions in capitals.
  const endings = [...patterns, ...patterns.map((pattern) => pattern.toUpperCase())].join(' ')
  const filters = [`--file-filter=${kind} | ${endings}`, `--file-filter=${ALL_FILES} | *`]
  const kdeFilters = `${kind} (${endings})\n${ALL_FILES} (*)`
  return [
    zenity(title, homedir(), '--multiple', '--separator=\n', ...filters),
    kdialog(title, '--multiple', '--separate-output', '--getopenfilename', homedir(), kdeFilters),
  ]
}

/** Asks with the first dialog program that is installed; null when the person cancels. */
async function ask(dialogs: Dialog[], { ending }: Below): Promise<string[] | null> {
  for (const { program, args, env, isCancelled } of dialogs) {
    try {
      const { stdout } = await run(program, args, { env: { ...process.env, ...env }, signal: ending })
      const paths = stdout.split(/\r?\n/).filter((path) => path !== '')
      return paths.length > 0 ? paths : null
    } catch (error) {
      const { code, stdout = '', stderr = '', message } = error as Failure
      if (code === 'ENOENT') continue
      if (ending.aborted || isCancelled?.(code, stderr)) return null
      throw new Error(
        `The dialog did not open. Ask whoever looks after this computer to allow ${program}. (${(stdout + stderr).trim() || message})`,
      )
    }
  }
  const programs = dialogs.map(({ program }) => program).join(' or ')
  throw new Error(`This computer has no program that can ask for a folder or a file. Install ${programs}.`)
}

const run = promisify(execFile)

interface Failure extends Error {
  code?: string | number
  stdout?: string
  stderr?: string
}

const zenity = (title: string, startIn: string, ...args: string[]): Dialog => ({
  program: 'zenity',
  args: ['--file-selection', `--title=${title}`, `--filename=${startIn}/`, ...args],
  isCancelled: (code) => code === 1,
})

const kdialog = (title: string, ...args: string[]): Dialog => ({
  program: 'kdialog',
  args: [`--title=${title}`, ...args],
  isCancelled: (code) => code === 1,
})

/** The question is passed in environment variables, so that no part of it can run as a command. */
const powerShell = (question: object): Dialog => ({
  program: 'powershell.exe',
  args: ['-NoProfile', '-STA', '-NonInteractive', '-Command', ASK_WINDOWS],
  env: { ORVANE_DIALOG: WINDOWS_DIALOG, ORVANE_QUESTION: JSON.stringify(question) },
})

const ASK_WINDOWS = [
  "trap { '' + $_; exit 1 }",
  "$ErrorActionPreference = 'Stop'",
  'Add-Type -IgnoreWarnings -TypeDefinition $env:ORVANE_DIALOG',
  '$question = ConvertFrom-Json $env:ORVANE_QUESTION',
  '[Chooser]::Ask($question.pid, $question.title, $question.buttonLabel, $question.kind, $question.patterns)',
].join('; ')

/**
 * The title may come from the computer that this one has joined. With a hyphen in front, osascript would run it as
 * another script.
 */
const appleScript = (script: string, title: string): Dialog => ({
  program: 'osascript',
  args: ['-e', script, title.replace(/^-+/, '')],
  isCancelled: (_, complaint) => complaint.includes('(-128)'),
})

const FOLDER_MAC = `on run {title}
  activate
  return POSIX path of (choose folder with prompt title)
end run`

const FILES_MAC = `on run {title}
  activate
  set answer to ""
  repeat with chosen in (choose file with prompt title with multiple selections allowed)
    set answer to answer & POSIX path of chosen & linefeed
  end repeat
  return answer
end run`
