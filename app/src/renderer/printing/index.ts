/** Printed pages in the window. */
import './letterhead'
