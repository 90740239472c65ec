/*
 * Shows the statement of a customer or supplier from the books on the device, and lets it be
 * printed, saved, shared as a PDF or summed up in a message. Screen, paper and message each go
 * through statementOf, which gives nothing until the party is on the server and the whole book is
 * here. Whoever calls it must handle that case: the page shows a note, and the other ways show a
 * toast. Amounts travel in minor units and are turned into display text at the last step, with the
 * sign read by the side the party is on.
 */
import type { StatementRow } from '../../../../packages/database/reads/ledger.ts';
import { withCode } from '../../../core/fmt.ts';
import { writeRows } from '../../../core/long-list.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, ownText, say } from '../../../core/phrases.ts';
import { write } from '../../../core/write-list.ts';
import {
  closingOf,
  closingSum,
  owedAfter,
  partyStatementContent,
  STATEMENT_WORDS,
  statementFile,
  writtenOffNote,
} from '../../../services/papers/party-statement.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';
import type { DailyParty } from './party-balances.ts';
import { entryLink, noteMarkup } from './party-markup.ts';
import type { PaperWay } from './party-papers.ts';
import { recipientOf } from './reminder-review.ts';

/** Everything that was posted for a customer or supplier, from the books on this device. */
interface PartyStatement extends DailyParty {
  /**
   * Repeated from the party because there the uid may be absent. statementOf fills these in after
   * checking, so code that holds a statement needn't check again.
   */
  readonly uid: string;
  readonly name: string;
  readonly lines: readonly StatementRow[];
}

export interface PartyStatementFunctions {
  /** Prints the statement that is open, or makes a PDF of it. */
  issueStatement(way: PaperWay): Promise<void>;
}

declare module '../context.ts' {
  interface ShellFunctions extends PartyStatementFunctions {}
}

const UNAVAILABLE = 'Statement unavailable until the books on this device are ready';

