import type { Adapter } from '../../shared/instructions/workflows.ts';
import { BOOK_TERMS } from './book-terms.ts';
import { draftEditor } from './draft-editor.ts';
import type { DraftEditor } from './review-desk.ts';
import { TRADE_TERMS } from './trade-terms.ts';

/** What people can edit of each kind of draft. Where there is nothing, they choose among records. */
export const DRAFT_EDITORS: Readonly<Partial<Record<Adapter, DraftEditor>>> = Object.fromEntries(
  Object.entries({ ...TRADE_TERMS, ...BOOK_TERMS }).map(([adapter, terms]) => [adapter, draftEditor(terms)]),
);
