import { CodedError } from '../../../packages/shared/coded-error.ts';
import { csvText } from './csv-text.ts';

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

/** The text of a list, whichever program saved it: a workbook reads like a CSV file. */
export async function listText(bytes: ArrayBuffer): Promise<string> {
  const start = String.fromCharCode(...new Uint8Array(bytes.slice(0, 4)));
  const [, other] = OTHER_FILES.find(([mark]) => start.startsWith(mark)) ?? [];
  if (other) throw new CodedError('LIST_UNREADABLE', other);
  if (!start.startsWith('PK\x03\x04')) return csvText(bytes);
  const { workbookText } = await import('./workbook-text.ts');
  return workbookText(bytes);
}
