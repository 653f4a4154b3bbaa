/** The documents' part of the Overview: receipts that are missing. */
import './receipts'
