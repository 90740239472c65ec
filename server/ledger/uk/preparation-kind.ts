import type { Call, ReadCall } from '../../http/route.ts';

/**
 * What a company prepares for its year end: its statutory accounts, and its Corporation Tax. Both are cases of the same form,
 * one for each declared period: their stages, revisions, reviews, exports and history are kept by `preparation.ts`. A kind says
 * what the figures are:
 *
 * ```ts
 * export const ACCOUNTS: PreparationKind = { kind: 'accounts', periods: (call) => …, compute: (call, period, config) => … };
 * export const CT: PreparationKind = { kind: 'ct', periods: …, compute: …, provide: …, settle: … };
 * ```
 */
export interface PreparationKind {
  readonly kind: 'accounts' | 'ct';
  /** The periods that the company has declared for it. */
  periods(call: ReadCall): readonly DeclaredPeriod[];
  /**
   * The figures that the reviewed evidence gives on the books as they stand. It writes nothing, and runs again whenever the case
   * is opened or moves on. `config` is what the editor sent, as sent: refuse (422) only what can't be read at all. What isn't
   * reviewed, doesn't agree or isn't supported is a blocker and leaves its figure null, never zero.
   */
  compute(call: ReadCall, period: DeclaredPeriod, config: Config, posted: readonly CasePosting[]): Working;
  /** Posts the tax that was approved, or its correction, as a journal entry with this id. Refuses what it can't post. */
  provide?(call: Call, asked: Provision): void;
  /** Posts what was paid of it, as a journal entry with this id. */
  settle?(call: Call, asked: Settlement): void;
}

export interface DeclaredPeriod {
  readonly id: string;
  readonly label: string;
  /** The first day. It belongs to the period, and so does the last. */
  readonly start: string;
  readonly end: string;
}

/** The editor's draft. Outside data: read it with readers. */
export type Config = Readonly<Record<string, unknown>>;

export interface Working {
  /** The company's name, as the working is headed. */
  readonly legal_name: string;
  /** All that the figures rest on. When one of them changes, the case waits for a new draft and says which. */
  readonly sources: readonly Source[];
  readonly blockers: readonly Blocker[];
  /**
   * The rest of the record's payload, under the names that the pages read: `controls`, `figures`, `disclosures`, … or `bridge`,
   * `calculation`, `provided_minor`, … Plain JSON. `presentation` has an entry for each copy that may be exported
   * (`members`, `public`, `filleted`): its `statements`, and `notes`, a list of {topic, text}.
   */
  readonly shown: Readonly<Record<string, unknown>>;
  /** What the ledger says of the case today, for `current_working`. */
  readonly now?: Readonly<Record<string, unknown>>;
}

export interface Source {
  /** Begins a sentence: "The ledger from 2026-01-01 to 2026-12-31" changed since this working was prepared. */
  readonly name: string;
  /** Made by `sha256Of` from what was read. */
  readonly sha256: string;
}

export interface Blocker {
  /** Words joined by underscores, which people read: `unmapped_account_1200`. */
  readonly code: string;
  /** The first stage that can't be recorded while it stands, such as `figures_reconciled` or `reviewed`. */
  readonly stage: string;
}

/** A journal entry that the case has posted, the oldest first. Somebody may have reversed it since. */
export interface CasePosting {
  readonly entry_id: string;
  readonly kind: 'provision' | 'settlement';
}

export interface PostingRequest {
  /** The journal entry's id. */
  readonly id: string;
  readonly period: DeclaredPeriod;
  readonly config: Config;
  /** The working on which it was decided; nothing has changed since. */
  readonly working: Working;
  readonly posted: readonly CasePosting[];
  /** Where the evidence is found, for the entry's memo. */
  readonly source_reference: string;
}

export interface Provision extends PostingRequest {
  readonly posting_date: string;
  /** The whole tax of the period, in pence, as the person typed it. */
  readonly approved_liability_minor: string;
  readonly rounding_policy: string;
}

export interface Settlement extends PostingRequest {
  readonly posting_date: string;
  readonly amount_minor: string;
  readonly cash_account_id: string;
}
