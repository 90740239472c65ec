/*
 * Imports the text of a filled template, either into the records of this device or through the
 * server. The text becomes a table, which is checked for size and for being the wrong kind of
 * list, and then its rows are read. After that one branch keeps all rows here, and the other posts
 * them in parts, asks about rows that look like ones already there, and pulls the result back.
 * Both end in the same closing step, which queues and reports. Because the page may change during
 * a wait, the lease is asked again afterwards.
 */
import { type Phrase, say } from '../../core/phrases.ts';
import { confirm } from '../../core/questions.ts';
import type { Platform } from '../../platform/platform.ts';
import { MOST_IMPORTED, type SaysMost } from '../../shared/csv-records.ts';
import { publish } from '../../shared/publish.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';
import { documentLease } from '../document-delivery.ts';
import { type CsvRow, type CsvTable, csvTable } from '../files/shell-csv.ts';
import { fiscalToday } from '../fiscal-date.ts';
import { CANCELLED } from './shell-import/ask.ts';
import { askWhichAreNew } from './shell-import/ask-alike.ts';
import type { ImportFile, ImportGround, ImportKind, ImportRow, Kept, Rename } from './shell-import/kind.ts';
import { importKind, rowsOfKind } from './shell-import/kinds.ts';
import { askAboutOpenings } from './shell-import/opening-day.ts';
import { type ImportOutcome, noteOf, unreached, whyStopped } from './shell-import/outcome.ts';
import type { OtherSides } from './shell-import/owed-question.ts';
import {
  addReply,
  type ImportReply,
  type PostImportBatch,
  postInParts,
  type RefusedRow,
} from './shell-import/parts.ts';
import { readFile } from './shell-import/read-file.ts';
import { importProgress, showFileProblems, showImportRefusals } from './shell-import/refusals.ts';
import { type ImportReview, reviewImport } from './shell-import/review.ts';

/** What the person said about the file in the review. */
export type ImportChoices = Partial<ImportReview>;

/**
 * `otherSides` isn't among the needs because it differs from import to import: it comes with the
 * choices and is added when the file is read.
 */
export interface ImportNeeds extends Omit<ImportGround, 'days' | 'business' | 'otherSides'> {
  readonly root: HTMLElement;
  chartShapedFile(kind: string, table: CsvTable): Phrase | '';
  /** Draws again what shows imported records. */
  importOpeningBalances(text: string, day?: string, otherSides?: OtherSides): Promise<ImportOutcome>;
  parseCSV(text: string): string[][];
  persist(): void;
  partyShapedFile(kind: string, table: CsvTable): Phrase | '';
  readonly postImportBatch: PostImportBatch;
  pullNow(): Promise<number>;
  queue(): void;
  saySaved(phrase: Phrase, ms?: number): Promise<void>;
  toast(phrase: Phrase, ms?: number): void;
}

/**
 * Imports the text of a filled template. A file with a wrong row is refused whole, before anything is written. One that holds
 * figures for the ledger goes to the server; any other is written here and uploaded like every change. What the columns of each
 * list mean stands in `shell-import/`, from `kinds.ts` on.
 */
export type ImportCSV = (kind: string, text: string, choices?: ImportChoices) => Promise<ImportOutcome>;

export interface ImportModule extends ShellFunctionModule<ImportNeeds, ImportCSV> {
  review(kind: string, fileName: string, rows: readonly (readonly string[])[]): Promise<ImportChoices | null>;
}

declare global {
  var DodevaVhellImport: ImportModule | undefined;
}

/** How long an outcome stands: it has to be read. */
const REASON_MS = 8_000;

const OFFLINE_OPENINGS = 'Opening balances need a connection. Connect, then import this sheet.';

const TOO_MANY =
  'This file has {count} rows. Import up to 5,000 rows at a time: split the file and import each part.' satisfies SaysMost;

