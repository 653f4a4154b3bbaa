/** What reaches the bank, and what comes from it. */
import './screen'
