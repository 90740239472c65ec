import { say } from '../../core/phrases.ts';

/** What stands at the foot of a PDF's page. On prints `sheetNumber` in `print-area.ts` writes it. */
export const pageNumber = (page: number, pages: number, speak = say): string =>
  speak(['Page {page} of {pages}', { page, pages }]);
