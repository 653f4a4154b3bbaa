/** The layout of a cheque run on Letter paper. Distances are measured from the edges of each panel. */
import { html } from '../../html'

export const CHEQUE_STYLE = html`<style>
  @page { size: letter; margin: 0; }
  * { box-sizing: border-box; margin: 0; }
  body { font: 11pt/1.35 "Liberation Serif", "Times New Roman", Times, serif; color: #16181d; }

  /* Hides what lies beyond the edges: a run that is moved to fit the printer must not spill onto other sheets. */
  .sheet { width: 8.5in; height: 11in; overflow: hidden; break-after: page; }
  .sheet:last-child { break-after: auto; }
  section { position: relative; width: 8.5in; height: 3.5in; overflow: hidden; }

  .number, .figures, td.figure, .code { font-family: "Liberation Mono", "Courier New", Courier, monospace; }
  .label, th {
    font: 8pt/1.35 "Liberation Serif", "Times New Roman", Times, serif;
    letter-spacing: 0.05em;
    text-transform: uppercase;
    white-space: nowrap;
    color: #62666f;
  }

  .cheque > * { position: absolute; }
  .company { top: 0.42in; left: 0.5in; width: 5in; max-height: 1.04in; overflow: hidden; white-space: pre-line; font-size: 9.5pt; line-height: 1.2; color: #555962; }
  .company b { font-size: 12pt; color: #16181d; }
  .number { top: 0.42in; right: 0.5in; line-height: 1; }
  .date { top: 0.95in; right: 0.5in; }
  .date .label { margin-right: 6pt; }

  .payee { top: 1.5in; left: 0.5in; right: 1.9in; display: flex; align-items: baseline; gap: 8pt; }
  .payee b { flex: 1; min-width: 3.6in; max-height: 31pt; overflow: hidden; border-bottom: 0.75pt solid #16181d; font-size: 12.5pt; font-weight: 400; line-height: 15pt; overflow-wrap: anywhere; }
  .figures { top: 1.5in; right: 0.5in; padding: 1pt 5pt; border: 0.5pt solid #16181d; background: #fff; font-size: 12.5pt; line-height: 15pt; white-space: nowrap; }
  .payee .long { font-size: 9pt; line-height: 10pt; }
  .figures.long { font-size: 9pt; }
  .words { top: 2.02in; left: 0.5in; right: 0.5in; display: flex; align-items: baseline; justify-content: space-between; gap: 12pt; border-bottom: 0.75pt solid #16181d; }

  .memo { bottom: 0.45in; left: 0.5in; max-width: 4.3in; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
  .memo .label { margin-right: 6pt; }
  .signature { bottom: 0.4in; right: 0.5in; width: 2.8in; border-top: 0.75pt solid #16181d; text-align: center; }
  .void { inset: 0; display: grid; place-items: center; padding-left: 0.3em; font-size: 54pt; font-weight: 700; letter-spacing: 0.3em; color: rgb(190 30 30 / 30%); }

  .stub { padding: 0.4in 0.5in; border-top: 0.75pt dashed #8b8f98; font-size: 10pt; }
  header { display: grid; grid-template-columns: 1fr auto auto; gap: 24pt; }
  header > :first-child, td, footer { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
  header > :last-child { text-align: right; }
  table { width: 100%; margin-top: 0.2in; border-spacing: 0; table-layout: fixed; }
  /* The references of the vendor take what the date and the amount leave. */
  th:nth-child(2) { width: 1.8in; }
  th:nth-child(3) { width: 1.2in; }
  th { padding-bottom: 3pt; text-align: left; border-bottom: 0.5pt solid #b9bcc3; }
  td { padding: 4pt 0; }
  th + th, td + td { padding-left: 10pt; }
  .figure { text-align: right; }
  tfoot td { border-top: 0.75pt solid #16181d; font-weight: 700; }
  footer { position: absolute; right: 0.5in; bottom: 0.4in; left: 0.5in; font-size: 9pt; color: #62666f; }
</style>`
