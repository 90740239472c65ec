import { esc, html, safeHtml } from '../../core/markup.ts';
import { say } from '../../core/phrases.ts';
import { toCSV } from '../../shared/csv-cell.ts';
import type { DrawnReport } from '../../shared/drawn-report.ts';
import { type DocumentIdentity, identityFooterHtml, identityHeaderHtml } from '../papers/letterhead.ts';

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
    [...cols.map(({ h }) => h), 'Currency', 'Business', 'Report scope'],
    rows.map(({ c }) => [...c, currency, business, sub]),
  );
}

/** The report as a page of its own, for printing. */
export function printableReport({ n, sub, cols, rows }: DrawnReport, paper: ReportPaper): string {
  const { currency, business, identity, note = '', made } = paper;
  const cells = (tag: 'th' | 'td', values: readonly (string | number)[]) =>
    safeHtml(
      values
        .map((value, at) => {
          const figure = cols[at]?.n ? ' class="num"' : '';
          return `<${tag}${figure}>${html`${value}`}</${tag}>`;
        })
        .join(''),
    );
  const direction = document.documentElement.dir || 'ltr';
  return html`<!doctype html>
<html lang="${document.documentElement.lang || 'en'}" dir="${direction}">
<head><meta charset="utf-8"><title>${n}</title><style>${safeHtml(PRINT_STYLE)}</style></head>
<body>
<header>${safeHtml(identityHeaderHtml(identity, esc))}</header>
<h1>${n}</h1>
<p>${[business, currency, sub].filter(Boolean).join(' · ')}</p>
<p>${[say(['Made on {time}', { time: made }]), note && say(note)].filter(Boolean).join(' · ')}</p>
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

const PRINT_STYLE = `
body { margin: 24px; color: #14201a; font: 13px/1.45 system-ui, sans-serif; }
h1 { margin: 0 0 4px; font-size: 20px; }
p { margin: 0 0 4px; color: #4b5a52; }
header img { max-width: 160px; max-height: 64px; }
header:not(:empty) { margin-bottom: 16px; padding-bottom: 12px; border-bottom: 2px solid #14201a; }
footer { margin-top: 16px; }
table { width: 100%; margin-top: 16px; border-collapse: collapse; }
thead { display: table-header-group; }
tr { break-inside: avoid; }
.grp td { padding-top: 14px; font-weight: 700; }
.ind { padding-inline-start: 24px; }
th, td { padding: 6px 8px; border-bottom: 1px solid #d5ddd8; text-align: start; vertical-align: top; }
.num { direction: ltr; font-variant-numeric: tabular-nums; text-align: right; white-space: nowrap; }
.total td { background: #eef3f0; font-weight: 700; }
@media print { body { margin: 0; } }
`;

/** Words of any language as the name of a file: "Profit & Loss" gives "profit-loss". */
export const fileWords = (title: string): string => title.replace(/[^\p{L}\p{M}\p{N}_]+/gu, '-').toLowerCase();
