import './people'
import './sign-in'
