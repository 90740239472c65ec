/*
 * Turns the text of a sheet of opening balances into one entry and posts it under an id made from
 * its content. The rows are read first, and those that can't be read are set aside in a list of
 * refusals that the later steps share. A loop then builds the lines and posts them, and comes
 * round again with a new id or with fewer rows when the server's answer calls for it. The lease
 * taken before the first wait tells afterwards whether messages and refused rows may still be
 * shown on the page.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { type Phrase, say } from '../../core/phrases.ts';
import type { Platform } from '../../platform/platform.ts';
import { ApiError, definiteRefusal } from '../../shared/api-error.ts';
import { publish } from '../../shared/publish.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import type { FiscalPeriod } from '../../shared/shell-records.ts';
import { documentLease } from '../document-delivery.ts';
import { type CsvRow, csvTable } from '../files/shell-csv.ts';
import { rowsOfKind } from './shell-import/kinds.ts';
import { type ImportOutcome, unreached, whyStopped } from './shell-import/outcome.ts';
import type { OtherSides } from './shell-import/owed-question.ts';
import { askUntilAnswered, type RefusedRow } from './shell-import/parts.ts';
import { problemOf } from './shell-import/read-file.ts';
import { showImportRefusals } from './shell-import/refusals.ts';
import { stableId } from './shell-import/stable-id.ts';
import type { OpeningLine, ReadOpeningLine } from './shell-opening-balance-line.ts';

interface OpeningNeeds {
  readonly root: HTMLElement;
  closedPeriodFor(day: string): FiscalPeriod | null;
  importMoneyText(minor: bigint | number): string;
  isoToday(): string;
  openingBalanceLine(otherSides?: OtherSides): ReadOpeningLine;
  parseCSV(text: string): string[][];
  persist(): void;
  postCanonical(path: string, body: object): Promise<object>;
  toast(phrase: Phrase, ms?: number): void;
}

type ImportOpeningBalances = (text: string, day?: string, otherSides?: OtherSides) => Promise<ImportOutcome>;

declare global {
  /**
   * Posts the opening balances of a file as one entry. What its own lines don't balance to stands against opening equity. Rows
   * that can't be posted are left out, and named.
   */
  var DodevaVhellImportOpeningBalances: ShellFunctionModule<OpeningNeeds, ImportOpeningBalances> | undefined;
}

const REASON_MS = 8_000;
const CLOSED = '{period} is closed. Choose a later day for the opening balances, or reopen that period.';
/** How many reasons fit into one message. */
const SHOWN = 3;

/**
 * The row stays beside its line because the server names a refused line only by its place, while
 * the message needs the row's number and name.
 */
interface ReadRow {
  readonly row: CsvRow;
  readonly line: OpeningLine;
}

