/*
 * Draws the activity part of a party's page from two sources: the device's own book for the recent
 * entries, the server for due dates and the last document and payment. `recentEntries` makes no
 * request and returns its rows at once, while `fillPartyFromServer` fills two places already on
 * the page and reports back after the dues. In the second place, the sale or purchase row weighs
 * two lists against each other, and each row fails by itself. Waiting and finished states share
 * the same markup helpers, so a place keeps its shape while its content changes.
 */
import { keyFigure } from '../../../components/key-figures.ts';
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, ownText, say } from '../../../core/phrases.ts';
import type { DueParty } from '../../../services/parties/collection-report.ts';
import { partyContext } from '../../../services/parties/party-context.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { codeOf, reasonOf } from '../../../shared/reason-of.ts';
import type { Uploader } from '../../../shared/uploader.ts';
import type { Shell } from '../context.ts';
import type { DailyParty } from './party-balances.ts';
import { amountMarkup, entryLink, noteMarkup } from './party-markup.ts';

/** How many of the latest entries are shown. */
const RECENT = 8;

/** The latest entries in the device's book, each with what was owed after it. */
export function recentEntries(shell: Shell, { party, isSupplier }: DailyParty): string[] {
  if (shell.bookExtent() === 'none') return [noteMarkup('Activity unavailable until the book opens.')];
  // The book is asked by `uid` only for a party the server has; for any other the empty list leads
  // to the note below.
  const lines = isOnServer(party) ? shell.canonicalRead().partyStatement(party.uid) : [];
  if (lines.length === 0) return [noteMarkup('No posted entries for this party yet.')];
  // The end of the statement is taken and turned round, so of 11 lines the last 8 are shown,
  // beginning with the eleventh. `slice` makes a copy, so `reverse` leaves the statement's own
  // array as it was.
  return lines
    .slice(-RECENT)
    .reverse()
    .map(({ entryId, reference, date, debitMinor, creditMinor, balanceMinor }) => {
      // The book counts a debt to a supplier as negative. Turned round, -5000 shows as 5000 owed,
      // the same sign rule as in `owedInBook`.
      const balance = shell.dailyMinorDisplay(isSupplier ? -balanceMinor : balanceMinor);
      // The side without an amount decides: debit 1200 with credit 0 reads "You gave" 1200, debit
      // 0 with credit 700 reads "You got" 700.
      const [side, minor] =
        creditMinor === 0 ? (['You gave', debitMinor] as const) : (['You got', creditMinor] as const);
      // The amount of the document itself. With the balance alone, people would take that for it.
      const moved = safeHtml(html`${inMarkup(side)} <bdi>${shell.dailyMinorDisplay(minor)}</bdi>`);
      return html`<div class="daily-row">
        <span class="daily-grow">${entryLink(entryId, reference)}<small>${shell.dailyDate(date)} · ${moved}</small></span>
        <span><small>${inMarkup('Balance')}</small> ${amountMarkup(balance)}</span>
      </div>`;
    });
}

/**
 * Fills what only the server knows on the page of a party: what is due when, and the last document and payment. `hasDues` runs once
 * the dues are there, while the same party is on the page: they say what is owed, too.
 */
export async function fillPartyFromServer(shell: Shell, open: DailyParty, hasDues: () => void): Promise<void> {
  const { $ } = shell;
  const { party, isSupplier } = open;
  const [dues, latest] = [$('#dailyPartyDues'), $('#dailyPartyLatest')];
  // Both rows stand there from the start, but the note appears only in the first; the second gets
  // a dash so that the message isn't said twice.
  const latestToCome = (note: TrustedMarkup) =>
    latestTitles(isSupplier)
      .map((title, at) => latestLine(title, at === 0 ? note : '—'))
      .join('');
  // Without the server's record there is nothing to request, so both places get their final note
  // here and `hasDues` is never called.
  if (!isOnServer(party)) {
    if (dues) dues.innerHTML = duesMarkup(shell, undefined, inMarkup('What is due shows once this name is uploaded.'));
    if (latest) latest.innerHTML = latestToCome(inMarkup('Connect and sync to load recent activity'));
    return;
  }
  // Both fills start before either is waited for, so a slow answer for one doesn't delay the
  // other.
  const filled = [
    shell.fillFromServer(dues, {
      offline: 'Connect and sync to load due dates',
      loading: 'Loading from server…',
      failed: 'Due dates unavailable',
      shape: (note) => duesMarkup(shell, undefined, note),
      read: (server) => shell.readDues(server, isSupplier),
      draw({ rows }, host) {
        // A party missing from the report leaves `due` undefined; `duesMarkup` then puts the note
        // where the earliest date would be.
        const due = rows.find(({ id }) => id === party.uid);
        // Who has paid ahead owes nothing, either.
        const owesNothing = ['settled', 'ahead'].includes(shell.dailyBalance(open).state);
        const other = owesNothing ? 'No dated open document' : 'No bill with a date · something else may be owed';
        host.innerHTML = duesMarkup(shell, due, inMarkup(other));
      },
    }),
    shell.fillFromServer(latest, {
      offline: 'Connect and sync to load recent activity',
      loading: 'Loading from server…',
      failed: 'Recent activity unavailable',
      shape: latestToCome,
      read: (server) => readLatest(shell, server, party.uid, isSupplier),
      draw(lines, host) {
        host.innerHTML = lines.join('');
      },
    }),
  ];
  // Only the dues are waited for. The last document and payment arrive in their own time and don't
  // hold up `hasDues`.
  await filled[0];
  // Another party may have been opened during the wait. Records are compared by identity, so
  // `hasDues` is also skipped when the same party has a new record object by now.
  if (shell.dailyParty()?.party === party) hasDues();
}

