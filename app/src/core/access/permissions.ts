/**
 * Defines which right each operation needs, and which rights each role has. Operations that are not listed are refused
 * to all.
 */
import { ownValue } from '../input'

/** The areas of the books, each with the prefixes of its operations. */
// biome-ignore format: what belongs together stands in one row
export const AREAS = {
  sales: [
    'invoices', 'estimates', 'customers', 'credits', 'statements',
    'deposits', 'items', 'progress', 'orders', 'pay',
  ],
  purchases: ['bills', 'vendors', 'vcredits', 'po', 'checks'],
  banking: ['bank', 'card', 'recon', 'import', 'cloud', 'drive'],
  ledger: [
    'entries', 'entry', 'jobs', 'classify', 'recurring', 'budgets', 'assets',
    'stock', 'loc', 'lots', 'asm', 'units', 'docs', 'qb', 'iif',
  ],
  chart: ['accounts', 'classes'],
  payroll: ['payroll', 'payrun', 'workers'],
  time: ['time', 'timer'],
  reports: ['reports', 'workpapers', 'tax'],
  period: ['close', 'lock'],
  company: ['company', 'backup', 'share', 'mail', 'phone', 'app', 'accountant', 'api', 'hooks'],
}

export type Area = keyof typeof AREAS
export type Capability =
  `${Area}.${'read' | 'write'}` | 'period.close' | 'period.reopen' | 'company.manage' | 'users.manage'

const AREA_OF = new Map<string, Area>()
for (const area of Object.keys(AREAS) as Area[]) {
  for (const prefix of AREAS[area]) {
    const first = AREA_OF.get(prefix)
    if (first) throw new Error(`"${prefix}" is in both ${first} and ${area}`)
    AREA_OF.set(prefix, area)
  }
}

/** The operations that only read, by what follows the colon. All others count as writing. */
export const READ_VERBS: ReadonlySet<string> = new Set(
  `account accounts activity aging apAging available backorders balance batches byClass byCode byJob cashFlow changes
   check checklist checks classBalance classCoverage classIncome clearing clients committed connected contractorTotals
   cost coverage current default describe due events expiring family fifo for forCustomer fromBase fulfilment get guess
   history income incomeCash inspect layers ledger lines links list method missing months next of one outstanding
   payrollHours periods preview profit queue rate recent report reportCash review roomCheck rows running
   schedule schedules scopes sentFor serverStatus stages state status suggest summary taggable toBase today tokens tools
   totals trace trialBalance unbilled unmatched upcoming verify version vsActual waiting week words workers
   yearStatus`.split(/\s+/),
)

/**
 * Operations that need another right than their area suggests: they cannot be undone, concern people, or reach outside.
 */
export const SENSITIVE: Record<string, Capability> = {
  'close:do': 'period.close',
  'close:year': 'period.close',
  'close:monthEnd': 'period.close',
  'lock:set': 'period.close',
  'close:reopen': 'period.reopen',
  'lock:unlock': 'period.reopen',

  'company:new': 'company.manage',
  'company:open': 'company.manage',
  'company:rename': 'company.manage',
  // It lets others into the books.
  'company:allow': 'company.manage',
  'backup:restore': 'company.manage',
  'cloud:restore': 'company.manage',
  // Whoever sets the address of the services can receive this installation's credential there.
  'cloud:settings': 'company.manage',
  // Whoever sets the website for share links can read their keys there.
  'share:settings': 'company.manage',
  // The links contain their keys, so whoever sees one can read the reports.
  'share:list': 'reports.read',
  'share:preview': 'reports.read',
  // Whoever sets the mail server can receive the mail password there.
  'mail:save': 'company.manage',
  'mail:password': 'company.manage',

  'users:create': 'users.manage',
  'users:list': 'users.manage',
  'users:get': 'users.manage',
  'users:setRole': 'users.manage',
  'users:setPassword': 'users.manage',
  'users:disable': 'users.manage',
  'users:transferOwner': 'users.manage',
  'users:devices': 'users.manage',
  'users:sweep': 'users.manage',

  // The documents belong to the books, so reading the ledger is enough.
  'docs:open': 'ledger.read',

  // It shows pay rates beside billing rates.
  'time:utilisation': 'payroll.read',
  'time:bill': 'sales.write',
  'time:unbill': 'sales.write',
  'time:pay': 'payroll.write',

  'accountant:export': 'company.manage',
  'accountant:pick': 'company.manage',
  'accountant:import': 'company.manage',
  'accountant:cancel': 'company.manage',

  // "clearing" reads elsewhere, but here it creates the account if it is missing.
  'card:clearing': 'banking.write',

  'pay:setKey': 'company.manage',
  'pay:forgetKey': 'company.manage',
  // It posts received money to the bank.
  'pay:record': 'banking.write',

  'api:issue': 'company.manage',
  'api:revoke': 'company.manage',
  'api:prune': 'company.manage',
  'api:serverStart': 'company.manage',
  'api:serverStop': 'company.manage',
  'api:connect': 'company.manage',
  'api:connectApp': 'company.manage',
  'api:connectClaude': 'company.manage',
  'api:mendApps': 'company.manage',
  'api:addToClaude': 'company.manage',
  'hooks:create': 'company.manage',
  'hooks:delete': 'company.manage',
  'hooks:active': 'company.manage',
  'hooks:retry': 'company.manage',
}

