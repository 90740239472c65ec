/*
 * Fills a register with credit notes, a page at a time, and offers what each note's state allows.
 * An answer passes the paginated validator, then `listAmounts`, which refuses the whole page over
 * one bad row, and only then does `readRow` shape the rows for the cards. Using or voiding a note
 * is given the register's own reload, so that the balances are read again after a change.
 */
import { rowAction } from '../../components/actions.ts';
import type { Filters } from '../../components/filters.ts';
import type { Page } from '../../components/page.ts';
import { recordCards } from '../../components/record-cards.ts';
import { type Listed, openRegister, type Register } from '../../components/register.ts';
import { badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { inMarkup } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fieldsOf, isList } from '../../services/answers/answer-reading.ts';
import { renderReportFailure } from '../../services/report-state.ts';
import { validators } from '../../services/response-validators.ts';
import { voidCreditNote } from './corrections.ts';
import { viewCreditNote } from './credit-note-view.ts';
import { listAmounts, PAGE_SIZE } from './list-amounts.ts';
import { spendCreditNote } from './new-credit-note.ts';

type CreditNote = ReturnType<typeof readRow>;

export interface CreditNotesListed extends Listed<CreditNote> {
  /** What is left of the open ones, on all pages. */
  readonly value: string;
}

/**
 * Has a badge for each status that `listAmounts` lets through. A further status has to be added in
 * both places, or its card has no badge to show.
 */
const STATES = { open: badge('Open', 'ok'), redeemed: badge('Redeemed'), void: badge('Voided') };

const cards = recordCards<CreditNote>(({ number, party, date, balance, status }) => ({
  title: number,
  lines: [
    [party, dateMarkup(date)],
    [safeHtml(html`${inMarkup('balance')} <b class="num" data-no-i18n>${fmt.money(balance, undefined, date)}</b>`)],
    [STATES[status]],
  ],
  buttons:
    rowAction('view', 'View credit note') +
    (status === 'open'
      ? rowAction('use', 'Use credit', { posts: '/credit-notes/:id/redeem' }) +
        rowAction('void', 'Void', { posts: '/credit-notes/:id/void' })
      : ''),
}));

/** Credits that customers were given without a return. */
export function creditNoteList(
  page: Page,
  host: HTMLElement,
  { filters, about }: { filters(): Filters; about(list?: CreditNotesListed): void },
): Register {
  // The actions below refer to `credits` itself. That works because they run on a click, after the
  // register has been assigned.
  const credits: Register = openRegister<CreditNotesListed>(page, host, {
    async read(number) {
      const { status = 'open' } = filters();
      // For `all` the spread adds nothing, so page 2 is asked for with `page=2&pageSize=30`.
      // Without a chosen status, open notes are asked for.
      const asked = new URLSearchParams({
        ...(status !== 'all' && { status }),
        page: String(number),
        pageSize: PAGE_SIZE,
      });
      const answer = await page.get(`/credit-notes?${asked}`);
      const { rows, ...list } = validators.paginated(answer, 'GET /credit-notes');
      // Has to come before `readRow`, which converts and casts without checking. The sum covers
      // this page's open notes only, so it merely stands in where the server sends no
      // `open_value`.
      const value = listAmounts(rows, 'balance');
      return { ...list, value: String(fieldsOf(answer).open_value ?? value), rows: rows.map(readRow) };
    },
    draw: cards.draw,
    empty: () => ({
      icon: 'file',
      title: filters().status === 'open' ? 'No open credit' : 'No credit notes in this view',
      hint: 'Change the credit status to review other issued notes',
    }),
    failure: renderReportFailure,
    about,
    actions: {
      view: (note) => viewCreditNote(page, note),
      use: (note) => spendCreditNote(page, note, credits.reload),
      void: (note) => voidCreditNote(page, note, credits.reload),
    },
  });
  return credits;
}

/** `listAmounts` has found the row whole. */
function readRow(row: unknown) {
  const { id, credit_no, status, party_id, party_name, issued_at, balance, redemptions } = fieldsOf(row);
  // Takes the last use in the order the server lists them. A note issued on 1 March with uses
  // listed for 5 and 9 March is open since 9 March; without uses, `openSince` falls back to the
  // day of issue.
  const [lastUse] = isList(redemptions) ? redemptions.map(fieldsOf).slice(-1) : [];
  return {
    id: String(id),
    number: String(credit_no),
    status: status as keyof typeof STATES,
    party: party_name ? String(party_name) : inMarkup(party_id ? 'Party name unavailable' : 'Walk-in customer'),
    partyId: String(party_id ?? ''),
    date: String(issued_at),
    /** Since then it has been worth what it is. */
    openSince: String(lastUse?.redeemed_at ?? issued_at),
    balance: String(balance),
  };
}