/** Its figures have their place from the start. Where there are none, a note stands in it. */
function duesMarkup({ dailyDate }: Shell, due: DueParty | undefined, note: TrustedMarkup): string {
  // A row can exist without an oldest date; then the words take the date's place while the overdue
  // and due-today amounts are still shown.
  const earliest = due?.oldest_due_date ? dailyDate(due.oldest_due_date) : inMarkup('No dated open document');
  const figures = [
    keyFigure('Overdue', due && documentMoney.amount(due.overdue)),
    keyFigure('Due today', due && documentMoney.amount(due.due_today)),
    due
      ? keyFigure('Earliest due date', earliest)
      : html`<div class="kpi"><div class="kpi-l">${inMarkup('Earliest due date')}</div><div class="kpi-d">${note}</div></div>`,
  ];
  return figures.join('');
}

/**
 * The order counts: the trade title comes first and the payment title second, both in the waiting
 * rows and where `readLatest` takes the pair apart.
 */
const latestTitles = (isSupplier: boolean) => [isSupplier ? 'Last purchase' : 'Last sale', 'Last payment'] as const;

const latestLine = (title: string, text: TrustedMarkup | string, end: TrustedMarkup | string = ''): string =>
  html`<div class="daily-row"><span class="daily-grow"><b>${inMarkup(title)}</b><small>${text}</small></span>${end}</div>`;

/** The last document and the last payment. One of them may fail. */
function readLatest({ dailyDate }: Shell, server: Uploader, uid: string, isSupplier: boolean): Promise<string[]> {
  const id = encodeURIComponent(uid);
  const of = `/${isSupplier ? 'suppliers' : 'customers'}/${id}`;
  // The keys are more than labels: `lastOf` hands each one to `partyContext.latest` as the kind of
  // record to read from that path's answer.
  const trade = isSupplier
    ? ({ purchase: `${of}/purchases?page=1`, bill: `/bills?partyId=${id}` } as const)
    : ({ sale: `${of}/sales?page=1`, invoice: `/invoices?partyId=${id}` } as const);
  const [ofTrade, ofMoney] = latestTitles(isSupplier);
  const reads = [
    [ofTrade, trade],
    [ofMoney, { payment: `${of}/payments` }],
  ] as const;
  // Asks all paths of one row together and keeps the record with the latest date. An error other
  // than the one caught below fails the whole row, so an older record from the other path can't
  // pass for the last one.
  const lastOf = async (paths: object) => {
    const found = await Promise.all(
      Object.entries(paths).map(async ([kind, path]) => {
        try {
          return partyContext.latest(await server.get(path), uid, kind as Parameters<typeof partyContext.latest>[2]);
        } catch (error) {
          // A business without purchasing has no bills.
          if (codeOf(error) === 'MODULE_NOT_ENABLED') return null;
          throw error;
        }
      }),
    );
    // A null gives way to whatever the other path found: null and a purchase give the purchase,
    // two nulls give null. On equal dates the earlier path wins. There is no start value, which
    // works because every `paths` object has at least one entry.
    return found.reduce((last, one) => (last && one && one.date > last.date ? one : (last ?? one)));
  };
  return Promise.all(
    reads.map(async ([title, paths]) => {
      // Caught for each row, so a failed payment request still leaves the last sale readable, and
      // the outer promise doesn't reject because of one request.
      try {
        const last = await lastOf(paths);
        if (!last) return latestLine(title, inMarkup('No records in the latest activity'));
        const { reference, date, amount, currency, status } = last;
        const what = safeHtml(html`${ownText(reference)} · ${dailyDate(date)} · ${inMarkup(status)}`);
        return latestLine(title, what, amountMarkup(`${currency} ${documentMoney.amount(amount)}`));
      } catch (error) {
        return latestLine(title, say(['Unavailable: {reason}', { reason: say(reasonOf(error)) }]));
      }
    }),
  );
}
