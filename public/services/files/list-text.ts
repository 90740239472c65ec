import { CodedError } from '../../../packages/shared/coded-error.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup, type Phrase } from '../../core/phrases.ts';
import { askBeforeImport, CANCELLED } from '../imports/shell-import/ask.ts';
import { csvText } from './csv-text.ts';
import type { Sheet } from './workbook-text.ts';

/** What the field for a file offers. Phones know the lists of some programs by other types than computers. */
export const LIST_FILES =
  '.csv,.txt,.xlsx,text/csv,text/comma-separated-values,text/plain,application/vnd.openxmlformats-officedocument.spreadsheetml.sheet';

/** How files begin that people take for their list, though nobody can read them here. */
const OTHER_FILES = [
  [
    '\xd0\xcf\x11\xe0',
    'This is an old or locked workbook. Save it in the spreadsheet as .xlsx without a password, or as "CSV UTF-8".',
  ],
  ['%PDF', 'This is a PDF. Choose the list itself, as the spreadsheet keeps it (.xlsx or .csv).'],
] as const;

/** Some programs call a web page a workbook. */
const WEB_PAGE = /^[^\w<]*<(?:!doctype|html|head|meta|style|table|div|\?xml)\b/i;

/** The text of a list, whichever program saved it: a workbook reads like a CSV file. */
export const listText = async (bytes: ArrayBuffer): Promise<string> => (await workbookOnly(bytes)) ?? csvText(bytes);

/** The text of a workbook; null where the file is text itself. */
export async function workbookOnly(bytes: ArrayBuffer): Promise<string | null> {
  const start = String.fromCharCode(...new Uint8Array(bytes.slice(0, 200)));
  const [, other] = OTHER_FILES.find(([mark]) => start.startsWith(mark)) ?? [];
  if (other) throw new CodedError('LIST_UNREADABLE', other);
  if (WEB_PAGE.test(start.replaceAll('\0', ''))) throw new CodedError('LIST_UNREADABLE', A_WEB_PAGE);
  if (!start.startsWith('PK\x03\x04')) return null;
  const { workbookText } = await import('./workbook-text.ts');
  return workbookText(bytes, askForSheet);
}

const A_WEB_PAGE =
  'This file is a web page inside, whatever its name says. Open it in the spreadsheet, save it as a workbook (.xlsx), and choose that.';

/** Each sheet is a list of its own: together, their rows could no longer be found by their numbers. */
async function askForSheet(sheets: readonly Sheet[]): Promise<Sheet> {
  const choices = sheets.map(({ name, lines }, at) => {
    const rows: Phrase = ['{count} lines', { count: lines.filter(Boolean).length }];
    return html`<label class="check"><input type="radio" name="sheet" value="${at}" required>
      <span><bdi data-no-i18n>${name}</bdi> · ${inMarkup(rows)}</span></label>`;
  });
  const at = await askBeforeImport(
    'Which sheet is your list?',
    html`<p>${inMarkup('This workbook has several. One comes in at a time: for the next one, choose the file again.')}</p>
      ${safeHtml(choices.join(''))}`,
    (form) => Number(form.querySelector<HTMLInputElement>('[name="sheet"]:checked')?.value),
  );
  const sheet = at === null ? undefined : sheets[at];
  if (!sheet) throw new CodedError('IMPORT_CANCELLED', CANCELLED);
  return sheet;
}
