/** Several computers in one set of books, and the word that a newer version is out, in the window. */
import './folder-note'
import './hosting-note'
import './join'
import './new-version'
import './sharing'
