/** The screen and dialogs of fixed assets. */
import './assets'
