/** Copies of the books: the command that makes one, where they go, and the way back. */
import './overview'
import './restoring'
import './running'
