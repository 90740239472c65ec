import { CodedError } from '../../../../packages/shared/coded-error.ts';
import type { CanonicalReader } from '../../../local/canonical-reads.ts';
import { type BookExtent, bookExtent } from '../../../services/book/whole-book.ts';
import { openingOr } from '../../../shared/device-book.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import type { Shell } from '../context.ts';

/** The one way to figures: the postings of the device book. Where there is no book there are no figures, never zeros. */
export interface CanonicalReadFunctions {
  /** Fails with `NO_CANONICAL_BOOK` while the device book isn't open. During a redraw it answers each question once. */
  canonicalRead(): CanonicalReader;
  /** The book is open. What it has may be half of it: whoever shows a figure asks `bookExtent`. */
  canonicalFiguresReady(): boolean;
  bookExtent(): BookExtent;
  /** An account's balance on the side where it grows, as exact decimal text. */
  acctBalance(code: string, skipOpening?: boolean): string;
}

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
    const reader = openReader();
    if (!shell.readCache()) return reader;
    const view: CanonicalReader = Object.create(reader);
    for (const name of REMEMBERED) {
      if (typeof Reflect.get(reader, name) !== 'function') continue;
      Object.defineProperty(view, name, { value: (...question: unknown[]) => answer(reader, name, question) });
    }
    return view;
  }

  function answer(reader: CanonicalReader, name: string, question: unknown[]): unknown {
    const now = openReader();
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

  return {
    canonicalRead,
    canonicalFiguresReady: isOpen,
    bookExtent: () => (isOpen() ? bookExtent(globalThis.__ZarlenCanonicalRead) : 'none'),
    acctBalance: (code, skipOpening) => shell.majorOf(shell.accountNaturalMinor(code, skipOpening)),
  };
}

const isOpen = () => globalThis.__ZarlenCanonicalRead?.available?.() === true;

function openReader(): CanonicalReader {
  const reader = globalThis.__ZarlenCanonicalRead;
  if (reader?.available?.()) return reader;
  throw new CodedError(
    'NO_CANONICAL_BOOK',
    openingOr('Your books aren’t on this device yet, so no figures are shown.'),
  );
}

const ask = (reader: CanonicalReader, name: string, question: unknown[]): unknown =>
  Reflect.apply(Reflect.get(reader, name), reader, question);
