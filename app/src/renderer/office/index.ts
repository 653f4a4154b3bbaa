/** The dialogs for sharing books between computers, and the notice of a new version. */
import './folder-note'
import './hosting-note'
import './join'
import './new-version'
import './office'
