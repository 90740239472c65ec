import { isDigits } from '../../../packages/shared/exact-text.ts';
import { element } from '../../core/element.ts';
import type { DayRange, JournalSources, PostedJournal } from '../../shared/uk/accounts-data.ts';
import { type SeveralChoice, severalChoice } from './accounts-choices.ts';
import { inWords } from './fields.ts';
import type { PreparationTools } from './preparation-tools.ts';

type JournalLine = PostedJournal['lines'][number];

/** An account as the preparation's context names it; its type is "Asset", "Liability" and so on. */
export interface SourceAccount {
  readonly id: string;
  readonly code: string;
  readonly name: string;
  readonly type: string;
}

export interface SourceTools {
  node<Name extends keyof HTMLElementTagNameMap>(name: Name, text?: string): HTMLElementTagNameMap[Name];
  /** "trade_creditors" as people read it. */
  human(code: string): string;
  /** Says why something can't be read, above the editor and to whoever reads it. */
  fail(message: string): never;
  /** Fails once the workspace is another one, or where no journals came. */
  check(): void;
  readonly entries: readonly PostedJournal[] | undefined;
  /** Debit less credit, in pence. */
  exact(line: JournalLine): string;
  labelAccount(id: string): string;
  labelJournal(journal: PostedJournal): string;
  /** The posted journal of that id. An effective one lies within the period and was never reversed. */
  original(id: string, effective?: boolean): PostedJournal;
  /** The journals to choose from, as a list of several; its reader asks for at least one that is effective. */
  journalSelect(box: HTMLElement, label: string, ids: readonly string[]): SeveralChoice;
  readonly notice: HTMLElement;
}

const UNAVAILABLE = 'Original journal sources are unavailable. Evidence cannot be saved.';

/** What both editors of evidence share: the posted journals of the period, checked as they are read. */
export function sourceTools(
  parent: HTMLElement,
  sources: Partial<JournalSources>,
  helpers: PreparationTools,
  accounts: readonly SourceAccount[] = [],
): SourceTools {
  const notice = element('p', { role: 'alert' });
  parent.append(notice);
  const entries = Array.isArray(sources.entries) ? sources.entries : undefined;
  if (!entries) notice.textContent = UNAVAILABLE;
  const accountOf = new Map(accounts.map((account) => [account.id, account]));
  const { journals, reversed, choices } = journalsOf(entries ?? []);

  function fail(message: string): never {
    notice.textContent = message;
    throw new Error(message);
  }

  function check(): void {
    if (!helpers.active()) fail('Reopen accounts preparation in the current business.');
    if (!entries) fail(UNAVAILABLE);
  }

  function original(id: string, effective = false): PostedJournal {
    check();
    const journal = journals.get(id) ?? fail(`Original journal unavailable: ${id}`);
    if (!effective) return journal;
    if (reversed.has(id)) fail(`Original journal has been reversed: ${id}`);
    if (!isWithin(journal.entry_date, sources.period)) {
      fail(`Choose an original journal within the accounts period: ${id}`);
    }
    return journal;
  }

  return {
    node: (name, text = '') => element(name, {}, text),
    human: inWords,
    fail,
    check,
    entries,
    labelJournal,
    original,
    notice,
    exact: (line) => signedEffect(line) ?? fail('Exact original journal line amounts are unavailable.'),
    labelAccount(id) {
      const account = accountOf.get(id);
      return account ? `${account.code} · ${account.name} (${account.type})` : id;
    },
    journalSelect(box, label, ids) {
      const choice = severalChoice(helpers, box, label, {
        choices,
        kept: ids.map((id) => [id, `Original journal unavailable: ${id}`]),
      });
      choice.control.required = true;
      return {
        control: choice.control,
        read() {
          check();
          const chosen = choice.read();
          if (chosen.length === 0) fail('Choose at least one original journal.');
          return chosen.map((id) => original(id, true).id);
        },
      };
    },
  };
}

/** Whether a day lies in a period. Both ends belong to it; without them nothing does. */
export function isWithin(day: string, period: Partial<DayRange> | undefined): boolean {
  return Boolean(period?.start && period.end) && day >= String(period?.start) && day <= String(period?.end);
}

/** Debit less credit in pence, of any size; nothing where an amount isn't exact. */
export function signedEffect({ debit_minor, credit_minor }: JournalLine): string | undefined {
  if (!isDigits(debit_minor) || !isDigits(credit_minor)) return undefined;
  return String(BigInt(debit_minor) - BigInt(credit_minor));
}

const labelJournal = ({ id, entry_date, source_type, source_id, reference }: PostedJournal): string =>
  [entry_date, inWords(source_type || 'journal'), reference || source_id || id, id].join(' · ');

export const findJournal = (entries: readonly PostedJournal[] | undefined, id: string): PostedJournal | undefined =>
  journalsOf(entries ?? []).journals.get(id);

interface JournalIndex {
  readonly journals: ReadonlyMap<string, PostedJournal>;
  readonly reversed: ReadonlySet<string>;
  readonly choices: readonly (readonly [id: string, label: string])[];
}

/** Each topic has an editor of its own over the same journals, of which there may be thousands. */
const indexes = new WeakMap<readonly PostedJournal[], JournalIndex>();

function journalsOf(entries: readonly PostedJournal[]): JournalIndex {
  const known = indexes.get(entries);
  if (known) return known;
  const index = {
    journals: new Map(entries.map((journal) => [journal.id, journal])),
    reversed: new Set(entries.flatMap(({ reversal_of }) => reversal_of ?? [])),
    choices: entries.map((journal) => [journal.id, labelJournal(journal)] as const),
  };
  indexes.set(entries, index);
  return index;
}
