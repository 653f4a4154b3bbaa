/** Work and pay in the window. */
import './jobs'
import './payroll'
import './time'
