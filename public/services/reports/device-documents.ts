import { isUuid } from '../../../packages/shared/uuid.ts';
import { say } from '../../core/phrases.ts';
import type { ReportRow } from '../../shared/drawn-report.ts';
import { pageMoney } from '../../shared/money.ts';
import { BALANCE_WORDS } from '../../shared/owed.ts';
import { repeated } from '../../shared/repeated.ts';
import type { BookDocument, Party } from '../../shared/shell-records.ts';
import { documentMoney } from '../values/shell-document-money.ts';
import { amountsIn, NONE, warning } from './report.ts';

/** The sales and purchases that stand in the shell's lists, also those that the server doesn't have yet. */

const COUNTS_NOWHERE: ReadonlySet<unknown> = new Set(['void', 'draft']);

/** Whether a document counts. What was taken back, or isn't posted yet, counts nowhere. */
export const isLive = ({ st }: BookDocument): boolean => st === 'posted' || !COUNTS_NOWHERE.has(st?.toLowerCase());

export interface DocumentAmounts {
  /** YYYY-MM-DD; undefined for a document without a day. */
  dayOf(document: BookDocument): string | undefined;
  total(document: BookDocument): bigint;
  tax(document: BookDocument): bigint;
  /** Adds the total of a document, and its tax where that is asked for. */
  add(document: BookDocument, sums: { readonly gross: ExactSum; readonly tax?: ExactSum }): void;
}

/** Adds up minor units. Numbers hold nearly every sum of them, and take a phone a fifth of the time. */
export class ExactSum {
  #near = 0;
  #far = 0n;

  add(minor: string | bigint): void {
    const value = minor === '' ? Number.NaN : Number(minor);
    const near = this.#near + value;
    if (Number.isSafeInteger(value) && Number.isSafeInteger(near)) this.#near = near;
    else this.#far += documentMoney.whole(minor);
  }

  get total(): bigint {
    return this.#far + BigInt(this.#near);
  }
}

/** Reads many documents exactly, in minor units. What can't be read fails: the report then shows no figure. */
export function documentAmounts(currency: string): DocumentAmounts {
  const money = pageMoney();
  const days = new Set<string>();
  /** Those of one day stand together. */
  let last: { readonly dt: string | undefined; readonly day: string | undefined } = { dt: undefined, day: undefined };

  function dayOf(document: BookDocument): string | undefined {
    const { dt } = document;
    if (dt === last.dt) return last.day;
    const day = dt?.slice(0, 10) || undefined;
    if (day && !days.has(day)) {
      documentMoney.date(document, money, currency);
      days.add(day);
    }
    last = { dt, day };
    return day;
  }

  function kept(document: BookDocument, exact: string, older: string): string | bigint {
    const minor: unknown = Reflect.get(document, exact);
    if (typeof minor !== 'string') return documentMoney.document(document, exact, older, money, currency);
    dayOf(document);
    return minor;
  }

  const total = (document: BookDocument) => kept(document, 'amtm', 'amt');
  const tax = (document: BookDocument) => kept(document, 'taxm', 'tax');
  return {
    dayOf,
    total: (document) => documentMoney.whole(total(document)),
    tax: (document) => documentMoney.whole(tax(document)),
    add(document, sums) {
      sums.gross.add(total(document));
      sums.tax?.add(tax(document));
    },
  };
}

/** Says in the first row what the server doesn't have yet. Nothing when it has all. */
export function unsyncedWarning(
  documents: readonly BookDocument[],
  words: { readonly one: string; readonly many: string },
  { currency, cells }: { readonly currency: string; readonly cells: number },
): ReportRow[] {
  const unsynced = documents.filter(({ sy }) => !sy);
  if (unsynced.length === 0) return [];
  const read = documentAmounts(currency);
  const total = unsynced.reduce((sum, document) => sum + read.total(document), 0n);
  const values = { count: unsynced.length, amount: amountsIn(currency).plain(total) };
  const text = say([unsynced.length === 1 ? words.one : words.many, values]);
  return [warning(text, ...Array(cells - 1).fill(''))];
}

export const UNSYNCED_INVOICES = {
  one: '⚠ includes {count} unsynced invoice ({amount}) not yet on your server books -- some may never sync',
  many: '⚠ includes {count} unsynced invoices ({amount}) not yet on your server books -- some may never sync',
};
export const UNSYNCED_BILLS = {
  one: '⚠ includes {count} unsynced bill ({amount}) not yet on your server books -- some may never sync',
  many: '⚠ includes {count} unsynced bills ({amount}) not yet on your server books -- some may never sync',
};

/**
 * Tells whose document it is. One names its customer or supplier by id or, as this device wrote it, by code; one that names
 * neither is told by a name that only one of them has.
 */
export function partyFinder(parties: readonly Party[]): (id: string | undefined, name?: string) => Party | undefined {
  const byId = new Map(parties.map((party) => [party.uid, party]));
  const byCode = new Map(parties.map((party) => [party.c, party]));
  const byName = new Map<string, Party | null>();
  for (const party of parties) byName.set(party.n, byName.has(party.n) ? null : party);
  return (id, name = '') => (id ? (byId.get(id) ?? byCode.get(id)) : (byName.get(name) ?? undefined));
}

/** A name with the words for a minus in its row, which has only text. */
export const withAhead = (name: string, type: keyof typeof BALANCE_WORDS, owed: bigint): string =>
  owed < 0n ? `${name} · ${say(BALANCE_WORDS[type].ahead)}` : name;

/** How each is called: two of one name are told apart by their telephones or, without these, by their codes. */
export function partyNames(parties: readonly Party[]): (party: Party) => string {
  const alike = repeated(parties.map(({ n }) => n));
  const codeOf = ({ c }: Party) => (isUuid(c) ? c.slice(-6).toUpperCase() : c);
  return (party) => {
    if (!alike.has(party.n)) return party.n;
    return `${party.n} · ${party.p && party.p !== NONE ? party.p : codeOf(party)}`;
  };
}
