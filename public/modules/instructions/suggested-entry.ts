/*
 * Appends a table of the proposed accounts and amounts to a host and returns the new section.
 * Lines, totals and warnings come from the entry as given; where there are no lines, two
 * placeholder rows ask for the accounts. One formatter serves rows and footer alike, so missing
 * and zero amounts look the same in both. The button leads back to the instruction's text field.
 */
import { fmt } from '../../core/fmt.ts';
import { html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { accountNameMarkup } from '../../services/ledger/account-name.ts';
import type { SuggestedEntry, SuggestedLine } from '../../shared/instructions/review.ts';

export interface ProposedEntry {
  /** Missing where the server could not prepare the accounts. */
  readonly entry?: SuggestedEntry;
  readonly currency: string;
}

/** Shows which accounts an instruction would be booked to. It is the server's proposal, as it stands: nothing is added up here. */
export function renderSuggestedEntry(host: HTMLElement, { entry = {}, currency }: ProposedEntry): HTMLElement {
  // A missing entry falls back to an empty one, which leads to placeholder rows, pending totals
  // and no warnings.
  const { lines = [], total_debit: debit, total_credit: credit, warnings = [] } = entry;
  // Keeps unknown apart from zero: null, undefined or an empty string reads "Pending", exactly `0`
  // reads as a dash, and the rest is formatted in the currency.
  const figure = (amount: string | null | undefined) =>
    amount ? ownText(amount === '0' ? '—' : fmt.amount(amount, currency)) : inMarkup('Pending');
  const rows = (lines.length > 0 ? lines : UNKNOWN).map((line) => rowOf(line, figure));
  host.insertAdjacentHTML(
    'beforeend',
    html`<section class="dialog" data-suggested-entry aria-label="${say(TITLE)}">
      <h4>${inMarkup(TITLE)}</h4>
      <p class="muted">${inMarkup(PROVISIONAL)}</p>
      <div class="table-wrap" role="region" tabindex="0" aria-label="${say('Suggested accounting lines')}">
        <table class="table" dir="ltr">
          <thead><tr>
            <th scope="col">${inMarkup('Account Code')}</th><th scope="col">${inMarkup('Account Name')}</th>
            <th scope="col" class="num">${inMarkup('Debit')}</th><th scope="col" class="num">${inMarkup('Credit')}</th>
          </tr></thead>
          <tbody>${safeHtml(rows.join(''))}</tbody>
          <tfoot><tr><td></td><th scope="row">${inMarkup('Total')} · ${ownText(currency)}</th>
            <td class="num">${figure(debit)}</td><td class="num">${figure(credit)}</td></tr></tfoot>
        </table>
      </div>
      ${safeHtml(warnings.map((warning) => html`<p class="note">${inMarkup(warning)}</p>`).join(''))}
      <div><button type="button" class="btn btn--secondary">${inMarkup('Edit instruction')}</button></div>
    </section>`,
  );
  // The markup was added at the end of the host, so the last child is this section even if an
  // earlier one is still there.
  const section = part(host, ':scope > [data-suggested-entry]:last-child');
  part(section, 'button').addEventListener('click', () => {
    // Looked up at the click, from the section outwards. Without a surrounding review or text
    // field nothing happens.
    section.closest('[data-command-review]')?.querySelector<HTMLElement>('[data-command-text]')?.focus();
  });
  return section;
}

const TITLE = 'How it would stand in your books';
const PROVISIONAL = 'Only a proposal. You see the whole entry before it is saved.';
/**
 * Null marks the side whose amount is still open and `0` the side that stays empty: the first row
 * shows "Pending" under debit and a dash under credit, the second the reverse.
 */
const UNKNOWN: readonly SuggestedLine[] = [
  { account: 'To which account?', debit: null, credit: '0' },
  { account: 'From which account?', debit: '0', credit: null },
];

function rowOf(
  { code, name, party, account, debit, credit, state }: SuggestedLine,
  figure: (amount: string | null) => TrustedMarkup,
): string {
  // The name decides: without one, the row shows the line's `account` wording or a general
  // question, even if there is a code.
  const called = name ? accountNameMarkup(code ?? '', name) : inMarkup(account || 'Which account?');
  // The party is shown only beside a named account, not behind a question.
  const owner = name && party ? html` — ${ownText(party)}` : '';
  const label = state === 'suggested' ? 'Proposed' : 'Choose an account';
  // Verified lines and lines without a state get no remark. `suggested` reads "Proposed", and any
  // other state asks for a choice.
  const about = state && state !== 'verified' ? html`<br><small>${inMarkup(label)}</small>` : '';
  // A missing state is marked `unresolved` in the attribute, though the row shows no remark for
  // it.
  return html`<tr data-account-state="${state ?? 'unresolved'}">
    <td>${ownText(code || '—')}</td><td>${called}${safeHtml(owner + about)}</td>
    <td class="num">${figure(debit)}</td><td class="num">${figure(credit)}</td></tr>`;
}
