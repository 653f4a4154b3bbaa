/** The screens and dialogs of payroll and time. */
import './payroll'
import './time'
