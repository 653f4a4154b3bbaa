/** The dialogs for making, sending and restoring backups. */
import './lost-computer'
import './overview'
import './restoring'
import './running'