/** The statement takes the place of the party's page. It is printed, kept as a PDF, or told in a message. */
export function installPartyStatement(shell: Shell): PartyStatementFunctions {
  const { $, S, platform, dailyButton } = shell;

  // Both conditions matter: postings are looked up by the uid the server knows, and an incomplete
  // book would give a closing balance that looks final but leaves postings out.
  const isReady = (open: DailyParty | undefined) => isOnServer(open?.party) && shell.bookExtent() === 'whole';

  // Without an argument it takes the party whose page is open, which is how the paper and the
  // message use it. The lines are read anew on each call, so two calls can differ when a posting
  // arrives in between.
  function statementOf(open = shell.dailyParty()): PartyStatement | undefined {
    const { uid, n: name = '' } = open?.party ?? {};
    if (!open || !uid || !isReady(open)) return undefined;
    return { ...open, uid, name, lines: shell.canonicalRead().partyStatement(uid) };
  }

  const wordsOf = ({ isSupplier }: DailyParty) => STATEMENT_WORDS[isSupplier ? 'supplier' : 'customer'];

  function renderDailyStatement(key: string): void {
    const open = shell.dailyParty(key);
    if (!open) return;
    if (!isOnServer(open.party)) {
      shell.onceSent(open.party, () => renderDailyStatement(key), 'This name isn’t uploaded yet');
      return;
    }
    // While the device still gets its books, the statement says so, and fills as soon as they are whole.
    shell.openPartyView(key, draw);
  }

  // Can run repeatedly on the same host. The frame is built once, recognised by its slot for the
  // rows; later runs fill the slots only, which keeps the buttons and the scrolling region in
  // place.
  function draw(host: HTMLElement, open: DailyParty): void {
    if (!$('[data-statement-rows]', host)) host.innerHTML = frameOf(open);
    const statement = statementOf(open);
    write($('[data-statement-head]', host), headMarkup(open));
    write($('[data-statement-closing]', host), statement ? closingMarkup(statement) : noteMarkup(UNAVAILABLE));
    // Missing books and an empty statement both give no lines here, so the branches below ask for
    // the statement itself first. Otherwise "No postings yet." would be claimed before the books
    // are ready.
    const lines = statement?.lines ?? [];
    const rows = $('[data-statement-rows]', host);
    // The list is empty, so String is there just to fill the place of the row function and is not
    // expected to draw anything.
    if (!statement) writeRows(rows, [], String);
    else if (lines.length > 0) writeRows(rows, lines, (line) => lineMarkup(line, open.isSupplier));
    else writeRows(rows, [''], () => html`<tr><td colspan="5">${inMarkup('No postings yet.')}</td></tr>`);
  }

  // Printing and downloading are left out on a phone; those entries are then false and become
  // empty text when joined. The second value of each paper button is the way that reaches
  // issueStatement.
  function frameOf(open: DailyParty): string {
    const { title, column } = wordsOf(open);
    const buttons = [
      dailyButton('Share PDF', 'statement-paper', 'share'),
      dailyButton('Share', 'share-statement'),
      !platform.phone && dailyButton('Print', 'statement-paper', 'print'),
      !platform.phone && dailyButton('Download PDF', 'statement-paper', 'download'),
      dailyButton('Back to party', 'party', open.key),
    ];
    // With date and reference these make five columns, which the cells of lineMarkup and the
    // colspan of the empty row in draw have to match. The last heading differs between customer
    // and supplier, as its figures do.
    const figures = ['Debit', 'Credit', column].map((name) => html`<th scope="col" class="num">${inMarkup(name)}</th>`);
    return html`<div data-statement-head></div>
      <div data-statement-closing></div>
      <div class="daily-actions" data-statement-ways>${safeHtml(buttons.map((one) => (one ? one.markup : '')).join(''))}</div>
      <div class="card"><div class="scroll" role="region" tabindex="0" aria-label="${say(title)}">
        <table class="table" id="statementTable">
          <thead><tr><th scope="col">${inMarkup('Date')}</th><th scope="col">${inMarkup('Reference')}</th>${safeHtml(figures.join(''))}</tr></thead>
          <tbody data-statement-rows></tbody>
        </table></div></div>
      ${safeHtml(noteMarkup('From the books on this device. Check pending sync before sending.'))}`;
  }

  const headMarkup = (open: DailyParty) =>
    html`<div><h2>${ownText(open.party.n)} · ${inMarkup('Statement')}</h2>
      <p class="daily-note">${inMarkup(wordsOf(open).title)} · ${ownText(S.cur)}</p>
      <p class="daily-note">${ownText(open.party.p ?? '')}</p></div>`;

  function closingMarkup({ isSupplier, lines }: PartyStatement): string {
    // The words depend on the side and on the sum, so they come as a pair with the amount and must
    // be shown together.
    const [words, minor] = closingSum(isSupplier, lines);
    return html`<p><b>${inMarkup(words)}</b>
      <b class="daily-amount" dir="ltr" data-no-i18n>${withCode(S.cur, shell.dailyMinorDisplay(minor))}</b></p>`;
  }

  function lineMarkup(
    { entryId, date, reference, memo, debitMinor, creditMinor, balanceMinor }: StatementRow,
    isSupplier: boolean,
  ) {
    // Debit and credit are shown as posted, while the running balance is first turned to the
    // party's side, so that it fits the heading from frameOf.
    const figures = [debitMinor, creditMinor, owedAfter(isSupplier, balanceMinor)].map(
      (minor) => html`<td class="num" dir="ltr" data-no-i18n>${shell.dailyMinorDisplay(minor)}</td>`,
    );
    // A posting without such a note gets no second line under its reference.
    const note = writtenOffNote(memo);
    const why = safeHtml(note && html`<div class="cell-below">${ownText(note)}</div>`);
    return html`<tr><td>${shell.dailyDate(date)}</td><td>${entryLink(entryId, reference)}${why}</td>${safeHtml(figures.join(''))}</tr>`;
  }

  async function issueStatement(way: PaperWay): Promise<void> {
    const place = $('[data-statement-closing]');
    // Remembers whose statement was open at the press. The content is read later, and by then
    // another page may be open.
    const { uid, isSupplier } = statementOf() ?? {};
    if (!place || !uid) {
      shell.toast(UNAVAILABLE);
      return;
    }
    await shell.issuePartyPaper(place, {
      as: way,
      report: isSupplier ? 'vstmt' : 'cstmt',
      isOnDevice: true,
      // Reads the lines at the moment the paper is made and not at the press, so it carries what
      // the book holds by then.
      async read() {
        const statement = statementOf();
        // Covers two cases at once: the statement is gone, or another party's is open. Either way
        // the paper fails and isn't made out for the wrong name.
        if (statement?.uid !== uid) throw new Error(UNAVAILABLE);
        const { name: party, lines } = statement;
        const content = partyStatementContent(lines, {
          party,
          currency: S.cur,
          date: shell.isoToday(),
          isSupplier: statement.isSupplier,
          amount: shell.majorOf,
        });
        return { content, fileName: statementFile(party, shell.isoToday()) };
      },
      failed: way === 'print' ? 'Print unavailable: {reason}' : 'Statement PDF unavailable: {reason}',
      changed: 'Statement PDF not downloaded: it changed while the PDF was being prepared. Download it again.',
    });
  }

  function shareDailyStatement(): void {
    const statement = statementOf();
    if (!statement) {
      shell.toast(UNAVAILABLE);
      return;
    }
    const { lines, party } = statement;
    const { title } = wordsOf(statement);
    // The date of the last posting, not today. Without postings it is undefined, and the message
    // below is worded without a date.
    const date = lines.at(-1)?.date;
    // The party reads this, so it is said from their side.
    const owed = closingOf(statement.isSupplier, lines);
    // The comparison with zero is made first. For a customer with 500 owed, false meets true and
    // gives "You owe us"; for a supplier with 500 it is true on both sides and gives "We owe you".
    // A negative sum turns each around.
    const balance = statement.isSupplier === owed >= 0 ? 'We owe you' : 'You owe us';
    // The sign is removed since the words before it already tell the direction.
    const amount = `${S.cur} ${documentMoney.amount(shell.majorOf(Math.abs(owed)))}`;
    const values = { business: S.tenant, title: say(title), name: statement.name, balance: say(balance), amount };
    const message = date
      ? say([
          '{business} · {title} for {name}. As of {date}: {balance} {amount}. Request the detailed statement from us.',
          { ...values, date },
        ])
      : say(['{business} · {title} for {name}. {balance} {amount}. Request the detailed statement from us.', values]);
    shell.dailyOpenShareReview(
      'Review statement summary',
      [{ ...recipientOf(party), message }],
      'This is a summary. Use Share PDF for the detailed statement. Edit before sharing.',
    );
  }

  // The table hands over plain text, so the way is merely asserted to be a PaperWay. The values
  // that frameOf puts on its buttons are share, print and download.
  Object.assign(shell.DAILY_ACTIONS_STATE, {
    statement: renderDailyStatement,
    'statement-paper': (way) => issueStatement(way as PaperWay),
    'share-statement': shareDailyStatement,
  } satisfies DailyActions);

  return { issueStatement };
}
