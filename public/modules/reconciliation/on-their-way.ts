/*
 * Finds out which entries of the books had not reached the bank when the first statement of an
 * account began, and lets the person tick them until the gap is explained. The answer of the
 * server passes through `readOpenAtFirst`, which checks it and turns the gap into a bigint, before
 * `chooseOnTheirWay` builds a form from it. That form works out the open rest from the ticked
 * boxes and posts only their ids. Amounts stay whole minor units throughout, so a rest of zero is
 * exact.
 */
import { sum } from '../../../packages/shared/decimal.ts';
import { isSignedDigits } from '../../../packages/shared/exact-text.ts';
import { minorMoney } from '../../components/operations/amounts.ts';
import type { Place } from '../../components/page.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { sayNote } from '../../core/entry-note.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, say, tell } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fieldsOf, isFilledText, isList, isText, must, recordOf } from '../../services/answers/answer-reading.ts';
import type { BankAccount } from '../../services/bank-account-contract.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';

const LACKING = 'The entries before the first statement are unavailable';
const word = must(isText, LACKING);
const readRow = recordOf(
  {
    entry_id: must(isFilledText, LACKING),
    entry_date: word,
    reference: word,
    memo: word,
    net_minor: must(isSignedDigits, LACKING),
    // Anything but a literal `true` leaves the box unticked; a missing flag does not make the row
    // fail.
    is_on_its_way: (value) => value === true,
  },
  LACKING,
);

/** What the first statement of an account leaves open; nothing where it fits the books. */
export interface OpenAtFirst {
  readonly day: string;
  /**
   * Signed, in minor units. The ticked rows are taken from it, and each may be above or below
   * zero.
   */
  readonly missing: bigint;
  readonly rows: readonly ReturnType<typeof readRow>[];
}

/**
 * The amount and the list are checked even where nothing is open. The day is read only when there
 * are rows, so an answer with an empty list may come without one.
 */
export function readOpenAtFirst(answer: unknown): OpenAtFirst | undefined {
  const { day, missing_minor, rows: listed } = fieldsOf(answer);
  const missing = BigInt(must(isSignedDigits, LACKING)(missing_minor));
  const rows = must(isList, LACKING)(listed).map((row) => readRow(row));
  return rows.length > 0 ? { day: word(day), missing, rows } : undefined;
}

export const readOnTheirWay = async (page: Pick<Place, 'get'>, { id }: BankAccount) =>
  readOpenAtFirst(await page.get(`/bank/on-their-way?bank_account_id=${encodeURIComponent(id)}`));

/** Lets the person tick which cheques and deposits had not reached the bank when its first statement began, however many. */
export function chooseOnTheirWay(page: Place, bank: BankAccount, open: OpenAtFirst, saved: () => unknown): void {
  const money = (minor: bigint) => minorMoney(minor, bank.currency);
  const ticked = (form: HTMLFormElement) =>
    [...form.querySelectorAll<HTMLInputElement>('[name="entry_ids"]:checked')].map(({ value }) => value);
  // With 5000n missing, ticking rows of 7000 and -2000 leaves 5000n - 5000n = 0n.
  const leftOf = (ids: readonly string[]) =>
    open.missing - sum(open.rows.filter((row) => ids.includes(row.entry_id)).map((row) => BigInt(row.net_minor)));
  const boxes = open.rows.map(
    (row) => html`<label class="check">
      <input type="checkbox" name="entry_ids" value="${row.entry_id}" ${safeHtml(row.is_on_its_way ? 'checked' : '')}>
      <span>${dateMarkup(row.entry_date)} · <bdi class="num" data-no-i18n>${money(BigInt(row.net_minor))}</bdi> · ${ownText([row.reference, sayNote(row.memo)].filter(Boolean).join(' · '))}</span></label>`,
  );
  // The record is held under the id of the account, so that a choice for one account is not taken
  // up for another.
  openHeldForm(page.dialog(), heldRecord(`bank-on-their-way:${bank.id}`), {
    title: 'What had not reached the bank yet?',
    terms: html`<p>${inMarkup([ABOUT, { date: fmt.date(open.day), amount: money(open.missing) }])}</p>`,
    fields: html`<fieldset><legend>${inMarkup('Cheques and deposits before that day')}</legend>${safeHtml(boxes.join(''))}</fieldset>
      <p role="status" data-left></p>`,
    texts: {
      send: 'Save',
      retry: 'Retry same choice',
      offline: 'Reconnect before saving to the book.',
      unconfirmed: 'It isn’t known whether this was saved',
    },
    // Returns true at exactly zero and not below it: 5000n missing with 7000 ticked leaves -2000n,
    // which still counts as open.
    preview(form) {
      const left = leftOf(ticked(form));
      tell(
        part(form, '[data-left]'),
        left === 0n ? 'That fits the statement.' : ['Still open: {amount}', { amount: money(left) }],
      );
      return left === 0n;
    },
    // `getAll` yields the ticked boxes alone, as an unticked checkbox is left out of the form
    // data.
    request: (typed) => ({
      path: '/bank/on-their-way',
      body: { bank_account_id: bank.id, entry_ids: typed.getAll('entry_ids').map(String) },
    }),
    accepts: (answer) => isList(fieldsOf(answer).rows),
    saved: () => ({ notice: say('Saved. Bank and books begin alike now.'), after: saved }),
  });
}

/**
 * It may stand below its use, because it is read only when the function runs, after the module has
 * loaded.
 */
const ABOUT =
  'When the first statement began on {date}, your books differed from the bank by {amount}. Tick the cheques that nobody had cashed and the deposits that had not arrived by then.';