const USES = {
  D: true,
  S: true,
  acctOf: true,
  chartShapedFile: true,
  editParty: true,
  editRecord: true,
  ensureUid: true,
  importMoneyText: true,
  importOpeningBalances: true,
  isInClosedBooks: true,
  newUid: true,
  nextCode: true,
  normName: true,
  parseCSV: true,
  partyShapedFile: true,
  persist: true,
  postImportBatch: true,
  pullNow: true,
  queue: true,
  root: true,
  saySaved: true,
  toMinor: true,
  toast: true,
} as const;

const importModule = (platform: Platform) =>
  shellFunctionModule(
    USES,
    (needs: ImportNeeds): ImportCSV =>
      async function importCSV(kind, text, { dayOrder, openingDay, otherSides } = {}) {
        const { S, toast } = needs;
        const refuse = (problem: Phrase, more: Partial<ImportOutcome> = {}): ImportOutcome => {
          const error = say(problem);
          toast(error, REASON_MS);
          return { ok: false, error, ...more };
        };
        // Opening balances go their own way before anything is parsed, as the function called here
        // parses the text itself and posts one entry.
        if (kind === 'opening')
          return S.online ? needs.importOpeningBalances(text, openingDay, otherSides) : refuse(OFFLINE_OPENINGS);
        const importer = importKind(kind);
        if (!importer) return refuse('There is no import of this kind');
        const isCurrent = documentLease(platform.page);

        let table: CsvTable;
        try {
          const rows = needs.parseCSV(text);
          const refusal = importer.refusal?.(rows);
          if (refusal) return refuse(refusal);
          table = csvTable(rowsOfKind(kind, rows));
        } catch (error) {
          return refuse(whyStopped(error));
        }
        const count = table.rows.length;
        if (count === 0) return refuse('That file has no rows', { error: 'no rows' });
        if (count > MOST_IMPORTED) return refuse([TOO_MANY, { count }], { error: 'too many rows' });
        // Tested before the rows are read, so that a file chosen with the wrong button gets one
        // piece of advice instead of complaints about its rows.
        const misplaced = misplacedFile(needs, kind, table);
        if (misplaced) return refuse(misplaced.problem, { refused: misplaced.refused });

        const read = await readFile({ ...needs, otherSides }, importer, table, dayOrder);
        if (!isCurrent()) return { ok: false, stale: true };
        if ('problems' in read) {
          showFileProblems(needs.root, read.problems);
          const errors = read.problems.map(({ error }) => error);
          const [first = ''] = errors;
          return refuse(['Import refused: {problem}', { problem: first }], { error: first, errors });
        }
        // `rows` and `typed` run in step: the server's places count from 1 over the requests made
        // of `rows`, and the same place is looked up in `typed` to name the row.
        const { file, rows, typed, renames } = read;
        // One such row sends the whole file to the server; a file is never split between the two
        // ways.
        const needsServer = rows.some((row) => row.needsServer);
        // What waits on this device to be uploaded keeps no day of its own.
        const isOfEarlier = openingDay !== undefined && openingDay !== fiscalToday();
        // The kind's own reason comes first. Without one, an opening day other than today also
        // needs a connection; if neither holds, the rows may still be kept here.
        const whyOnline = importer.offlineOpenings ?? (isOfEarlier && OFFLINE_OPENINGS);
        if (needsServer && !S.online && whyOnline) return refuse(whyOnline);
        // A null list means that the person declined while the file was being matched; an empty
        // one means that there is nothing to confirm.
        if (!renames || (renames.length > 0 && !(await confirmRenames(renames)))) return refuse(CANCELLED);
        if (!isCurrent()) return { ok: false, stale: true };
        // Without a row that needs the server, the file stays here even when online. Offline, a
        // file that would otherwise go to the server is kept here only if each of its rows can be.
        if (!needsServer || (!S.online && rows.every(({ keep }) => keep))) return keepHere(needs, kind, rows, file);
        if (!S.online) return refuse('This list is kept on the server. Go online, then import the file again.');

        const opened = openingDay && { opening_balance_date: openingDay };
        const requests = rows.map((row) => ({ ...row.toRequest(), ...opened }));
        // It may have given ids to records of this device, and they must outlive a lost answer.
        needs.persist();
        const post = (parts: readonly object[], isCheck?: boolean) =>
          postInParts(
            platform,
            {
              isCurrent,
              post: (part, importId) => needs.postImportBatch(importer.path, part, importer.bodyKey, importId, isCheck),
              progress: (total) => importProgress(needs.root, total),
            },
            parts,
          );
        // A list that must come in whole is sent twice: first as a check, where one refused row
        // ends the import, then in earnest.
        if (importer.isWhole) {
          const { refused, stopped } = await post(requests, true);
          if (!isCurrent()) return { ok: false, stale: true };
          // A stop without an error is a cancellation. Nothing is in doubt after a mere check, so
          // a failure isn't called uncertain.
          if (stopped) return refuse(stopped.error ? unreached({ ...stopped, isUncertain: false }) : CANCELLED);
          if (refused.length > 0) {
            const problems = refused.map(inFile(table.head, typed));
            showFileProblems(needs.root, problems);
            const errors = problems.map(({ error }) => error);
            return refuse(['Import refused: {problem}', { problem: errors[0] ?? '' }], { errors });
          }
        }
        const reply = await post(requests);
        const further = isCurrent() ? await furtherRows(importer, reply, table.head, typed) : [];
        // If the reply lists rows 4 and 9 as alike and the person ticks only the second, `further`
        // is [8], and requests[8] goes out once more, now marked as a further one.
        if (further.length > 0 && isCurrent()) {
          const more = await post(further.map((at) => ({ ...requests[at], is_further: true })));
          addReply(reply, more, further);
        }
        const { imported: n, created, updated, skipped, rejected, refused, stopped } = reply;
        const counts = { n, created, updated, skipped, rejected, errors: refused.map(({ error }) => error) };
        // When the stop covers all rows, nothing came in and the import has failed. When it covers
        // fewer, the import still ends as done, with the counts of what did come in.
        if (isCurrent() && stopped?.count === requests.length) return refuse(unreached(stopped));
        // The pull comes before `complete`, which for accounts walks the heads held on this device
        // and can only fill in those already there.
        if (isCurrent()) await needs.pullNow();
        // The server has answered even though the page has moved on, so the outcome is ok; only
        // the steps on this page are left out.
        if (!isCurrent()) return { ok: true, ...counts, stale: true };
        file.complete?.();
        const notes = [noteOf(reply), say(file.remark?.() ?? '')];
        const outcome = finish(needs, kind, counts, notes.filter(Boolean).join('; '));
        showImportRefusals(needs.root, kind, refused.map(inFile(table.head, typed)));
        return outcome;
      },
  );

