import type { Phrase } from '../../../core/phrases.ts';
import type { CanonicalReader } from '../../../local/canonical-reads.ts';
import { type BookExtent, bookExtent, bookFigures, openBook, UPDATING } from '../../../services/book/whole-book.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';

/**
 * The one way to figures: the postings of the device book. Where there is no book there are no figures, never zeros, and never
 * those of half a book.
 */
export interface CanonicalReadFunctions {
  /**
   * Fails with `NO_CANONICAL_BOOK` while the device book isn't open, or its first download hasn't come to its end. During a redraw it
   * answers each question once.
   */
  canonicalRead(): CanonicalReader;
  /** Why `canonicalRead` fails; undefined where it doesn't. */
  whyNoFigures(): string | undefined;
  /** What stands in the open book by itself, however much of it has come. */
  bookRecords(): BookRecords;
  /** The book is open. What it has may be half of it. */
  canonicalFiguresReady(): boolean;
  bookExtent(): BookExtent;
  /** What a subtitle with figures ends with while more may be on its way to them. */
  updatingNote(): readonly Phrase[];
  /** An account's balance on the side where it grows, as exact decimal text. */
  acctBalance(code: string, skipOpening?: boolean): string;
}

type BookRecords = Pick<
  CanonicalReader,
  | 'accountPostings'
  | 'goodsReceived'
  | 'journalEntries'
  | 'journalEntry'
  | 'journalEntryIds'
  | 'journalLines'
  | 'tradeOf'
>;

declare module '../context.ts' {
  interface ShellFunctions extends CanonicalReadFunctions {}
}

/** Each of them adds up the whole journal. */
const REMEMBERED = [
  'financialReport',
  'accountBalances',
  'cashFlowSeries',
  'cashFlow',
  'accountLedgerByCode',
  'accountBalanceByCode',
];

/** Nobody writes into it, and a copy of tens of thousands of lines takes longer than to read them. */
const SHARED = 'accountLedgerByCode';

export function installCanonicalRead(shell: Shell): CanonicalReadFunctions {
  const { S } = shell;

  function canonicalRead(): CanonicalReader {
    const reader = bookFigures();
    if (!shell.readCache()) return reader;
    const view: CanonicalReader = Object.create(reader);
    for (const name of REMEMBERED) {
      if (typeof Reflect.get(reader, name) !== 'function') continue;
      Object.defineProperty(view, name, { value: (...question: unknown[]) => answer(reader, name, question) });
    }
    return view;
  }

  function answer(reader: CanonicalReader, name: string, question: unknown[]): unknown {
    const now = openBook();
    if (now !== reader) return ask(canonicalRead(), name, question);
    const cache = shell.readCache();
    if (!cache) return ask(now, name, question);
    if (!cache.reportOwner?.holds()) {
      cache.reportOwner = businessOwner(() => [
        globalThis.__ZarlenCanonicalRead,
        globalThis.__ZARLEN_V6_LOCAL__,
        S.cur,
      ]);
      cache.reports = new Map();
      cache.balances = new Map();
    }
    const key = `${name}|${JSON.stringify(question)}`;
    const answers = cache.reports ?? new Map<string, unknown>();
    if (!answers.has(key)) answers.set(key, ask(now, name, question));
    return name === SHARED ? answers.get(key) : structuredClone(answers.get(key));
  }

  const extent = () => (isOpen() ? bookExtent(globalThis.__ZarlenCanonicalRead) : 'none');

  return {
    canonicalRead,
    whyNoFigures() {
      try {
        canonicalRead();
        return undefined;
      } catch (error) {
        return reasonOf(error);
      }
    },
    bookRecords: openBook,
    canonicalFiguresReady: isOpen,
    bookExtent: extent,
    updatingNote: () => (extent() === 'partial' ? ['·', UPDATING] : []),
    acctBalance: (code, skipOpening) => shell.majorOf(shell.accountNaturalMinor(code, skipOpening)),
  };
}

const isOpen = () => globalThis.__ZarlenCanonicalRead?.available?.() === true;

const ask = (reader: CanonicalReader, name: string, question: unknown[]): unknown =>
  Reflect.apply(Reflect.get(reader, name), reader, question);
