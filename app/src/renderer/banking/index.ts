/** The screens and dialogs of banking. */
import './screen'
