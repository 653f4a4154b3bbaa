/** The files for the import from QuickBooks Desktop, and where to find each one there. */
export const QB_SLOTS = [
  {
    key: 'trialBalance',
    title: 'Trial Balance',
    help: 'Reports → Accountant & Taxes → Trial Balance, as at your cutover date. Required.',
    needed: true,
  },
  {
    key: 'openInvoices',
    title: 'A/R Aging Detail',
    help: 'Reports → Customers & Receivables. Every invoice still unpaid.',
    needed: false,
  },
  {
    key: 'openBills',
    title: 'A/P Aging Detail',
    help: 'Reports → Vendors & Payables. Every bill still unpaid.',
    needed: false,
  },
  {
    key: 'accounts',
    title: 'Chart of Accounts',
    help: 'Lists → Chart of Accounts → Excel → Export. Gives each account its proper type.',
    needed: false,
  },
  {
    key: 'customers',
    title: 'Customer list',
    help: 'Optional. Brings over addresses, phone numbers and terms.',
    needed: false,
  },
  {
    key: 'vendors',
    title: 'Vendor list',
    help: 'Optional, same as customers.',
    needed: false,
  },
  {
    key: 'iif',
    title: 'An .IIF file',
    help: 'QuickBooks Desktop → File → Utilities → Export → Lists to IIF. Can stand in for the three lists above.',
    needed: false,
  },
]
