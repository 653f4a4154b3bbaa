/** The dialog that connects AI assistants. */
import './assistant-form'
