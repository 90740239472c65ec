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

export interface PreparationTools {
  field(parent: HTMLElement, label: string, type?: string, value?: string, required?: boolean): TextControl;
  select(parent: HTMLElement, label: string, choices: Choices, value?: string): HTMLSelectElement;
  check(parent: HTMLElement, label: string, isTicked?: boolean): HTMLInputElement;
  /** A titled group. `hidden` and `disabled` together take it out of the form. */
  section(parent: HTMLElement, title: string): HTMLFieldSetElement;
  /** Columns that fit the width. */
  grid(parent: HTMLElement): HTMLElement;
  /** A plain button, which never submits. */
  button(label: string, press: () => unknown): HTMLButtonElement;
  /** Who reviewed it, where the evidence is and its digest. The file stays on the device. */
  proof(parent: HTMLElement, label: string, saved?: unknown): Group<ReviewProof>;
  /** Rows to add and remove, each with the same required fields. */
  schedule(parent: HTMLElement, label: string, columns: readonly Column[], options?: ScheduleOptions): Group<Row[]>;
  table(parent: HTMLElement, caption: string, rows: readonly (readonly [label: string, value: string])[]): HTMLElement;
  /** Whole pence as "GBP 1.20". Throws where it is anything else. */
  amount(value: unknown): string;
  active(): boolean;
}

export type Fields = Readonly<Record<string, unknown>>;
export type TextControl = HTMLInputElement | HTMLTextAreaElement;
export type Choices = readonly (readonly [value: string, label: string])[];

/** Fields that are read together. */
export interface Group<T> {
  readonly el: HTMLFieldSetElement;
  read(): T;
}

export interface ReviewProof {
  readonly reviewer: string;
  readonly source_reference: string;
  readonly evidence_sha256: string;
}

export interface Column {
  readonly key: string;
  readonly label: string;
  readonly type?: 'text' | 'date';
  /** The first one is chosen at the start. */
  readonly choices?: Choices;
}

export interface ScheduleOptions {
  /** A list of rows. */
  readonly saved?: unknown;
  /** 100 where it isn't said. */
  readonly most?: number;
  /** Each row keeps an `id`. */
  readonly ids?: boolean;
}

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