export const installImport = (platform: Platform) =>
  publish('DodevaVhellImport', {
    ...importModule(platform),
    review: (kind, fileName, rows) =>
      kind === 'opening' ? askAboutOpenings(rows) : reviewImport(platform.page, kind, fileName, rows),
  });

/** A refused row goes back to the person as it was typed, with its place in the file: corrected, it can be imported again. */
const inFile = (head: readonly string[], typed: readonly CsvRow[]) => {
  // These two are left out because the refusal brings a row number and a reason of its own.
  const columns = head.filter((column) => column !== 'row' && column !== 'error');
  return (refused: RefusedRow): RefusedRow => {
    // Places count from 1, so place 3 is typed[2], which then gives its own number in the file.
    // Without a place the index is -1, no row is found and the refusal goes back unchanged.
    const row = typed[(refused.row ?? 0) - 1];
    if (!row) return refused;
    const values = Object.fromEntries(columns.map((column) => [column, row.cell(column)]));
    return { ...refused, row: row.number, name: row.cell('name', 'narration'), values };
  };
};

/** A chart of accounts has names and codes as a list of parties has, and a list of parties has the names of items. */
function misplacedFile({ chartShapedFile, partyShapedFile }: ImportNeeds, kind: string, table: CsvTable) {
  const chart = chartShapedFile(kind, table);
  // The test for parties is made only when the file isn't shaped like a chart, so a file that fits
  // both gets the advice about accounts.
  const reason = chart || partyShapedFile(kind, table);
  if (!reason) return null;
  const advice = chart
    ? 'Not imported as {kind}: {reason}. Choose the file again with the button for accounts.'
    : 'Not imported as {kind}: {reason}. Choose the file again with the button for customers or suppliers.';
  const problem: Phrase = [advice, { kind, reason: say(reason) }];
  return { problem, refused: chart ? ('chart-shaped' as const) : ('party-shaped' as const) };
}

