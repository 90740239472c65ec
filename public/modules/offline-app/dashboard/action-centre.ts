/*
 * Draws a page of open decisions in two halves. The device's half is written at once from the
 * shell's counts; the server's half goes through fillFromServer, which is handed a read that
 * gathers five sources and a draw that turns them into rows. Every source is settled by itself, so
 * one that fails doesn't take the others along. Amounts stay the strings the server wrote, and are
 * turned into minor units just to compare them.
 */
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, ownText, type Phrase } from '../../../core/phrases.ts';
import { write } from '../../../core/write-list.ts';
import { fieldsOf, isList } from '../../../services/answers/answer-reading.ts';
import { type DoubleRecording, readDoubleRecordings } from '../../../services/parties/double-recordings.ts';
import { readDueSums } from '../../../services/parties/due-sums.ts';
import { type Settled, settled } from '../../../services/reports/panel-read.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { openingOr } from '../../../shared/device-book.ts';
import { listen } from '../../../shared/events.ts';
import { leads } from '../../../shared/roles.ts';
import type { Uploader } from '../../../shared/uploader.ts';
import type { Shell } from '../context.ts';
import { cardMarkup, noteMarkup, rowActions } from '../daily/party-markup.ts';

/** What somebody has to decide today, each with the way to where it is decided. */
export interface ActionCentreFunctions {
  renderActionCentre(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends ActionCentreFunctions {}
}

/** What is overdue and due today, exact as the server wrote it. */
type Dues = Readonly<Record<'overdue' | 'due_today', string>>;

/**
 * The first three keep their failure, so that a row can say why they are missing. The last two
 * have lost it by the time they get here: a failed read looks like an empty list or 0.
 */
interface Sources {
  readonly customers: Settled<Dues>;
  readonly suppliers: Settled<Dues>;
  /** How many goods are at their reorder level or below. */
  readonly low: Settled<number>;
  readonly doubles: readonly DoubleRecording[];
  /** How many returns and reversals of the staff wait for approval. */
  readonly corrections: number;
}

/** The most doubles that are shown of customers, and of suppliers; who has settled these sees the next ones. */
const MOST_DOUBLES = 5;

/**
 * The source names the field of Sources, and the two bucket names serve both as keys of the titles
 * and as the value of the button. An overdue supplier sum thus gets a button with the action
 * "pay-filter" and the value "overdue".
 */
const SIDES = [
  {
    source: 'customers',
    filter: 'filter',
    button: 'Collect',
    overdue: 'Overdue customers',
    due_today: 'Customer payments due today',
    refused: 'Receivables are not available for your role.',
    failed: 'Receivables unavailable.',
  },
  {
    source: 'suppliers',
    filter: 'pay-filter',
    button: 'Review bills',
    overdue: 'Overdue supplier bills',
    due_today: 'Supplier bills due today',
    refused: 'Payables are not available for your role.',
    failed: 'Payables unavailable.',
  },
] as const;

/** While the books are opening, nothing is counted: a line says that they are. */
const NOTHING_HELD = { blocked: [], unsupported: 0 };

/**
 * Adds a listener to the page besides returning the method, so a second call for the same shell
 * would add a second listener.
 */
export function installActionCentre(shell: Shell): ActionCentreFunctions {
  const { $, S, dailyButton } = shell;

  const rowMarkup = (title: TrustedMarkup, button?: TrustedMarkup, detail?: TrustedMarkup) =>
    html`<div class="daily-row">
      <span class="daily-grow"><b>${title}</b>${safeHtml(detail && html`<small>${detail}</small>`)}</span>
      ${rowActions(button ? [button] : [])}
    </div>`;

  function deviceMarkup(): string {
    const pending = shell.pendingCount();
    const { blocked, unsupported } = shell.awaitsDocuments('actions') ? NOTHING_HELD : shell.syncBuckets();
    // One is a list and the other already a number: 2 blocked entries and 1 unsupported make 3,
    // shown as "3 entries need a look".
    const held = blocked.length + unsupported;
    const rows: string[] = [];
    // A count of 0 adds no row, so a device with nothing open ends with an empty list and the card
    // falls back on its closing sentence.
    const add = (count: number, one: string, many: string, detail: string, button: string) => {
      if (count === 0) return;
      const title = inMarkup([count === 1 ? one : many, { count }]);
      rows.push(rowMarkup(title, dailyButton(button, 'go', 'sync'), inMarkup(detail)));
    };
    add(
      held,
      '{count} entry needs a look',
      '{count} entries need a look',
      'Open sync to inspect the cause before retrying.',
      'Review',
    );
    // An unknown count passes as 0 here and adds nothing; the note below speaks for it.
    add(
      pending ?? 0,
      '{count} entry waits for upload',
      '{count} entries wait for upload',
      'Upload after reconnecting to the right business.',
      'Sync',
    );
    // Unknown isn't zero: this note also keeps the list from being empty, which would read as
    // everything being uploaded.
    if (pending === null) {
      rows.push(noteMarkup(openingOr('It isn’t known what waits for upload. Open Sync & Backup to see why.')));
    }
    return cardMarkup(rows, 'Everything on this device is uploaded.');
  }

  // Asks all five at the same time. Because a failure is caught inside settled, Promise.all still
  // delivers the other answers.
  async function read({ get }: Uploader): Promise<Sources> {
    const dues = (isSupplier: boolean) =>
      settled(async (): Promise<Dues> => {
        const { overdue, due_today } = await readDueSums(get, S.cur, isSupplier);
        // The result is thrown away on purpose: should an amount not be readable, the error
        // belongs to this source here, and doesn't break the drawing in serverRows, which makes
        // the same call.
        for (const { amount } of [overdue, due_today]) shell.dailySortMinor(amount);
        return { overdue: overdue.amount, due_today: due_today.amount };
      });
    const [customers, suppliers, low, doubles, corrections] = await Promise.all([
      dues(false),
      dues(true),
      settled(async () => {
        const items = await get('/reports/lowstock');
        // Without this check an answer of another shape would give an undefined length, and pass
        // for a successful count.
        if (!Array.isArray(items)) throw new Error('Report unavailable');
        return items.length;
      }),
      // Advice: whoever can't have it misses nothing.
      settled(async () => readDoubleRecordings(await get('/reports/ar-ap-families'), S.cur)),
      // For whoever approves.
      settled(async () => leads(shell.dailyRole()) && fieldsOf(await get('/correction-approvals')).items),
    ]);
    // For somebody who doesn't lead, the value is false and no request was made. That, a failed
    // read and an answer without a list all become 0, which draws no row.
    const waiting = corrections.ok && isList(corrections.value) ? corrections.value.length : 0;
    return { customers, suppliers, low, doubles: doubles.ok ? doubles.value : [], corrections: waiting };
  }

  // The bdi element keeps currency and number together in their own direction when the words
  // around them run from right to left.
  const money = (currency: string, amount: string) =>
    safeHtml(html`<bdi class="num" data-no-i18n>${currency} ${documentMoney.amount(amount)}</bdi>`);

  function doubleMarkup({ isSupplier, partyId, partyName, currency, total, operational, formal }: DoubleRecording) {
    // The server's party is looked up among those this device holds, because the button needs the
    // local key. If it isn't found, the row still appears, but without a button.
    const party = shell.dailyParties(isSupplier).find((one) => one.party.uid === partyId);
    const title = html`${inMarkup('Possibly recorded twice')} · ${ownText(partyName)} · ${money(currency, total)}`;
    const day = (date: string) => globalThis.ZarlenI18n?.formatDate(date) ?? date;
    const detail = inMarkup([
      '{number} ({day}) and {other} ({other_day}). If this is one debt, reverse one of them.',
      {
        number: operational.number,
        day: day(operational.date),
        other: formal.number,
        other_day: day(formal.date),
      },
    ]);
    return rowMarkup(safeHtml(title), party && dailyButton('Review', 'party', party.key), detail);
  }

  /** Why a source says nothing. Who may not see it isn't asked to try again. */
  const failureMarkup = ({ isForRole }: { readonly isForRole: boolean }, refused: Phrase, failed: Phrase) =>
    rowMarkup(inMarkup(isForRole ? refused : failed), isForRole ? undefined : dailyButton('Retry', 'go', 'actions'));

  function serverRows({ customers, suppliers, low, doubles, corrections }: Sources): string[] {
    const sources = { customers, suppliers };
    // The limit holds for either side by itself: 8 doubles of customers and 2 of suppliers give 5
    // + 2 = 7 rows.
    const ofSide = (isSupplier: boolean) =>
      doubles.filter((one) => one.isSupplier === isSupplier).slice(0, MOST_DOUBLES);
    const dues = SIDES.flatMap((side) => {
      const source = sources[side.source];
      // One row stands for both buckets of a side that couldn't be read.
      if (!source.ok) return failureMarkup(source, side.refused, side.failed);
      return (['overdue', 'due_today'] as const).flatMap((bucket) => {
        const amount = source.value[bucket];
        // Compared as a bigint, so no rounding decides whether a row appears. Zero and negative
        // sums are left out; the title below shows the server's own string.
        if (shell.dailySortMinor(amount) <= 0n) return [];
        const title = html`${inMarkup(side[bucket])} · ${money(S.cur, amount)}`;
        return rowMarkup(safeHtml(title), dailyButton(side.button, side.filter, bucket));
      });
    });
    const doubled = [...ofSide(false), ...ofSide(true)].map(doubleMarkup);
    return [...correctionRows(corrections), ...doubled, ...dues, ...stockRows(low)];
  }

  /** Corrections that wait for approval stand first: at the counter somebody waits for the money. */
  function correctionRows(count: number): string[] {
    if (count === 0) return [];
    const title = html`${inMarkup('Waiting for approval')} · ${ownText(String(count))}`;
    return [rowMarkup(safeHtml(title), dailyButton('Review', 'go', 'returns'))];
  }

  function stockRows(low: Settled<number>): string[] {
    if (!low.ok) {
      return [failureMarkup(low, 'Stock levels are not available for your role.', 'Low stock unavailable.')];
    }
    const { value: count } = low;
    if (count === 0) return [];
    const title = inMarkup([
      count === 1 ? '{count} item below reorder level' : '{count} items below reorder level',
      { count },
    ]);
    // The page depends on which screens the business has. Where it can't be opened, the count is
    // still shown without the button.
    const page = shell.pageOfLowStock();
    return [rowMarkup(title, shell.findsPage(page) ? dailyButton('Open stock', 'go', page) : undefined)];
  }

  // The event can come while another page is open; then nothing is asked, as the next opening
  // draws everything anew.
  listen(shell.platform.page, 'zarlen:approvals-waiting', () => {
    if (shell.shownPage() === 'actions') shell.renderActionCentre();
  });

  return {
    renderActionCentre() {
      const page = $('#dailyActions');
      if (!page) return;
      // The two hosts are made once and kept. A live region has to be in the document before its
      // text changes for screen readers to announce it, and replacing it at each drawing would
      // lose that.
      if (!$('#dailyServerActions', page)) {
        page.innerHTML = '<div data-device-actions></div><div id="dailyServerActions" aria-live="polite"></div>';
      }
      write($('[data-device-actions]', page), deviceMarkup());
      const offline = 'Connect and sign in to check current due dates and stock levels.';
      // Not awaited: the method returns with the device's half in place, while the server's half
      // follows in its own host.
      void shell.fillFromServer($('#dailyServerActions', page), {
        offline,
        signedOut: offline,
        loading: 'Checking receivables, payables and stock…',
        failed: 'This could not be loaded',
        read,
        draw(sources, host) {
          host.innerHTML = cardMarkup(serverRows(sources), 'Nothing is due today, and nothing runs out.');
        },
      });
    },
  };
}
