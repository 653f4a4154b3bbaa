/** The dialog for the company's name and address. */
import './letterhead'
