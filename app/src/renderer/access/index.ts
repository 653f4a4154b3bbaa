/** The dialogs for signing in and for the people who share the books. */
import './people'
import './sign-in'
