/** The screen and dialogs of jobs. */
import './jobs'
