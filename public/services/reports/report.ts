import type { StatementRow } from '../../../packages/database/reads/ledger.ts';
import { writeDecimal } from '../../../packages/shared/decimal.ts';
import { fmt } from '../../core/fmt.ts';
import { say } from '../../core/phrases.ts';
import type { CanonicalReader } from '../../local/canonical-reads.ts';
import type { ReportColumn, ReportRow, ShellReport } from '../../shared/drawn-report.ts';
import { groupThousands } from '../../shared/group-thousands.ts';
import { pageMoney } from '../../shared/money.ts';
import type { AccountHead, ShellBook } from '../../shared/shell-records.ts';
import type { StockValuation, ValuationRead } from '../shell-stock.ts';
import type { LowItem } from '../stock/low-stock.ts';

/**
 * The shell's reports are made when somebody opens them, from the device book as it then is. How one is added:
 *
 *  1. Its card: a row in `report-cards.ts`. Who may open it stands under the same key in `DOCUMENT_SOURCES`.
 *  2. Its maker: a function `(needs: ReportNeeds) => ReportContent` in a file here, and its row in `report-makers.ts`.
 *     Screens, files and prints have it from there.
 *  3. Sums come from `needs.read()`, in one question for all accounts or parties; a question that is still missing is added to
 *     `local/canonical-reads.ts`. Nothing is added up from lists that may have thousands of records, and what is written
 *     once for each of them has its cells made when they are looked at (`lateRow`).
 *  4. Its own words go through `say`, amounts through `amountsIn`; names are left as they are.
 *  5. What can't be read fails, with a sentence: the report then says that, and shows no figure. Never put a zero in its place.
 */
export type ReportMaker = (needs: ReportNeeds) => ReportContent;

/** What a report may ask. The shell gives it: `shell.reportNeeds()`. */
export interface ReportNeeds {
  /** Reads figures from the device book. Fails while there is none. */
  read(): CanonicalReader;
  /** The shell's lists, for names, documents and settings. */
  readonly D: ShellBook;
  /** The chart by code, without duplicates. */
  readonly heads: readonly AccountHead[];
  readonly currency: string;
  /** Today for the business, YYYY-MM-DD. */
  readonly day: string;
  /** This month in words: "March 2026". */
  readonly month: string;
  /** The standard rates of sales tax that held in this month, in per cent. */
  readonly taxRates: readonly number[];
  /** What was posted for days whose tax return is filed, and counts in a later one. */
  readonly lateTax?: readonly LateTax[] | undefined;
  /** What the server says of the stock's worth; undefined without a connection. */
  readonly stock?: { readonly valuation?: StockValuation | null; readonly read?: ValuationRead | null } | undefined;
  /** What runs out by the reorder level of each item; undefined until the server has said it. */
  readonly lowStock?: readonly LowItem[] | undefined;
}

/** By the day from which it counts, and by the code of its account: debit less credit in minor units. */
export interface LateTax {
  readonly counts_on: string;
  readonly code: string;
  readonly net_minor: string;
}

export interface ReportContent extends Pick<ShellReport, 'sub' | 'cols' | 'rows'> {
  /** The name of the report, where it isn't that on its card. */
  readonly n?: string;
  readonly d?: string;
}

export const NONE = '—';

/** The scope of what has no period. */
export const allDates = ({ day }: Pick<ReportNeeds, 'day'>): string => say(['All dates · as at {day}', { day }]);

/** The scope of sales by their documents: whoever compares them with the ledger must know what makes the difference. */
export const allSalesDates = (needs: Pick<ReportNeeds, 'D' | 'day'>): string =>
  hasReturns(needs) ? `${allDates(needs)} · ${say('before returns')}` : allDates(needs);

/** Whether something that was sold came back. */
export const hasReturns = ({ D }: { readonly D: Pick<ShellBook, 'returns'> }): boolean =>
  D.returns?.some(({ saleUid, st }) => saleUid && st !== 'void') ?? false;

/** Columns by their headings; those of figures end in an asterisk. */
export const columns = (...headings: readonly string[]): ReportColumn[] =>
  headings.map((heading) => (heading.endsWith('*') ? { h: say(heading.slice(0, -1)), n: 1 } : { h: say(heading) }));

/** A cell as people read it. Reports keep their days as 2026-03-05, which spreadsheets take for dates in every language. */
export const writtenCell = (cell: string | number): string | number =>
  typeof cell === 'string' && /^\d{4}-\d\d-\d\d$/.test(cell) ? fmt.date(cell) : cell;

type Cells = ReportRow['c'];
export const row = (...c: Cells): ReportRow => ({ c });
export const indented = (...c: Cells): ReportRow => ({ c, ind: 1 });
export const heading = (...c: Cells): ReportRow => ({ c, k: 'grp' });
export const total = (...c: Cells): ReportRow => ({ c, k: 'total' });
export const warning = (...c: Cells): ReportRow => ({ c, k: 'warn' });
/** A row of thousands: nobody waits for cells that nobody looks at. */
export const lateRow = (write: () => Cells, led?: string): ReportRow => new LateRow(write, led);

class LateRow implements ReportRow {
  readonly #write: () => Cells;
  #written: Cells | undefined;
  readonly led: string | undefined;

  constructor(write: () => Cells, led?: string) {
    this.#write = write;
    this.led = led;
  }

  get c(): Cells {
    this.#written ??= this.#write();
    return this.#written;
  }

  toJSON(): ReportRow {
    return { c: this.c };
  }
}

/** What posted a line, by its number. What was brought into the book has words for one. */
export const referenceOf = ({ reference, sourceType }: Pick<StatementRow, 'reference' | 'sourceType'>): string =>
  (reference && sourceType === 'opening_balance' ? say(reference) : reference) || NONE;

/** How amounts of minor units are written in a report. */
export function amountsIn(currency: string) {
  // Asked once: a ledger has tens of thousands of amounts.
  const decimals = pageMoney().currencyExponent(currency);
  const plain = (minor: bigint | number) => groupThousands(writeDecimal(BigInt(minor), decimals));
  return {
    plain,
    /** A dash for nothing. */
    orNone: (minor: bigint) => (minor === 0n ? NONE : plain(minor)),
    /** A deduction, with its minus. A cost that has brought something, such as stock found in a count, has none. */
    less: (minor: bigint) => (minor === 0n ? NONE : plain(-minor)),
  };
}
