/** The desktop's own folder and file dialogs, each shown by a small program of the system. They close with ours. */
import { execFile } from 'node:child_process'
import { homedir } from 'node:os'
import { promisify } from 'node:util'
import type { FilesQuestion, FolderQuestion } from '../core/host'

const DOCUMENTS = 'Receipts and documents'
const ALL_FILES = 'All files'

export async function chooseFolder(question: FolderQuestion, ending: AbortSignal): Promise<string | null> {
  return (await ask(folderDialogs(question), ending))?.[0] ?? null
}

export async function chooseFiles(question: FilesQuestion, ending: AbortSignal): Promise<string[] | null> {
  return ask(filesDialogs(question), ending)
}

interface Dialog {
  program: string
  args: string[]
  env?: Record<string, string>
}

function folderDialogs({ title, createDirectory = false }: FolderQuestion): Dialog[] {
  if (process.platform === 'win32') return [powerShell(FOLDER_WINDOWS, { title, createDirectory })]
  if (process.platform === 'darwin') return [appleScript(FOLDER_MAC, title)]
  return [
    { program: 'zenity', args: ['--file-selection', '--directory', `--title=${title}`, `--filename=${homedir()}/`] },
    { program: 'kdialog', args: [`--title=${title}`, '--getexistingdirectory', homedir()] },
  ]
}

function filesDialogs({ title, extensions }: FilesQuestion): Dialog[] {
  const patterns = extensions.map((extension) => `*.${extension}`)
  if (process.platform === 'win32') {
    const filter = `${DOCUMENTS}|${patterns.join(';')}|${ALL_FILES}|*.*`
    return [powerShell(FILES_WINDOWS, { title, filter })]
  }
  if (process.platform === 'darwin') return [appleScript(FILES_MAC, title)]
  const filters = [`--file-filter=${DOCUMENTS} | ${patterns.join(' ')}`, `--file-filter=${ALL_FILES} | *`]
  const kdeFilters = `${DOCUMENTS} (${patterns.join(' ')})\n${ALL_FILES} (*)`
  return [
    {
      program: 'zenity',
      args: [
        '--file-selection',
        '--multiple',
        '--separator=\n',
        `--title=${title}`,
        `--filename=${homedir()}/`,
        ...filters,
      ],
    },
    {
      program: 'kdialog',
      args: [`--title=${title}`, '--multiple', '--separate-output', '--getopenfilename', homedir(), kdeFilters],
    },
  ]
}

/** Puts the question by the first of the dialog programs that is installed; null when the person cancels. */
async function ask(dialogs: Dialog[], signal: AbortSignal): Promise<string[] | null> {
  for (const { program, args, env } of dialogs) {
    try {
      const { stdout } = await run(program, args, { env: { ...process.env, ...env }, signal })
      const paths = stdout.split(/\r?\n/).filter((path) => path !== '')
      return paths.length > 0 ? paths : null
    } catch (error) {
      const { code, stderr } = error as { code: string | number; stderr: string }
      if (code === 'ENOENT') continue
      if (code === CANCELLED || signal.aborted) return null
      throw new Error(`The desktop’s dialog did not open. ${stderr}`.trim())
    }
  }
  throw new Error('This computer has no program that can ask for a folder or a file. Install zenity or kdialog.')
}

const run = promisify(execFile)
const CANCELLED = 1

/** The question travels in the environment, so that no part of it is ever read as a command. */
function powerShell(script: string, question: object): Dialog {
  return {
    program: 'powershell.exe',
    args: ['-NoProfile', '-STA', '-NonInteractive', '-Command', WINDOWS_START + script],
    env: { ORVANE_QUESTION: JSON.stringify(question) },
  }
}

const WINDOWS_START = `
$ErrorActionPreference = 'Stop'
trap { [Console]::Error.WriteLine($_); exit 2 }
Add-Type -AssemblyName System.Windows.Forms
[Console]::OutputEncoding = [System.Text.Encoding]::UTF8
$question = $env:ORVANE_QUESTION | ConvertFrom-Json
$front = New-Object System.Windows.Forms.Form -Property @{ TopMost = $true }
`

const FOLDER_WINDOWS = `
$dialog = New-Object System.Windows.Forms.FolderBrowserDialog
$dialog.Description = $question.title
$dialog.ShowNewFolderButton = $question.createDirectory
if ($dialog.ShowDialog($front) -eq 'OK') { $dialog.SelectedPath }
`

const FILES_WINDOWS = `
$dialog = New-Object System.Windows.Forms.OpenFileDialog
$dialog.Title = $question.title
$dialog.Filter = $question.filter
$dialog.Multiselect = $true
if ($dialog.ShowDialog($front) -eq 'OK') { $dialog.FileNames }
`

function appleScript(script: string, title: string): Dialog {
  return { program: 'osascript', args: ['-e', script, title] }
}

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
