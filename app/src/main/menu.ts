/** The application menu. Most entries are commands to the page; one that nothing answers yet is left out. */
import type { MenuCommand } from '../api/bridge'
import type { Menu, MenuItem } from '../desktop'

export interface MenuActions {
  /** Gives the page a command. */
  command(name: MenuCommand): void
  revealCompany(): unknown
  /** Whether the engine has an operation of this name. */
  has(operation: string): boolean
}

export function applicationMenu({ command, revealCompany, has }: MenuActions): Menu[] {
  const entry = (label: string, name: MenuCommand, accelerator?: string): MenuItem => ({
    label,
    accelerator,
    run: () => command(name),
  })
  const onlyWith = (operation: string, ...items: MenuItem[]) => (has(operation) ? items : [])

  return [
    {
      title: 'File',
      items: [
        entry('New Company…', 'newCompany', 'Ctrl+Shift+N'),
        entry('Open Company…', 'openCompany', 'Ctrl+O'),
        'separator',
        { label: 'Open Company Folder', run: () => void revealCompany() },
        ...onlyWith('company:backup', entry('Back Up Now', 'backUp')),
        'separator',
        ...onlyWith('close:do', entry('Close the Books…', 'closeBooks'), 'separator'),
        { role: process.platform === 'darwin' ? 'close' : 'quit' },
      ],
    },
    {
      title: 'Enter',
      items: [
        entry('Journal Entry', 'journalEntry', 'Ctrl+J'),
        ...onlyWith('invoices:create', entry('Invoice', 'invoice', 'Ctrl+I')),
        ...onlyWith('bills:create', entry('Bill', 'bill', 'Ctrl+B')),
        ...onlyWith('recon:start', entry('Reconcile', 'reconcile', 'Ctrl+R')),
      ],
    },
    {
      title: 'Edit',
      items: [
        { role: 'undo' },
        { role: 'redo' },
        'separator',
        { role: 'cut' },
        { role: 'copy' },
        { role: 'paste' },
        { role: 'selectAll' },
      ],
    },
    {
      title: 'View',
      items: [
        { role: 'reload' },
        { role: 'devTools' },
        'separator',
        { role: 'actualSize' },
        { role: 'zoomIn' },
        { role: 'zoomOut' },
        { role: 'fullScreen' },
      ],
    },
  ]
}
