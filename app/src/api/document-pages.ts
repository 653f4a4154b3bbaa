/** Prints an invoice, a quote or a credit note, and files its page. */
import { letterheadOf } from '../core/documents/letterhead'
import { type Books, update } from '../core/ledger/books'
import { type PrintedDocuments, renderInvoiceHtml } from '../core/sales/document-page'
import type { ById, Engine } from './engine'
import { filePage, type Saving } from './filing'

/** Where each kind of document notes its page. */
const TABLES = { invoice: 'invoices', estimate: 'estimates', credit: 'credit_memos' }

/** The operation that saves the page of one kind of document. */
export const savePage =
  <Kind extends keyof PrintedDocuments, Document extends PrintedDocuments[Kind] & ById>(
    kind: Kind,
    existing: (db: Books, id: number) => Document,
    pathOf: (document: Document) => string,
  ) =>
  async (engine: Engine, { id, open }: ById & Saving) => {
    const { db } = engine.requireCompany()
    const document = existing(db, id)
    const relPath = pathOf(document)
    return filePage(engine, {
      html: renderInvoiceHtml(document, letterheadOf(db), kind),
      relPath,
      record: () => update(db, TABLES[kind], document.id, { pdf_path: relPath }),
      open,
    })
  }
