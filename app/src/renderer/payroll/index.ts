/** Work and pay in the window. */
import '../jobs/jobs'
import './payroll'
import './time'
