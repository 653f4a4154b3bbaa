/**
 * The expected figures of three companies from older versions. If a figure changes on purpose, it has to be changed
 * here.
 */
import type { Ask } from '../year/bakery'

/** The balance of each account in cents. Credits are negative. */
export async function balancesOf(ask: Ask): Promise<Record<string, number>> {
  const { rows } = await ask('reports:trialBalance', {})
  return Object.fromEntries(rows.map(({ code, name, debit, credit }) => [`${code} ${name}`, debit - credit]))
}

/** The main figures of every room. Amounts are in cents, quantities and hours in thousandths. */
export async function figuresOf(ask: Ask): Promise<Record<string, number>> {
  const asOf = '2026-12-31'
  const [in2025, in2026] = [2025, 2026].map((year) => ({ from: `${year}-01-01`, to: `${year}-12-31` }))
  const receivable = await ask('reports:aging', { asOf })
  const payable = await ask('reports:apAging', { asOf })
  const credits = await ask('credits:open')
  const stock = await ask('stock:list', { asOf })
  const assets = await ask('assets:register', { asOf })
  const jobs = await ask('jobs:list', {})
  const classes = await ask('reports:byClass', { from: '2025-01-01', to: asOf })
  const bankRows = await ask('import:queue')
  return {
    'profit of 2025': (await ask('reports:income', in2025)).netIncome,
    'profit of 2026': (await ask('reports:income', in2026)).netIncome,
    'profit of 2025 by money received and paid': (await ask('reports:incomeCash', in2025)).netIncome,
    'profit of 2026 by money received and paid': (await ask('reports:incomeCash', in2026)).netIncome,
    ...Object.fromEntries(classes.columns.map(({ code, netIncome }) => [`profit of class ${code}`, netIncome])),
    'owed by customers': receivable.total,
    'owed by customers, over 90 days late': receivable.buckets['90+'],
    'credit that customers still have': credits.customers.total,
    'owed to vendors': payable.total,
    'owed to vendors, over 90 days late': payable.buckets['90+'],
    'credit that vendors still give': credits.vendors.total,
    'waiting to be banked': (await ask('deposits:waiting', {})).total,
    'sales tax of 2025': (await ask('tax:report', in2025)).due,
    'sales tax of 2026': (await ask('tax:report', in2026)).due,
    'sales tax collected in 2025': (await ask('tax:reportCash', in2025)).totals.tax,
    'sales tax collected in 2026': (await ask('tax:reportCash', in2026)).totals.tax,
    ...Object.fromEntries(
      stock.flatMap(({ code, onHand, value }) => [
        [`${code} on the shelf`, onHand],
        [`${code}, its worth`, value],
      ]),
    ),
    'on the stock account beside what the shelf is worth':
      (await ask('stock:check', { asOf })).rows[0]?.difference ?? 0,
    'fixed assets, their cost': assets.totals.cost,
    'fixed assets, what has worn out': assets.totals.accumulated,
    'labour of 2025': (await ask('payroll:byJob', in2025)).totals.loaded,
    'labour of 2026': (await ask('payroll:byJob', in2026)).totals.loaded,
    'paid to contractors in 2025': (await ask('payroll:contractorTotals', { year: 2025 })).total,
    'paid to contractors in 2026': (await ask('payroll:contractorTotals', { year: 2026 })).total,
    ...Object.fromEntries(
      jobs.rows.flatMap(({ job, invoiced, cost }) => [
        [`job ${job.code}, invoiced`, invoiced],
        [`job ${job.code}, its cost`, cost],
      ]),
    ),
    'hours that can be billed': (await ask('time:unbilled', {})).hoursMilli,
    'bank rows that wait': bankRows.waiting,
    'bank rows that were posted': bankRows.posted,
    'bank rows that were set aside': bankRows.ignored,
  }
}

/**
 * The expected figures of the companies: the one that was created with the usual chart of accounts, the one that was
 * imported from another program, and the first one as a later version left it, with payments and refunds taken back.
 */
export const FIGURES: Record<string, [startedHere: number, movedIn: number, livedOn: number]> = {
  'profit of 2025': [-825_838, -358_338, -825_838],
  'profit of 2026': [-1_608_236, -1_621_569, -1_554_639],
  'profit of 2025 by money received and paid': [-940_329, -637_829, -940_329],
  'profit of 2026 by money received and paid': [-1_658_336, -1_671_669, -1_631_025],
  'profit of class SHOP': [77_500, 77_500, 77_500],
  'profit of class SITE': [223_380, 223_380, 223_380],
  'profit of class SITE-N': [0, 0, 0],
  'owed by customers': [324_040, 737_040, 368_165],
  'owed by customers, over 90 days late': [234_625, 647_625, 234_625],
  'credit that customers still have': [5696, 5696, 9696],
  'owed to vendors': [131_500, 345_000, 143_500],
  'owed to vendors, over 90 days late': [106_000, 319_500, 118_000],
  'credit that vendors still give': [3000, 3000, 3000],
  'waiting to be banked': [6000, 6000, 6000],
  'sales tax of 2025': [55_111, 55_111, 55_111],
  'sales tax of 2026': [10_033, 10_033, 14_158],
  'sales tax collected in 2025': [39_066, 39_066, 39_066],
  'sales tax collected in 2026': [825, 825, 3111],
  'HINGE on the shelf': [254_000, 254_000, 256_000],
  'HINGE, its worth': [69_500, 69_500, 70_047],
  'OAK on the shelf': [31_000, 61_000, 31_000],
  'OAK, its worth': [77_500, 101_667, 77_500],
  'OIL on the shelf': [11_000, 11_000, 11_000],
  'OIL, its worth': [12_650, 12_650, 12_650],
  'STOOL on the shelf': [2000, 2000, 2000],
  'STOOL, its worth': [8800, 6300, 8800],
  'on the stock account beside what the shelf is worth': [0, 266_000, 0],
  'fixed assets, their cost': [480_000, 720_000, 480_000],
  'fixed assets, what has worn out': [90_000, 126_000, 90_000],
  'labour of 2025': [969_052, 969_052, 969_052],
  'labour of 2026': [759_144, 759_144, 759_144],
  'paid to contractors in 2025': [88_000, 88_000, 88_000],
  'paid to contractors in 2026': [55_000, 55_000, 55_000],
  'job PIER-1, invoiced': [339_500, 339_500, 339_500],
  'job PIER-1, its cost': [238_754, 238_754, 238_754],
  'job SCHOOL, invoiced': [240_000, 240_000, 240_000],
  'job SCHOOL, its cost': [433_756, 433_756, 433_756],
  'job STALL, invoiced': [0, 0, 0],
  'job STALL, its cost': [0, 0, 0],
  'hours that can be billed': [13_500, 13_500, 13_500],
  'bank rows that wait': [8, 8, 8],
  'bank rows that were posted': [8, 8, 8],
  'bank rows that were set aside': [1, 1, 1],
}

