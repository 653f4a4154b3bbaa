/** The look of the pages that are printed and kept for when the computer is lost. */
import { html, type Markup } from '../html'

interface Paper {
  title: string
  body: Markup
  /** The address of the maker's website. */
  site: string
}

export const paperHtml = ({ title, body, site }: Paper): string =>
  html`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>${title}</title>
${STYLE}
</head>
<body>
${body}
<footer>Orvane Viziv · ${site} · keep this page</footer>
</body>
</html>
`.text

const STYLE = html`<style>
  @page { margin: 22mm; }
  * { box-sizing: border-box; margin: 0; }
  body { font: 11.5pt/1.5 Georgia, Cambria, "Noto Serif", "Liberation Serif", serif; color: #111; }
  h1 { font-size: 22pt; font-weight: 600; line-height: 1.2; }
  h2 { margin: 20pt 0 5pt; font-size: 13pt; }
  p + p { margin-top: 6pt; }
  ul { padding-left: 16pt; }
  li + li { margin-top: 4pt; }
  .box { margin: 18pt 0; padding: 12pt 14pt 14pt; border: 1.25pt solid #111; }
  .label, footer { font: 8pt/1.4 "Segoe UI", "Helvetica Neue", "Noto Sans", "Liberation Sans", Arial, sans-serif; color: #555; }
  .label { letter-spacing: 0.08em; text-transform: uppercase; }
  /* Blanks matter in a passphrase, so they are kept, even at the end of a line. */
  .to-type {
    margin-top: 8pt;
    font: 17pt/1.4 Consolas, Menlo, "DejaVu Sans Mono", "Liberation Mono", monospace;
    white-space: break-spaces;
    overflow-wrap: anywhere;
    word-break: break-all;
  }
  .to-type + .label { margin-top: 12pt; }
  .warning { padding-left: 12pt; border-left: 3pt solid #111; }
  footer { margin-top: 26pt; padding-top: 6pt; border-top: 0.5pt solid #999; }
</style>`
