import type { Fields } from '../answers/answer-reading.ts';
import type { UKAnew } from './stale-forms.ts';
import type { UKFrame } from './workspace-frame.ts';

/** What the server holds about how the business accounts for VAT. */
export interface UKVATProfile {
  readonly configured: boolean;
  readonly revision: number;
  readonly filing_ready: false;
  readonly registration: { readonly state: string; readonly identifier: string | null };
  /** What a line can be classified as, by the server's own keys: `standard_20`. */
  readonly treatments: readonly string[];
  /** The latest profile. Nothing before the first. */
  readonly event?: { readonly payload: Fields };
}

export type VatSection = 'profile' | 'working' | 'posting' | 'sale' | 'return' | 'journal' | 'history';

/** One form that writes: what it sends, and where. */
export interface VatWrite {
  readonly kind: 'profile' | 'review' | 'source' | 'journal' | 'posting' | 'sale' | 'return';
  readonly path: string;
  /** What the form was drawn from: the revision of the evidence, or of the draft that is posted. */
  readonly revision?: number | string;
  /** What the button that saves says. */
  readonly label: string;
  /**
   * Gives what is sent beside the id and the revision: `{ data }`, and `{ document, data }` for a sale or a return.
   * Fails with a sentence for the person where something is missing; nothing goes out then.
   */
  read(): { readonly data: Fields; readonly document?: Fields };
  /** Where the latest revision stands, if not at the path itself: after a stale refusal the person compares it. */
  latest?(): Promise<{ readonly revision: number; readonly shown: unknown }>;
  /** It opened filled in from the books: who only looked at it is asked nothing more. */
  readonly isFilledIn?: boolean;
  /** What is shown once it is saved, in place of the form. */
  next?(sent: Fields): unknown;
  /** For a form whose content has changed too, such as a draft: it is drawn again in place of a comparison. */
  readonly anew?: UKAnew;
}

/** Draws one section into the work area, as in `postingForm(view)`; the view of one record takes its id behind it. */
export type VatSectionForm = (view: VatView) => unknown;

/** What all forms of the UK VAT workspace work with: the frame, and what is of VAT alone. */
export interface VatView extends UKFrame {
  /** As it was last confirmed by the server. */
  profile(): UKVATProfile;
  /** Fills the work area. Its forms are locked at once while an earlier change is unconfirmed. */
  show(...content: readonly (Node | string)[]): void;
  /** A form that sends once and keeps what was typed until the server has it. The caller places `save`. */
  form(write: VatWrite): { readonly form: HTMLFormElement; readonly save: HTMLButtonElement };

  /** Shows another section. */
  choose(section: VatSection): unknown;
  /** The evidence of a posted document, by its journal entry; once it is reviewed, those of the following ones. */
  showSource(entryId: string, following?: readonly string[]): unknown;
  /** The evidence of a posted journal. `known`: the list of journals, where it was read already. */
  showJournal(entryId: string, known?: readonly Fields[]): unknown;
}
