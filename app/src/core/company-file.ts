/** The company file's name in every company folder. */
export const COMPANY_FILE = 'company.orvane'
