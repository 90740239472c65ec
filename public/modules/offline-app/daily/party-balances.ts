import type { Phrase } from '../../../core/phrases.ts';
import type { CanonicalReader } from '../../../local/canonical-reads.ts';
import { wholeBook } from '../../../services/book/whole-book.ts';
import { type CollectionReport, readCollectionReport } from '../../../services/parties/collection-report.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { BALANCE_WORDS } from '../../../shared/owed.ts';
import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import type { Party } from '../../../shared/shell-records.ts';
import type { Uploader } from '../../../shared/uploader.ts';
import type { Shell } from '../context.ts';

/** Customers and suppliers on the daily pages, and what is owed: one figure of each, wherever it is shown. */
export interface PartyBalanceFunctions {
  /** The customer or supplier of a key such as "cu:CUST-007"; without one, whose page is open. */
  dailyParty(key?: string | null): DailyParty | undefined;
  dailyParties(isSupplier: boolean): DailyParty[];
  /** What a customer owes the business, or what it owes a supplier. */
  dailyBalance(party: DailyParty): PartyBalance;
  /** What is owed by the device's own book, as exact text, for a message. Fails where the book can't say it, or lacks anything. */
  deviceBalance(party: DailyParty): string;
  /**
   * Who owes what and since when, read by the server. From then on `dailyBalance` knows it too. `mayRepeat`: the last answer does
   * as well while there is no news. The balances of thousands take a cheap phone half a second to read.
   */
  readDues(server: Uploader, isSupplier: boolean, mayRepeat?: boolean): Promise<CollectionReport>;
}

export interface DailyParty {
  /** "cu:" or "su:" and its code: what the buttons of the daily pages are given. */
  readonly key: string;
  readonly isSupplier: boolean;
  readonly party: Party;
}

export interface PartyBalance {
  /** What is owed as people read it, without the currency. Undefined while nobody can say it: no zero takes its place. */
  readonly amount?: string;
  /** Who owes whom, or why there is no amount. */
  readonly word: Phrase;
  /** Ahead is who has paid more than there was to pay. */
  readonly state: 'owed' | 'ahead' | 'settled' | 'unknown';
}

declare module '../context.ts' {
  interface ShellFunctions extends PartyBalanceFunctions {}
}

interface ServerBalances {
  readonly owner: OwnerSnapshot;
  readonly report: CollectionReport;
  readonly isNewest: () => boolean;
  /** Work of this device wasn't sent yet, so its own book knows more. */
  readonly isBehind: boolean;
}

type Book = Pick<CanonicalReader, 'partyBalance'>;

interface Sources {
  /** The device's book, where it can be trusted. */
  readonly book: Book | undefined;
  /** The book lacks the latest of the server. */
  readonly isPartial: boolean;
  readonly server: ReadonlyMap<boolean, ServerBalances | 'failed'>;
}

const SIDES = [
  { prefix: 'cu:', list: 'customers', path: '/reports/collections' },
  { prefix: 'su:', list: 'suppliers', path: '/reports/supplier-collections' },
] as const;
const sideOf = (isSupplier: boolean) => SIDES[isSupplier ? 1 : 0];

/** The amount as it stands behind its word, which says already who owes whom. */
export const besideWord = ({ amount = '', state }: PartyBalance): string =>
  state === 'settled' ? '' : amount.replace(/^-/, '');

const unknown = (word: Phrase): PartyBalance => ({ word, state: 'unknown' });

/** What a customer owes, or what a supplier is owed, by the device's own book; in minor units. */
export function owedInBook(shell: Shell, book: Book, party: Party, isSupplier: boolean): bigint {
  const balance = documentMoney.whole(book.partyBalance(party.uid ?? ''));
  // The server has just taken the name with its old debt, and both are still on the way to this device.
  if (balance === 0n && party.obm && !shell.isInBooks(party)) return BigInt(party.obm);
  return isSupplier ? -balance : balance;
}

export function installPartyBalances(shell: Shell): PartyBalanceFunctions {
  const { D, S, DAILY_STATE } = shell;
  const known = new Map<boolean, ServerBalances | 'failed'>();

  /** `amount` is exact decimal text. */
  function balanceOf(amount: string, isSupplier: boolean): PartyBalance {
    const state = !/[1-9]/.test(amount) ? 'settled' : amount.startsWith('-') ? 'ahead' : 'owed';
    return {
      amount: documentMoney.amount(amount),
      word: BALANCE_WORDS[isSupplier ? 'supplier' : 'customer'][state],
      state,
    };
  }

  const balanceIn = (book: Book, { party, isSupplier }: DailyParty) =>
    shell.majorOf(owedInBook(shell, book, party, isSupplier));

  /** Looked up once for all balances of one drawing. */
  let sources: Sources | undefined;

  function sourcesNow(): Sources {
    if (sources) return sources;
    queueMicrotask(() => {
      sources = undefined;
    });
    const isCurrent = (answer: ServerBalances | 'failed') => answer === 'failed' || answer.owner.holds();
    const extent = shell.bookExtent();
    sources = {
      book: extent === 'none' ? undefined : shell.canonicalRead(),
      isPartial: extent === 'partial',
      server: new Map([...known].filter(([, answer]) => isCurrent(answer))),
    };
    return sources;
  }

  return {
    dailyParty(key = DAILY_STATE.dailySelectedParty) {
      const side = SIDES.find(({ prefix }) => key?.startsWith(prefix));
      const party = side && D[side.list].find(({ c }) => c === key?.slice(side.prefix.length));
      return party && key ? { key, isSupplier: side.list === 'suppliers', party } : undefined;
    },

    dailyParties(isSupplier) {
      const { list, prefix } = sideOf(isSupplier);
      return D[list].map((party) => ({ key: prefix + party.c, isSupplier, party }));
    },

    deviceBalance: (party) => balanceIn(wholeBook(shell.canonicalRead()), party),

    dailyBalance(open) {
      const { party, isSupplier } = open;
      if (!isOnServer(party))
        return party.obm ? balanceOf(shell.majorOf(party.obm), isSupplier) : unknown('Pending sync');
      const { book, isPartial, server } = sourcesNow();
      const answer = server.get(isSupplier);
      const { report, isBehind } = answer === 'failed' || !answer ? {} : answer;
      const told = report?.balances[party.uid];
      if (told !== undefined && !(book && isBehind && !isPartial)) return balanceOf(told, isSupplier);
      if (!book) {
        if (!S.online) return unknown('Book unavailable');
        return unknown(answer ? 'Balance unavailable' : 'Loading server balance…');
      }
      try {
        return balanceOf(balanceIn(book, open), isSupplier);
      } catch {
        return unknown('Balance unavailable');
      }
    },

    async readDues(server, isSupplier, mayRepeat = false) {
      const last = known.get(isSupplier);
      if (mayRepeat && last && last !== 'failed' && last.owner.holds() && last.isNewest()) return last.report;
      // Whatever changes meanwhile, here or elsewhere, isn't in the answer.
      const owner = businessOwner(() => [S.cur, S.online, shell.bookVersion()]);
      const isNewest = shell.untilNews();
      known.delete(isSupplier);
      try {
        const report = readCollectionReport(await server.get(sideOf(isSupplier).path), S.cur, isSupplier);
        known.set(isSupplier, { owner, report, isNewest, isBehind: shell.pendingCount() !== 0 });
        return report;
      } catch (error) {
        known.set(isSupplier, 'failed');
        throw error;
      }
    },
  };
}
