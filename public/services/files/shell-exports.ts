import { esc, html, safeHtml } from '../../core/markup.ts';
import { say } from '../../core/phrases.ts';
import { toCSV } from '../../shared/csv-cell.ts';
import type { DrawnReport } from '../../shared/drawn-report.ts';
import { type DocumentIdentity, identityFooterHtml, identityHeaderHtml } from '../papers/letterhead.ts';
import { sheetNumber } from '../papers/print-area.ts';
import { NONE, writtenCell } from '../reports/report.ts';

/** For whom a report was made. */
export interface ReportOwner {
  readonly currency: string;
  readonly business: string;
}

/** How it stands on paper. */
export interface ReportPaper extends ReportOwner {
  readonly identity?: DocumentIdentity | undefined;
  /** What the letterhead has to say about itself. */
  readonly note?: string;
  /** When it was made, as people read it. */
  readonly made: string;
}

/** The report as shown, with whose figures they are on every row: rows of several files end up in one sheet. */
export function reportCSV({ sub, cols, rows }: DrawnReport, { currency, business }: ReportOwner): string {
  return toCSV(
    [...cols.map(({ h }) => h), ...['Currency', 'Business', 'Report scope'].map(say)],
    rows.map(({ c }) => [...c.map((cell, at) => (cols[at]?.n ? figureCell(cell) : cell)), currency, business, sub]),
  );
}

/** No spreadsheet can add up a dash. */
const figureCell = (figure: string | number): string | number => (figure === NONE ? '' : figure);

/** The report as a page of its own, for printing. */
export function printableReport({ n, sub, cols, rows }: DrawnReport, paper: ReportPaper): string {
  const { currency, business, identity, note = '', made } = paper;
  const cells = (tag: 'th' | 'td', values: readonly (string | number)[]) =>
    safeHtml(
      values
        .map((value, at) => {
          if (cols[at]?.n) return `<${tag} class="num">${html`${value}`}</${tag}>`;
          const look = SHORT.test(String(value)) ? ' class="code"' : '';
          return `<${tag}${look}><bdi>${html`${writtenCell(value)}`}</bdi></${tag}>`;
        })
        .join(''),
    );
  const direction = document.documentElement.dir || 'ltr';
  return html`<!doctype html>
<html lang="${document.documentElement.lang || 'en'}" dir="${direction}">
<head><meta charset="utf-8"><title>${n}</title><style>${safeHtml(PRINT_STYLE + sheetNumber())}</style></head>
<body>
<header>${safeHtml(identityHeaderHtml(identity, esc))}</header>
<h1>${n}</h1>
<p>${parts(business, currency, sub)}</p>
<p>${parts(say(['Made on {time}', { time: made }]), note && say(note))}</p>
<table>
<thead><tr>${cells(
    'th',
    cols.map(({ h }) => h),
  )}</tr></thead>
<tbody>${safeHtml(rows.map(({ c, k }) => html`<tr class="${k ?? ''}">${cells('td', c)}</tr>`).join('\n'))}</tbody>
</table>
<footer>${safeHtml(identityFooterHtml(identity, esc))}</footer>
</body>
</html>`;
}

/** What keeps its own order among words of another direction. */
const parts = (...texts: readonly string[]) =>
  safeHtml(
    texts
      .filter(Boolean)
      .map((text) => html`<bdi>${text}</bdi>`)
      .join(' · '),
  );

/** Days and numbers of documents, which would break at their hyphens. */
const SHORT = /^\S{1,18}$/;

const PRINT_STYLE = `
body { margin: 24px; color: #14201a; font: 13px/1.45 -apple-system, "Segoe UI", Roboto, "Noto Sans", "Noto Naskh Arabic", system-ui, sans-serif; }
h1 { margin: 0 0 4px; font-size: 20px; }
p { margin: 0 0 4px; color: #4b5a52; }
header img { max-width: 160px; max-height: 64px; }
header:not(:empty) { margin-bottom: 16px; padding-bottom: 12px; border-bottom: 2px solid #14201a; }
footer { margin-top: 16px; }
table { width: 100%; margin-top: 16px; border-collapse: collapse; }
thead { display: table-header-group; }
tr { break-inside: avoid; }
.grp { break-after: avoid; }
.grp td { padding-top: 14px; font-weight: 700; }
.ind { padding-inline-start: 24px; }
th, td { padding: 6px 8px; border-bottom: 1px solid #d5ddd8; text-align: start; vertical-align: top; }
.num { direction: ltr; font-variant-numeric: tabular-nums; text-align: right; white-space: nowrap; }
.total td { background: #eef3f0; font-weight: 700; }
footer { break-before: avoid; }
.code { white-space: nowrap; }
@media print {
  body { margin: 0; font-size: 9pt; }
  th, td { padding: 1.2mm 2mm; }
}
`;

/** Words of any language as the name of a file: "Profit & Loss" gives "profit-loss". */
export const fileWords = (title: string): string => title.replace(/[^\p{L}\p{M}\p{N}_]+/gu, '-').toLowerCase();
