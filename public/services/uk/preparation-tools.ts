import type { Platform } from '../../platform/platform.ts';
import type { Fields } from '../answers/answer-reading.ts';
import type { UKChoices, UKFields, UKGroup } from './fields.ts';

export type { Fields } from '../answers/answer-reading.ts';
export type { UKChoices as Choices, UKGroup as Group, UKReviewProof as ReviewProof } from './fields.ts';

/**
 * What the preparation workspace gives to the editors and views that it opens. The workspace reads the case, sends what an
 * editor reads and says what became of it; an editor only draws and reads.
 *
 * ```ts
 * export async function editAccounts({ context, period, saved, tools, get, openForm }: PreparationEditor): Promise<void> {
 *   const form = openForm('Save accounts preparation draft');
 *   const proof = tools.proof(form.fields, 'Accounts preparation', saved);
 *   form.wait('Wait for the dated catalogue…');
 *   …
 *   form.readBy(() => ({ period_id: period.id, …, ...proof.read() }));
 * }
 * ```
 */
export interface PreparationEditor {
  readonly tools: PreparationTools;
  /** The answer of `/compliance/uk-accounts/context` or `/compliance/uk-ct/context`. */
  readonly context: Fields;
  readonly period: DeclaredPeriod;
  /** The draft that was saved last; empty where there is none. */
  readonly saved: Fields;
  /** What its working still lacks, as the server names it: `account_1010_Bank_Account_has_no_reviewed_caption`. */
  readonly outstanding?: readonly string[];
  /** Reads from the server; fails once the workspace has ended. */
  get(path: string): Promise<unknown>;
  openForm(label: string): PreparationForm;
}

export interface PreparationForm {
  readonly el: HTMLFormElement;
  /** Everything to fill in goes here; the save button stands below it. */
  readonly fields: HTMLElement;
  /** What is saved. It may throw a sentence: nothing is sent then, and the fields stay. */
  readBy(read: () => object): void;
  /** Nothing can be saved yet, for this reason. */
  wait(reason: string): void;
}

export interface PreparationTools extends UKFields {
  readonly platform: Platform;
  /** Rows to add and remove, each with the same required fields. */
  schedule(parent: HTMLElement, label: string, columns: readonly Column[], options?: ScheduleOptions): UKGroup<Row[]>;
  /** Asks whether what was typed may go. */
  askToLeave(): Promise<boolean>;
  active(): boolean;
}

export interface Column {
  readonly key: string;
  readonly label: string;
  /** GBP pence are digits alone; an id is a UUID. */
  readonly type?: 'text' | 'date' | 'pence' | 'id';
  /** The first one is chosen at the start. */
  readonly choices?: UKChoices;
}

export interface ScheduleOptions {
  /** A list of rows. */
  readonly saved?: unknown;
  /** 100 where it isn't said. */
  readonly most?: number;
  /** Each row keeps an `id`. */
  readonly ids?: boolean;
  /** Draws above the fields of a row what helps people to fill them in. */
  readonly help?: (parent: HTMLElement, control: (key: string) => RowControl) => void;
}

export type RowControl = HTMLInputElement | HTMLSelectElement;

export type Row = Readonly<Record<string, string>>;

export interface DeclaredPeriod {
  readonly id: string;
  readonly label: string;
  readonly start: string;
  readonly end: string;
}

/** Draws what was retained of a case. Throws at a figure that isn't exact; nothing is drawn as zero for it. */
export type WorkingView = (parent: HTMLElement, record: PreparationRecord, tools: PreparationTools) => void;

export interface PreparationRecord {
  readonly configured: boolean;
  readonly revision: number;
  readonly stage: string;
  readonly current: boolean;
  readonly current_error?: { readonly message: string };
  /** What the ledger says of the tax today. */
  readonly current_working?: Fields;
  readonly payload: Fields;
}
