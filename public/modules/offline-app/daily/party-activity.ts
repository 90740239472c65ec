import { keyFigure } from '../../../components/key-figures.ts';
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, ownText, say } from '../../../core/phrases.ts';
import { statementReference } from '../../../services/papers/party-statement.ts';
import type { DueParty } from '../../../services/parties/collection-report.ts';
import { partyContext } from '../../../services/parties/party-context.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { codeOf, reasonOf } from '../../../shared/reason-of.ts';
import type { Uploader } from '../../../shared/uploader.ts';
import type { Shell } from '../context.ts';
import type { DailyParty } from './party-balances.ts';
import { amountMarkup, noteMarkup } from './party-markup.ts';

/** How many of the latest entries are shown. */
const RECENT = 8;

/** The latest entries in the device's book, each with what was owed after it. */
export function recentEntries(shell: Shell, { party, isSupplier }: DailyParty): string[] {
  if (shell.bookExtent() === 'none') return [noteMarkup('Activity unavailable until the book opens.')];
  const lines = isOnServer(party) ? shell.canonicalRead().partyStatement(party.uid) : [];
  if (lines.length === 0) return [noteMarkup('No posted entries for this party yet.')];
  return lines
    .slice(-RECENT)
    .reverse()
    .map(({ reference, date, debitMinor, creditMinor, balanceMinor }) => {
      const balance = shell.dailyMinorDisplay(isSupplier ? -balanceMinor : balanceMinor);
      const [side, minor] =
        creditMinor === 0 ? (['You gave', debitMinor] as const) : (['You got', creditMinor] as const);
      // The amount of the document itself. With the balance alone, people would take that for it.
      const moved = safeHtml(html`${inMarkup(side)} <bdi>${shell.dailyMinorDisplay(minor)}</bdi>`);
      return html`<div class="daily-row">
        <span class="daily-grow"><b>${reference ? ownText(statementReference(reference)) : inMarkup('Journal')}</b><small>${shell.dailyDate(date)} · ${moved}</small></span>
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
  if (!isOnServer(party)) {
    if (dues) dues.innerHTML = noteMarkup('What is due shows once this name is uploaded.');
    if (latest) latest.innerHTML = noteMarkup('Connect and sync to load recent activity');
    return;
  }
  const filled = [
    shell.fillFromServer(dues, {
      offline: 'Connect and sync to load due dates',
      loading: 'Loading from server…',
      failed: 'Due dates unavailable',
      read: (server) => shell.readDues(server, isSupplier),
      draw({ rows }, host) {
        const due = rows.find(({ id }) => id === party.uid);
        const isSettled = !due && shell.dailyBalance(open).state === 'settled';
        host.innerHTML = isSettled ? '' : duesMarkup(shell, due);
      },
    }),
    shell.fillFromServer(latest, {
      offline: 'Connect and sync to load recent activity',
      loading: 'Loading from server…',
      failed: 'Recent activity unavailable',
      read: (server) => readLatest(shell, server, party.uid, isSupplier),
      draw(lines, host) {
        host.innerHTML = lines.join('');
      },
    }),
  ];
  await filled[0];
  if (shell.dailyParty()?.party === party) hasDues();
}

function duesMarkup({ dailyDate }: Shell, due: DueParty | undefined): string {
  if (!due) return noteMarkup('No bill with a date · something else may be owed');
  const earliest = due.oldest_due_date ? dailyDate(due.oldest_due_date) : inMarkup('No dated open document');
  const figures = [
    keyFigure('Overdue', documentMoney.amount(due.overdue)),
    keyFigure('Due today', documentMoney.amount(due.due_today)),
    keyFigure('Earliest due date', earliest),
  ];
  return figures.join('');
}

/** The last document and the last payment. One of them may fail. */
function readLatest({ dailyDate }: Shell, server: Uploader, uid: string, isSupplier: boolean): Promise<string[]> {
  const id = encodeURIComponent(uid);
  const of = `/${isSupplier ? 'suppliers' : 'customers'}/${id}`;
  const trade = isSupplier
    ? ({ purchase: `${of}/purchases?page=1`, bill: `/bills?partyId=${id}` } as const)
    : ({ sale: `${of}/sales?page=1`, invoice: `/invoices?partyId=${id}` } as const);
  const reads = [
    [isSupplier ? 'Last purchase' : 'Last sale', trade],
    ['Last payment', { payment: `${of}/payments` }],
  ] as const;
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
    return found.reduce((last, one) => (last && one && one.date > last.date ? one : (last ?? one)));
  };
  return Promise.all(
    reads.map(async ([title, paths]) => {
      const line = (text: TrustedMarkup | string, end: TrustedMarkup | string = '') =>
        html`<div class="daily-row"><span class="daily-grow"><b>${inMarkup(title)}</b><small>${text}</small></span>${end}</div>`;
      try {
        const last = await lastOf(paths);
        if (!last) return line(inMarkup('No records in the latest activity'));
        const { reference, date, amount, currency, status } = last;
        const what = safeHtml(html`${ownText(reference)} · ${dailyDate(date)} · ${inMarkup(status)}`);
        return line(what, amountMarkup(`${currency} ${documentMoney.amount(amount)}`));
      } catch (error) {
        return line(say(['Unavailable: {reason}', { reason: say(reasonOf(error)) }]));
      }
    }),
  );
}
