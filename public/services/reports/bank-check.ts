/*
 * Lets a person pick one bank account and compares its ledger balance with the latest statement on
 * request. `readChoice` loads the accounts and returns the picker markup, which the caller puts
 * inside `host`; listeners on `host` then serve the button and the select. A check takes the bank
 * from the loaded list, asks the server and draws the answer below the picker. Checks, a change of
 * bank and `forget` share the `latest` token, which decides whether an answer may still be drawn.
 */
import { fmt } from '../../core/fmt.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { type BankAccount, readBanks } from '../bank-account-contract.ts';
import { readBankAttention } from './business-checks.ts';
import { BANKS, type CheckNeeds, failureMarkup, headline, loaded, note } from './check-sources.ts';

/** One bank at a time is compared with its statement. */
export interface BankCheck {
  /** The choice of a bank. */
  readChoice(through: string): Promise<string>;
  /** Ignores the answers that are still on their way. */
  forget(): void;
}

interface Panel {
  /** The panel is open, and still that of this person and business. */
  isLive(): boolean;
  day(): string;
}

export function bankCheck(host: HTMLElement, needs: CheckNeeds, { isLive, day }: Panel): BankCheck {
  const find = <Found extends HTMLElement>(selector: string) => host.querySelector<Found>(selector);
  const chosen = () => find<HTMLSelectElement>('[data-bank]')?.value;
  // Filled by `readChoice` alone; until that has run, a click finds no bank and `check` returns
  // without asking.
  let banks: BankAccount[] = [];
  /** Only the latest may draw. */
  let latest = {};

  const show = (markup: string) => {
    const place = find('[data-bank-result]');
    if (place) place.innerHTML = markup;
  };

  async function check(button: HTMLButtonElement): Promise<void> {
    const bank = banks.find(({ id }) => id === chosen());
    const asOf = day();
    if (!bank || !isLive() || !needs.online()) return;
    // A fresh object is unequal to every earlier one, so replacing it is enough to make all
    // pending answers stale.
    latest = {};
    const own = latest;
    button.disabled = true;
    show(html`<p role="status">${inMarkup('Checking selected bank…')}</p>`);
    // A failure becomes markup here, so it passes the same test below as an answer and the button
    // is enabled again.
    const markup = await compared(needs, bank, asOf).catch((error) => failureMarkup(needs, BANKS, error));
    // The wait may outlast the choice or the panel. A stale answer leaves the button alone too,
    // since a newer check may be holding it disabled.
    if (own !== latest || !isLive() || chosen() !== bank.id) return;
    show(markup);
    button.disabled = false;
  }

  // Listening on `host` keeps working when the picker is drawn later or replaced. Each call of
  // `bankCheck` adds its own listeners, so call it once per host.
  host.addEventListener('click', ({ target }) => {
    const button = target instanceof Element && target.closest<HTMLButtonElement>('[data-check-bank]');
    if (button) void check(button);
  });
  host.addEventListener('change', ({ target }) => {
    if (!(target instanceof HTMLSelectElement) || !target.matches('[data-bank]')) return;
    latest = {};
    const button = find<HTMLButtonElement>('[data-check-bank]');
    if (button) button.disabled = false;
    show(note('Check the selected bank to load its statement comparison.'));
  });

  return {
    async readChoice(through) {
      banks = readBanks(await needs.get('/bank-accounts'));
      return banks.length === 0 ? note('No bank accounts yet.') : choiceMarkup(banks, through);
    },
    forget() {
      latest = {};
    },
  };
}

const choiceMarkup = (banks: readonly BankAccount[], day: string) => html`<div class="brief-head">
    <label class="f">${inMarkup('Bank account')} <select data-bank>${safeHtml(
      banks
        .map(({ id, name, currency }) => html`<option value="${id}" data-no-i18n>${name} · ${currency}</option>`)
        .join(''),
    )}</select></label>
    <button type="button" class="btn" data-check-bank>${inMarkup('Check selected bank')}</button>
  </div>
  <div data-bank-result aria-live="polite">${safeHtml(
    note(['Choose a bank and check it against the latest statement through {date}.', { date: day }]),
  )}</div>`;

/**
 * Rejects when the request fails or the answer is for another bank or day; `check` turns that into
 * text.
 */
async function compared(needs: CheckNeeds, bank: BankAccount, day: string): Promise<string> {
  const query = new URLSearchParams({ bank_account_id: bank.id, as_of: day });
  const { needsReview } = readBankAttention(await needs.get(`/bank/reconciliation-summary?${query}`), bank, day);
  const found = needsReview ? 'Selected bank statement difference needs review' : 'Selected bank balances agree';
  return html`${safeHtml(headline(needs, found, BANKS.page))}
    <p class="daily-note">${ownText(`${bank.name} · ${bank.currency} · ${fmt.date(day)}`)}. ${inMarkup('Balance agreement does not confirm every statement line is matched.')}</p>
    ${safeHtml(loaded())}`;
}
