import { actionButton } from '../../components/actions.ts';
import { type Choice, recordChoice } from '../../components/choices.ts';
import { minorMoney } from '../../components/operations/amounts.ts';
import type { Place } from '../../components/page.ts';
import { keepingFocus } from '../../core/keep-focus.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import type { BankAccount } from '../../services/bank-account-contract.ts';
import { decimalString } from '../../services/exact-input.ts';
import { newRequestId } from '../../services/reviews/held-form.ts';
import { pageMoney } from '../../shared/money.ts';
import { type SaysExplanation, SHORTEST_EXPLANATION } from '../../shared/written-reasons.ts';
import type { Posting, StatementLine, Suggestion } from './statement-rows.ts';

const WRONG_REASON = 'Enter a reason of 10 to 500 characters' satisfies SaysExplanation;

/** What can be matched: the lines of the chosen statement, and the entries of the books. */
export interface Matchable {
  lines: readonly StatementLine[];
  postings: readonly Posting[];
}

/** Links a line of a statement with an entry of the books, or takes its links away again. */
export interface MatchForm {
  /** Offers the lines, once they have changed. */
  drawLines(): void;
  /** Offers the entries, once they have changed. `none` stands there until one is chosen. */
  drawPostings(none?: string): void;
  /** Fills in a suggested match; the person adds the reason. */
  fill(suggestion: Suggestion): void;
  match(): Promise<void>;
  unmatch(): Promise<void>;
}

/** A match as it is sent, under an id that it keeps until it is saved or something of it changes. */
interface PendingMatch {
  readonly terms: string;
  readonly body: object;
}

export function matchForm(page: Place, form: HTMLElement, bank: BankAccount, matchable: Matchable): MatchForm {
  let pending: PendingMatch | undefined;
  let filled = '';
  const field = <Control extends HTMLElement = HTMLSelectElement>(name: string) =>
    part<Control>(form, `[name="${name}"]`);
  const amountField = () => field<HTMLInputElement>('amount');
  const chosenLine = () => matchable.lines.find(({ id }) => id === field('line').value);
  const chosenPosting = () => matchable.postings.find(({ id }) => id === field('entry').value);

  /** What is left of the line, or of the entry where that is less: a line may stand for the card payments of a day. */
  function fillAmount(): void {
    const { remaining } = chosenLine() ?? {};
    if (remaining === undefined) return;
    const line = sizeOf(remaining);
    const entry = sizeOf(chosenPosting()?.remaining ?? remaining);
    const isPart = entry < line;
    filled = pageMoney().format(isPart ? entry : line, bank.currency);
    amountField().value = filled;
  }

  /** What somebody has typed stays when they choose the entry after it, or the lists come anew. */
  function fillUntyped(): void {
    if (['', filled].includes(amountField().value)) fillAmount();
  }

  function readReason(): string {
    const reason = field<HTMLTextAreaElement>('reason').value.trim();
    if (reason.length < SHORTEST_EXPLANATION || reason.length > 500) throw new Error(WRONG_REASON);
    return reason;
  }

  /** What is chosen stays, as long as it is there. */
  function offer(name: 'line' | 'entry', label: string, choices: readonly Choice[], none: string): void {
    const chosen = form.querySelector<HTMLSelectElement>(`[name="${name}"]`)?.value;
    const place = part(form, `[data-${name}]`);
    keepingFocus(place, () => {
      place.innerHTML = recordChoice(name, label, choices, { none, isRequired: true });
      if (choices.some(({ id }) => id === chosen)) field(name).value = chosen ?? '';
    });
    // Somebody else may have matched a part of it meanwhile.
    fillUntyped();
  }

  function beginNext(): void {
    pending = undefined;
    for (const name of ['line', 'entry', 'amount']) field(name).value = '';
  }

  form.addEventListener('change', ({ target }) => {
    if (target === field('line')) fillAmount();
    if (target === field('entry')) fillUntyped();
  });

  return {
    drawLines() {
      const choices = matchable.lines.map(({ id, line_date, text, remaining, status }) => ({
        id,
        name: [fmt.date(line_date), text, minorMoney(remaining, bank.currency), say(status)]
          .filter(Boolean)
          .join(' · '),
      }));
      offer('line', 'Statement line', choices, 'Select a statement line');
    },
    drawPostings(none = 'Choose an entry of your books') {
      const choices = matchable.postings.map(({ id, entry_date, text, remaining }) => ({
        id,
        name: [fmt.date(entry_date), text || say('JE Entry'), minorMoney(remaining, bank.currency)].join(' · '),
      }));
      offer('entry', 'Entry of your books', choices, none);
    },
    fill({ lineId, journalId }) {
      field('line').value = lineId;
      field('entry').value = journalId;
      fillAmount();
      field('reason').focus();
    },
    async match() {
      const line = chosenLine();
      const posting = chosenPosting();
      if (!line || !posting) throw new Error('Choose a line of the statement and an entry of your books');
      const size = typedMinor(amountField().value, bank.currency);
      const allocation = {
        bank_account_id: bank.id,
        statement_line_id: line.id,
        journal_entry_id: posting.id,
        amount_minor: String(line.amount < 0n ? -size : size),
      };
      const reason = readReason();
      const terms = JSON.stringify([allocation, reason]);
      if (pending?.terms !== terms) {
        pending = { terms, body: { reason, allocations: [{ id: newRequestId(), ...allocation }] } };
      }
      await page.post('/bank/match-allocations', pending.body);
      beginNext();
    },
    async unmatch() {
      const { value: id } = field('line');
      if (!id) throw new Error('Select a statement line');
      await page.post(`/bank/statement-lines/${encodeURIComponent(id)}/unmatch`, { reason: readReason() });
      beginNext();
    },
  };
}

const sizeOf = (minor: bigint) => (minor < 0n ? -minor : minor);

function typedMinor(typed: string, currency: string): bigint {
  const amount = decimalString(typed);
  const money = pageMoney();
  const decimals = amount.split('.')[1]?.length ?? 0;
  if (decimals > money.currencyExponent(currency)) throw new Error('Amount has more decimals than the bank currency');
  const minor = money.toMinorExact(amount, currency);
  if (minor <= 0n) throw new Error('Enter a positive amount');
  return minor;
}

/** The form of a `matchForm`. What becomes of a match is said in its `[data-status]`. */
export const matchFormMarkup = () => html`<form class="bank-stack" data-match novalidate>
    <div class="grid2">
      <div data-line></div>
      <div data-entry></div>
      <label class="f">${inMarkup('Amount *')}<input name="amount" inputmode="decimal" required autocomplete="off" dir="ltr" data-no-voice></label>
      <label class="f">${inMarkup('Reason')}<textarea name="reason" rows="2" required minlength="${SHORTEST_EXPLANATION}" maxlength="500" dir="auto"></textarea></label>
    </div>
    <div class="card__actions">
      ${safeHtml(actionButton('refresh', 'Refresh list', { icon: 'refresh' }) + actionButton('unmatch', 'Unmatch', { posts: '/bank/match-allocations' }))}
      <button type="submit" class="btn btn--primary" data-posts="/bank/match-allocations">${inMarkup('Match')}</button>
    </div>
    <p role="status" aria-live="polite" data-status></p>
  </form>`;
