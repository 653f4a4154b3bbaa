/** The rooms whose screens and dialogs the window offers. Importing one registers it. */
import './access'
import './banking'
import './ledger'
import './overview'
import './quotes'
import './sales'
import './sharing'
import './stockroom'
