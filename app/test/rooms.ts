/** The rooms whose days are lived through at random. A line for each: all else stands in the room's own folder. */
export * as assets from './assets/days'
export * as banking from './banking/days'
export * as ledger from './ledger/days'
export * as payLinks from './pay-links/days'
export * as payroll from './payroll/days'
export * as purchasing from './purchasing/days'
export * as sales from './sales/days'
export * as stockroom from './stockroom/days'
