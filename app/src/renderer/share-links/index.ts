/** The dialog for share links. */
import './share-form'
