import { type DayRange, isPence, isSignedPence, type ReviewProof } from '../../shared/uk/accounts-data.ts';
import { isText } from '../answers/answer-reading.ts';
import { chooseLate, severalChoice } from './accounts-choices.ts';
import { exactPence, type RowList, rowList, type TextReader, typed } from './accounts-fields.ts';
import type { SourceAccount, SourceTools } from './accounts-sources.ts';
import type { Fields, Group, PreparationTools } from './preparation-tools.ts';

/** What the sections of the accounts evidence are made of. */
export interface EvidenceEditor {
  readonly helpers: PreparationTools;
  readonly tools: SourceTools;
  readonly accounts: readonly SourceAccount[];
  /** Lines of schedules come from journals of these days. */
  readonly period: Partial<DayRange>;
}

interface AccountField {
  /** The type of the accounts that are offered; all where it isn't said. */
  readonly type?: 'Asset' | 'Liability' | 'Equity';
  readonly isOptional?: true;
}

const NONE = 'Choose an original account';

/** One account of the chart. A saved one that has gone must be replaced. `none`: what it means to choose nothing. */
export function accountField(
  editor: EvidenceEditor,
  parent: HTMLElement,
  label: string,
  saved: unknown,
  { type, none }: Pick<AccountField, 'type'> & { readonly none?: string } = {},
): TextReader {
  const { helpers, tools } = editor;
  const offered = offeredAccounts(editor, { type });
  const kept = isText(saved) && saved ? [[saved, offered.labels.get(saved) ?? unavailable(saved)] as const] : [];
  const control = helpers.select(parent, label, [['', none ?? NONE], ...kept], saved, !none);
  chooseLate(control, label, offered.choices.length, () => offered.choices);
  return () => {
    const { value } = control;
    if (!value && !none) tools.fail(`Choose an original account for ${label}.`);
    if (value && !offered.labels.has(value)) tools.fail(`Original account unavailable for ${label}.`);
    return value;
  };
}

/** Several accounts of the chart, at least one unless they are optional. */
export function accountsField(
  editor: EvidenceEditor,
  parent: HTMLElement,
  label: string,
  saved: readonly string[],
  field: AccountField = {},
): () => string[] {
  const { fail } = editor.tools;
  const offered = offeredAccounts(editor, field);
  const { control, read } = severalChoice(editor.helpers, parent, label, {
    choices: [['', NONE], ...offered.choices],
    kept: saved.map((id) => [id, unavailable(id)]),
  });
  control.required = !field.isOptional;
  return () => {
    const chosen = read();
    if (chosen.length === 0 && !field.isOptional) fail(`Choose an original account for ${label}.`);
    if (!chosen.every((id) => offered.labels.has(id))) fail(`Original account unavailable for ${label}.`);
    return chosen;
  };
}

const unavailable = (id: string) => `Original account unavailable: ${id}`;

interface OfferedAccounts {
  readonly choices: readonly (readonly [id: string, label: string])[];
  readonly labels: ReadonlyMap<string, string>;
}

const offers = new WeakMap<readonly SourceAccount[], Map<string, OfferedAccounts>>();

/** Hundreds of fields offer the same accounts. */
function offeredAccounts(
  { accounts, tools }: EvidenceEditor,
  { type = '' }: { type?: string | undefined },
): OfferedAccounts {
  const byType = offers.get(accounts) ?? new Map<string, OfferedAccounts>();
  offers.set(accounts, byType);
  const known = byType.get(type);
  if (known) return known;
  const choices = accounts
    .filter((account) => !type || account.type === type)
    .map(({ id }) => [id, tools.labelAccount(id)] as const);
  const offered = { choices, labels: new Map(choices) };
  byType.set(type, offered);
  return offered;
}

/** A required amount of GBP pence; it may have a minus only where that is said. */
export function penceField(
  { helpers, tools }: { readonly helpers: PreparationTools; readonly tools: Pick<SourceTools, 'fail'> },
  parent: HTMLElement,
  name: string,
  saved: unknown,
  { isSigned = false } = {},
): TextReader {
  const label = `${name} (GBP pence)`;
  const control = exactPence(helpers.field(parent, label, 'text', saved, true), isSigned);
  const isExact = isSigned ? isSignedPence : isPence;
  return () => {
    const text = typed(control);
    return isExact(text) ? text : tools.fail(`Enter a complete exact amount for ${label}. Use GBP pence.`);
  };
}

/** Who reviewed it and on what evidence, complete. */
export function proofField(
  { helpers, tools }: EvidenceEditor,
  parent: HTMLElement,
  label: string,
  saved: Fields,
): Group<ReviewProof> {
  const { el, read } = helpers.proof(parent, label, saved);
  return {
    el,
    read() {
      const { reviewer, source_reference, evidence_sha256 } = read();
      const isComplete = reviewer.trim() && source_reference.trim() && /^[0-9a-f]{64}$/.test(evidence_sha256);
      if (!isComplete) {
        tools.fail(`Complete the reviewer, source reference and evidence digest for ${label}.`);
      }
      return { reviewer, source_reference, evidence_sha256 };
    },
  };
}

/** Rows that begin with the saved ones, and a button for another one. */
export function evidenceRows<Reading>(
  { helpers, tools }: EvidenceEditor,
  parent: HTMLElement,
  label: string,
  saved: readonly Fields[],
  draw: (row: HTMLFieldSetElement, kept: Fields) => () => Reading,
  most = 100,
): Pick<RowList<Reading>, 'read' | 'count'> & { add(kept?: Fields): void } {
  const rows = rowList<Reading>(helpers, parent, {
    most,
    full: () => {
      tools.notice.textContent = `This schedule supports at most ${most} rows.`;
    },
  });
  const add = (kept: Fields = {}) => rows.add(label, (row) => draw(row, kept));
  for (const kept of saved) add(kept);
  parent.append(helpers.button(`Add ${label}`, () => add()));
  return {
    add,
    read: rows.read,
    get count() {
      return rows.count;
    },
  };
}

/** How a balance moved over the year: opening, movement and closing, each of either sign. */
export function rollForward(
  editor: EvidenceEditor,
  parent: HTMLElement,
  saved: Fields,
  [opening, movement, closing]: readonly [opening: string, movement: string, closing: string],
): () => { opening_minor: string; movement_minor: string; closing_minor: string } {
  const pence = (name: string, key: string) => penceField(editor, parent, name, saved[key], { isSigned: true });
  const before = pence(opening, 'opening_minor');
  const moved = pence(movement, 'movement_minor');
  const after = pence(closing, 'closing_minor');
  return () => ({ opening_minor: before(), movement_minor: moved(), closing_minor: after() });
}
