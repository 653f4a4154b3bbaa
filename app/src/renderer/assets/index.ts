/** Fixed assets in the window. */
import './assets'