/** The places of the rows that happened once more, by what the person says. */
async function furtherRows(
  { further }: ImportKind,
  { alike, stopped }: ImportReply,
  head: readonly string[],
  typed: readonly CsvRow[],
): Promise<readonly number[]> {
  if (!further || stopped || alike.length === 0) return [];
  const about = (row: CsvRow | undefined) => [head.flatMap((column) => row?.cell(column) || [])];
  const chosen = await askWhichAreNew(
    further,
    alike.map((number) => ({ about: about(typed[number - 1]) })),
  );
  // The ticks are places within `alike`, not in the file, so they are translated back. A cancelled
  // question gives null, and then no row is sent again.
  return alike.flatMap((number, at) => (chosen?.has(at) ? [number - 1] : []));
}

/** A code of somebody else's list may belong to another person here, whose account would then bear the wrong name. */
function confirmRenames(renames: readonly Rename[]): Promise<boolean> {
  const [first] = renames;
  return confirm({
    title: say('This file changes names'),
    message: say([
      renames.length === 1
        ? 'By its code, {count} record of this business gets another name: {from} becomes {to}.'
        : 'By their codes, {count} records of this business get another name. The first: {from} becomes {to}.',
      { count: renames.length, from: first?.from ?? '', to: first?.to ?? '' },
    ]),
    confirmText: say('Change the names'),
  });
}

function keepHere(needs: ImportNeeds, kind: string, rows: readonly ImportRow[], file: ImportFile): ImportOutcome {
  // This call writes the records and gives what became of each. It is made without its row, so a
  // `keep` can't rely on `this`.
  const kept = rows.map(({ keep }) => keep?.());
  const countOf = (what: Kept) => kept.filter((each) => each === what).length;
  const [created, updated, skipped] = [countOf('created'), countOf('updated'), countOf('skipped')];
  // What an earlier import refused is on the screen no longer.
  showImportRefusals(needs.root, kind, []);
  const counts = { n: rows.length, created, updated, skipped, rejected: 0 };
  return finish({ ...needs, toast: needs.saySaved }, kind, counts, say(file.remark?.() ?? ''));
}

/** Ends an import that did something: shows the records, keeps them, sends them soon. */
function finish(
  { queue, toast }: ImportNeeds,
  kind: string,
  counts: Required<Pick<ImportOutcome, 'n' | 'created' | 'updated' | 'skipped' | 'rejected'>> & { errors?: string[] },
  note = '',
): ImportOutcome {
  queue();
  const { created, updated, skipped, rejected } = counts;
  const done = say([
    '{kind}: {created} added, {updated} changed, {skipped} left as they were, {rejected} refused',
    { kind: say(kind), created, updated, skipped, rejected },
  ]);
  toast(note ? `${done} (${note})` : done, REASON_MS);
  // `counts` is spread last, so the refusals of a server import replace the empty list, while rows
  // kept here have none.
  return { ok: true, errors: [], ...counts };
}
