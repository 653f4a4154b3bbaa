/** The screens and dialogs of payroll and time. */
import '../jobs/jobs'
import './payroll'
import './time'