/** The balances of the company with the usual chart of accounts. */
export const STARTED_HERE: Record<string, number> = {
  '1000 Cash in Bank': 1_483_016,
  '1010 Petty Cash': 46_740,
  '1100 Undeposited Funds': 6000,
  '1150 Card settlements in transit': 16_107,
  '1200 Accounts Receivable': 318_344,
  '1300 Inventory': 168_450,
  '1500 Equipment': 480_000,
  '1510 Accumulated Depreciation': -90_000,
  '2000 Accounts Payable': -128_500,
  '2100 Credit Card Payable': -27_810,
  '2200 Sales Tax Payable': -65_144,
  '2300 Payroll Liabilities': -412_877,
  '2700 Loans Payable': -228_400,
  "3000 Owner's Capital": -4_000_000,
  '3900 Retained Earnings': 825_838,
  '4000 Sales': -104_802,
  '4100 Service Income': -64_000,
  '4900 Other Income': 5133,
  '5000 Cost of Goods Sold': 5000,
  '5100 Subcontractors': 55_000,
  '6100 Bank Charges': 320,
  '6300 Insurance': 36_000,
  '6400 Office Expenses': 2440,
  '6600 Rent': 493_740,
  '6810 Wages and Salaries': 997_500,
  '6820 Employer Payroll Taxes': 86_744,
  '6850 Depreciation': 82_351,
  '6950 Travel and Meals': 12_810,
}

/** The same company, as a later version left it. */
export const LIVED_ON: Record<string, number> = {
  '1000 Cash in Bank': 1_512_066,
  '1010 Petty Cash': 46_740,
  '1100 Undeposited Funds': 6000,
  '1150 Card settlements in transit': 16_107,
  '1200 Accounts Receivable': 358_469,
  '1300 Inventory': 168_997,
  '1500 Equipment': 480_000,
  '1510 Accumulated Depreciation': -90_000,
  '2000 Accounts Payable': -140_500,
  '2100 Credit Card Payable': -27_810,
  '2200 Sales Tax Payable': -69_269,
  '2300 Payroll Liabilities': -412_877,
  '2700 Loans Payable': -228_400,
  "3000 Owner's Capital": -4_000_000,
  '3900 Retained Earnings': 825_838,
  '4000 Sales': -170_802,
  '4100 Service Income': -64_000,
  '4900 Other Income': 5133,
  '5000 Cost of Goods Sold': 4453,
  '5100 Subcontractors': 55_000,
  '6100 Bank Charges': 570,
  '6300 Insurance': 36_700,
  '6400 Office Expenses': 14_440,
  '6600 Rent': 493_740,
  '6810 Wages and Salaries': 997_500,
  '6820 Employer Payroll Taxes': 86_744,
  '6850 Depreciation': 82_351,
  '6950 Travel and Meals': 12_810,
}

/** The balances of the imported company. Many of its account numbers are usual ones, but with other meanings. */
export const MOVED_IN: Record<string, number> = {
  '1010 Harbour Bank Checking': -501_984,
  '1020 Harbour Bank Savings': 201_600,
  '1030 Petty Cash Box': 61_740,
  '1100 Undeposited Funds': 6000,
  '1150 Card settlements in transit': 16_107,
  '1200 Accounts Receivable': 731_344,
  '1250 Timber and Fittings': 456_117,
  '1300 Prepaid Insurance': 45_000,
  '1500 Vehicles': 1_400_000,
  '1510 Trailer': 180_000,
  '1600 Workshop Machines': 1_440_000,
  '1690 Depreciation to Date': -646_000,
  '2000 Accounts Payable': -342_000,
  '2110 Company Card': -69_045,
  '2200 Payroll Liabilities': -189_244,
  '2300 Sales Tax Payable': -384_597,
  '2700 Van Loan': -800_000,
  '3000 Partners’ Capital': -2_000_000,
  '3100 Partners’ Draw': 300_000,
  '3200 Retained Earnings': -1_824_445,
  '3900 Opening balances brought in': 358_338,
  '4010 Kitchens': -104_802,
  '4200 Fitting': -64_000,
  '4900 Opening balances brought in': -122_867,
  '5010 Timber Used': 3333,
  '5100 Small Tools': 55_000,
  '5900 Opening balances brought in': 67_500,
  '6100 Workshop Wages': 997_820,
  '6200 Workshop Rent': 493_740,
  '6300 Office Costs': 2440,
  '6550 Insurance': 27_000,
  '6700 Travel': 12_810,
  '6820 Vehicle Repairs': 86_744,
  '7100 Wear of Machines': 106_351,
}