const openingModule = (platform: Platform) =>
  shellFunctionModule(
    {
      closedPeriodFor: true,
      importMoneyText: true,
      isoToday: true,
      openingBalanceLine: true,
      parseCSV: true,
      persist: true,
      postCanonical: true,
      root: true,
      toast: true,
    },
    (needs: OpeningNeeds): ImportOpeningBalances =>
      async function importOpeningBalances(text, entry_date = needs.isoToday(), otherSides = []) {
        const { toast } = needs;
        const refusals: { row: CsvRow; error: string }[] = [];
        // `more` is spread last, so a caller can replace the spoken sentence in the outcome: an
        // empty file toasts 'That file has no rows' but returns the error 'no rows'.
        const refuse = (problem: Phrase, more: Partial<ImportOutcome> = {}): ImportOutcome => {
          const error = say(problem);
          toast(error, REASON_MS);
          return { ok: false, error, errors: refusals.map((each) => each.error), ...more };
        };
        let file: readonly CsvRow[];
        try {
          file = csvTable(rowsOfKind('opening', needs.parseCSV(text))).rows;
        } catch (error) {
          return refuse(whyStopped(error));
        }
        if (file.length === 0) return refuse('That file has no rows', { error: 'no rows' });

        const period = needs.closedPeriodFor(entry_date);
        if (period) return refuse([CLOSED, { period: period.n }]);

        const isCurrent = documentLease(platform.page);
        const readLine = needs.openingBalanceLine(otherSides);
        let rows = file.flatMap((row): ReadRow[] => {
          try {
            const line = readLine(row);
            // A row that gives no line is passed over without a refusal, so it counts neither as
            // posted nor as skipped.
            return line ? [{ row, line }] : [];
          } catch (error) {
            refusals.push({ row, error: problemOf(error) });
            return [];
          }
        });

        /** The entry that took back an earlier import of the same lines. */
        let takenBackBy: unknown;
        // Two answers lead round again: the entry was taken back, which calls for another id, or
        // some lines are posted already, which calls for an entry without them. The other outcomes
        // return.
        for (;;) {
          if (rows.length === 0) {
            showRefusals(needs.root, refusals);
            if (refusals.length === 0) return refuse('That file has no opening balances to post');
            return refuse(['Nothing imported: {problems}', { problems: shortList(refusals) }]);
          }
          // Built anew in each pass, as the balancing line depends on the rows that are left. That
          // line comes last, so the places of the others match those in `rows`.
          const lines = entryLines(
            needs,
            rows.map(({ line }) => line),
          );
          const business = globalThis.ZarlenTenantSession?.context()?.tenantId;
          // The very same lines are the very same entry, whenever they come again, until it is taken back.
          const terms = [business, 'opening', entry_date, lines];
          // On the first pass the id rests on the terms alone. If the answer names the entry T
          // that took it back, the next pass adds T, which gives a new id that is again the same
          // on a later try.
          const id = await stableId(...terms, ...(takenBackBy ? [takenBackBy] : []));
          // Read before the request, since the connection may drop while it is under way.
          const wasOnline = platform.network.online();
          try {
            const body = { id, entry_date, memo: 'Opening balances import', lines };
            const answer = await askUntilAnswered(
              platform,
              () => needs.postCanonical('/opening-balances', body),
              isCurrent,
            );
            takenBackBy = isRecord(answer) && answer.taken_back_by;
            if (takenBackBy && isCurrent()) continue;
            return posted(answer, rows.length);
          } catch (error) {
            const there = postedBefore(error);
            if (!isCurrent()) return { ok: false, stale: true };
            if (there.size === 0) {
              // Having started online and failed without a clear refusal, the request may still
              // have reached the server, so the message must not claim that nothing was posted.
              const isUncertain = wasOnline && !definiteRefusal(error);
              if (isUncertain) return refuse(unreached({ error, isUncertain }));
              return refuse(['Opening balances not posted: {reason}', { reason: whyStopped(error) }]);
            }
            // `there` holds places in the rows of this pass, so the refusals have to be made
            // before `rows` is cut down below.
            for (const { row } of rows.filter((_, at) => there.has(at))) {
              const problem = 'row {number}: the opening balance of "{name}" is already posted';
              refusals.push({ row, error: say([problem, { number: row.number, name: row.cell('name', 'code') }]) });
            }
            // Rows refused by the server were added behind those that couldn't be read; sorting
            // puts the list back in file order.
            refusals.sort((one, other) => one.row.number - other.row.number);
            rows = rows.filter((_, at) => !there.has(at));
          }
        }

        function posted(answer: object, count: number): ImportOutcome {
          const { id, replayed } = answer as { id?: string; replayed?: boolean };
          const errors = refusals.map(({ error }) => error);
          const outcome = { ok: true, n: count, errors, ...(id && { entryId: id }) };
          // The entry is posted even if the page has moved on, so the outcome stays ok and only
          // saving and showing are left out.
          if (!isCurrent()) return { ...outcome, stale: true };
          needs.persist();
          const done = say([
            count === 1 ? 'Opening balances posted: {count} line' : 'Opening balances posted: {count} lines',
            { count },
          ]);
          const skipped = refusals.length > 0 ? say([', {count} skipped', { count: refusals.length }]) : '';
          toast(done + skipped + (replayed ? ` ${say('(already posted)')}` : ''), REASON_MS);
          showRefusals(needs.root, refusals);
          return outcome;
        }
      },
  );

export const installImportOpeningBalances = (platform: Platform) =>
  publish('DodevaVhellImportOpeningBalances', openingModule(platform));

/** The lines as they are posted, with the one that balances them. */
function entryLines({ importMoneyText }: OpeningNeeds, lines: readonly OpeningLine[]): object[] {
  // Debits are positive and credits negative; summing as BigInt keeps the total exact however
  // large it grows.
  const net = lines.reduce((sum, { debitMinor }) => sum + BigInt(debitMinor), 0n);
  const side = (debit: bigint) =>
    debit > 0n ? { debit: importMoneyText(debit) } : { credit: importMoneyText(-debit) };
  const own = lines.map(({ debitMinor, ...line }) => ({ ...line, ...side(BigInt(debitMinor)) }));
  if (net === 0n) return own;
  // Lines of 1000 and -300 have a net of 700, so a credit of 700 goes to opening equity: debits of
  // 1000 then equal credits of 300 and 700.
  return [...own, { account_code: AccountCode.OpeningBalanceEquity, memo: 'Opening balance import', ...side(-net) }];
}

/** The places of the lines whose account or party has its opening balance already. */
function postedBefore(error: unknown): ReadonlySet<number> {
  // Another kind of error gives an empty set, by which the caller knows that no row is to be taken
  // out. Places [0, 2] mean the first and third row.
  const { code, lines } = error instanceof ApiError && isRecord(error.body) ? error.body : {};
  return new Set(code === 'OPENING_POSTED' && Array.isArray(lines) ? lines.filter(Number.isInteger) : []);
}

function shortList(refusals: readonly { error: string }[]): string {
  const shown = refusals
    .slice(0, SHOWN)
    .map(({ error }) => error)
    .join('; ');
  const more = refusals.length - SHOWN;
  return more > 0 ? `${shown} ${say(['(+{count} more)', { count: more }])}` : shown;
}

const COLUMNS = ['type', 'code', 'name', 'opening_balance'];

/** Names the rows that were left out. They can be imported again as a file of their own. */
function showRefusals(root: HTMLElement, refusals: readonly { row: CsvRow; error: string }[]): void {
  const refused = refusals.map(({ row, error }): RefusedRow => {
    const values = Object.fromEntries(COLUMNS.map((column) => [column, row.cell(column)]));
    return { row: null, error, values };
  });
  showImportRefusals(root, 'opening', refused);
}
