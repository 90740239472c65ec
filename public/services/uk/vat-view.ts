import type { Platform } from '../../platform/platform.ts';
import type { Fields } from '../values/answer-reading.ts';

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

/** Where a record of evidence comes from. The file itself stays on the device. */
export interface VatEvidence {
  readonly source_reference: string;
  readonly evidence_sha256: string;
}

/** One form that writes: what it sends, and where. */
export interface VatWrite {
  readonly kind: 'profile' | 'review' | 'source' | 'journal' | 'posting' | 'sale' | 'return';
  readonly path: string;
  /** What the form was drawn from: the revision of the evidence, or of the draft that is posted. */
  readonly revision?: number | string;
  /** On the button that saves. */
  readonly label: string;
  /**
   * Gives what is sent beside the id and the revision: `{ data }`, and `{ document, data }` for a sale or a return.
   * Fails with a sentence for the person where something is missing; nothing goes out then.
   */
  read(): { readonly data: Fields; readonly document?: Fields };
  /**
   * For a form that can't simply go on from a newer revision, because what it shows has changed too: the words of the
   * button that is offered then, and what draws the form anew. The others compare the latest evidence.
   */
  readonly anew?: { readonly label: string; draw(): unknown };
}

export type Choices = readonly (readonly [value: string, text: string])[];

/** Draws one section into the work area, as in `postingForm(view)`; the view of one record takes its id behind it. */
export type VatSectionForm = (view: VatView) => unknown;

/** What all forms of the UK VAT workspace work with. */
export interface VatView {
  readonly platform: Platform;
  /** As it was last confirmed by the server. */
  profile(): UKVATProfile;

  /** False once the workspace has closed or the business has changed: nothing may be drawn then. */
  active(): boolean;
  /**
   * Begins a view that fills the work area. What it gives is true for as long as the workspace is active and no other
   * view has begun: ask after every wait.
   */
  begin(): () => boolean;
  /** Reads from the server alone. */
  get(path: string): Promise<unknown>;
  /** Writes the status line. */
  say(text: string): void;
  /** Fills the work area. Its forms are locked at once while an earlier change is unconfirmed. */
  show(...content: readonly (Node | string)[]): void;
  /** An earlier change is unconfirmed or one is on its way: a button that was disabled for a while stays so. */
  isLocked(): boolean;
  /** Locks what a form has got since it was shown, or leaves it alone. */
  lock(): void;

  /** "GBP 1.20" of the text "120". Fails for everything that is no exact amount. */
  amount(minor: unknown): string;
  /** A control with its label, at the end of the parent. */
  field(parent: Element, label: string, type: 'textarea', value?: string, isRequired?: boolean): HTMLTextAreaElement;
  field(parent: Element, label: string, type: string, value?: string, isRequired?: boolean): HTMLInputElement;
  /** Required, unless the last argument is false. */
  select(parent: Element, label: string, choices: Choices, value?: string, isRequired?: boolean): HTMLSelectElement;
  button(label: string, press: () => unknown): HTMLButtonElement;
  /** Reference, digest and the file that is hashed here, at the end of the parent. Gives their reader. */
  evidence(parent: Element, prefix: string, kept?: Fields): () => VatEvidence;
  /** A form that sends once and keeps what was typed until the server has it. The caller places `save`. */
  form(write: VatWrite): { readonly form: HTMLFormElement; readonly save: HTMLButtonElement };

  /** Shows another section. */
  choose(section: VatSection): void;
  /** The evidence of a posted document, by its journal entry. */
  showSource(entryId: string): void;
  /** The evidence of a posted journal. `known`: the list of journals, where it was read already. */
  showJournal(entryId: string, known?: readonly Fields[]): void;
}
