import { say } from '../../core/phrases.ts';

/** What stands at the foot of a PDF's page. */
export const pageNumber = (page: number, pages: number, speak = say): string =>
  speak(['Page {page} of {pages}', { page, pages }]);
