/** The dialogs for making, sending and restoring backups. */
import './overview'
import './restoring'
import './running'
