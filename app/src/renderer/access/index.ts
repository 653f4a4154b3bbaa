/** Who may do what in the books, in the window. */
import './people'
import './sign-in'