export type RoleName = 'owner' | 'bookkeeper' | 'accountant' | 'sales' | 'payroll' | 'readonly'

interface Role {
  holds: ReadonlySet<Capability>
  purpose: string
}

export const ROLES: Record<RoleName, Role> = {
  owner: {
    holds: holding({
      write: Object.keys(AREAS) as Area[],
      also: ['period.close', 'period.reopen', 'company.manage', 'users.manage'],
    }),
    purpose: 'everything, people included; a company has exactly one',
  },
  bookkeeper: {
    holds: holding({
      write: ['sales', 'purchases', 'banking', 'ledger', 'chart', 'time'],
      read: ['reports', 'period', 'company'],
    }),
    purpose:
      'the day-to-day books: entries, sales, purchases, banking, reports; cannot close a period or manage people',
  },
  accountant: {
    holds: holding({
      write: ['banking', 'ledger', 'chart'],
      read: ['sales', 'purchases', 'reports', 'period', 'company', 'time'],
      also: ['period.close', 'period.reopen'],
    }),
    purpose: 'reads everything, posts adjusting entries and closes periods; no payroll, no people',
  },
  sales: {
    holds: holding({ write: ['sales', 'time'], read: ['chart', 'reports', 'company'] }),
    purpose: 'raises invoices, quotes and customers and records what comes in; no journal, no purchases, no banking',
  },
  payroll: {
    holds: holding({ write: ['payroll', 'time'], read: ['chart', 'reports', 'company'] }),
    purpose: 'payroll only, with the reports needed to run it',
  },
  readonly: {
    holds: holding({
      read: ['sales', 'purchases', 'banking', 'ledger', 'chart', 'reports', 'period', 'company', 'time'],
    }),
    purpose: 'opens, reads, prints and exports; posts nothing',
  },
}

/** The rights of a role. Writing in an area includes reading it. */
function holding({ write = [], read = [], also = [] }: { write?: Area[]; read?: Area[]; also?: Capability[] }) {
  return new Set<Capability>([
    ...[...read, ...write].map((area) => `${area}.read` as const),
    ...write.map((area) => `${area}.write` as const),
    ...also,
  ])
}

/** Deliberately in no area: these work before anybody has signed in, and need no right. */
export const ANSWERED_BEFORE_SIGN_IN = ['users:signIn', 'users:signOut', 'users:whoAmI', 'users:needed']

/** The right that an operation needs; null when it is not listed. */
export function needs(op: string): Capability | null {
  if (typeof op !== 'string') return null
  const named = ownValue(SENSITIVE, op)
  if (named) return named
  const [prefix = '', verb] = op.split(':')
  const area = AREA_OF.get(prefix)
  return area && verb ? `${area}.${READ_VERBS.has(verb) ? 'read' : 'write'}` : null
}

/**
 * Whether an operation changes nothing in the books. One that is not listed may change something. The list of assets
 * changes nothing either, although it needs the right to write.
 */
export const onlyReads = (op: string): boolean => op === 'assets:register' || needs(op)?.endsWith('.read') === true

/** The rights of a role. An unknown role has none. */
export const capabilitiesOf = (role: string): ReadonlySet<Capability> => ownValue<Role>(ROLES, role)?.holds ?? new Set()

export type Permission = { ok: true; need: Capability } | { ok: false; why: string; need?: Capability }

/** Whether a person may run an operation, with the right that it needs or the sentence that refuses it. */
export function may(user: { role: string; disabled: boolean } | null, op: string): Permission {
  if (!user?.role) return { ok: false, why: 'Not signed in.' }
  if (user.disabled) return { ok: false, why: 'That account is switched off.' }
  const need = needs(op)
  if (!need) return { ok: false, why: `Nothing says who may run ${op}, so nobody may.` }
  if (capabilitiesOf(user.role).has(need)) return { ok: true, need }
  return { ok: false, why: `This needs ${need}, which ${user.role} does not have.`, need }
}
