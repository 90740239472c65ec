import { actionButton, rowAction, rowActions, serveActions } from '../components/actions.ts';
import { recordChoice } from '../components/choices.ts';
import { wordOptions } from '../components/filters.ts';
import type { Place } from '../components/page.ts';
import { recordTable } from '../components/record-table.ts';
import { openRegister, type Register, unavailable } from '../components/register.ts';
import { dateMarkup } from '../core/date-markup.ts';
import { element } from '../core/element.ts';
import { part } from '../core/part.ts';
import { inMarkup, type Phrase, say, tell } from '../core/phrases.ts';
import { fmt, html, safeHtml } from '../core.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import type { BankAccount, BankRegister } from '../services/answers/bank-account-contract.ts';
import { confirmReviewedAction } from '../services/dialogs/owned-confirmation.ts';
import { decimalString } from '../services/forms/exact-input.ts';
import { newRequestId } from '../services/reviews/held-form.ts';
import { markSaved } from '../shared/dismissal.ts';
import { pageMoney } from '../shared/money.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { ownedKeys } from '../shared/storage-keys.ts';
import {
  type Posting,
  postingsOf,
  readStatementLines,
  readStatements,
  readSuggestions,
  type StatementLine,
  type Suggestion,
} from './reconciliation/statement-rows.ts';

const WINDOWS: readonly (readonly [days: string, label: string])[] = [
  ['0', 'Same day'],
  ['3', 'Up to 3 days'],
  ['5', 'Up to 5 days'],
  ['7', 'Up to 7 days'],
  ['14', 'Up to 14 days'],
  ['31', 'Up to 31 days'],
];
const USUAL_WINDOW = '5';

interface MatchingOptions {
  readonly page: Place;
  /** That of the account, as the page shows it. */
  readonly register: BankRegister;
  /** Reads it again, also for the page. */
  readonly refetch: () => Promise<BankRegister>;
  readonly notice?: Phrase;
}

/** A match as it is sent, under an id that it keeps until it is saved or something of it changes. */
interface PendingMatch {
  readonly terms: string;
  readonly body: object;
}

/** Links the lines of an account's statements with the postings that they stand for. Nothing is posted here. */
export async function mountBankMatching(host: HTMLElement, bank: BankAccount, options: MatchingOptions): Promise<void> {
  const { page, register, refetch, notice = '' } = options;
  const before = host.querySelector<HTMLSelectElement>('[data-statement]')?.value;
  const wasSuggesting = host.querySelector('[data-suggestions]')?.hasChildNodes();
  const panel = element('section', { class: 'card' });
  // A later mount takes this one off the page.
  host.replaceChildren(panel);
  const isCurrent = () => panel.isConnected && page.active();
  tell(panel, 'Loading statement lines...');
  let statements: ReturnType<typeof readStatements>;
  let postings: Posting[];
  try {
    postings = postingsOf(register.rows);
    statements = readStatements(await page.get(`/bank/statements?bank_account_id=${encodeURIComponent(bank.id)}`));
  } catch (error) {
    if (isCurrent()) unavailable('scale', 'The bank lines can’t be shown')(panel, error, retry);
    return;
  }
  if (!isCurrent()) return;
  function retry(): void {
    void mountBankMatching(host, bank, options);
  }

  let window = keptWindow();
  panel.innerHTML = panelMarkup(statements, window);
  const controls = part<HTMLFieldSetElement>(panel, 'fieldset');
  const form = part<HTMLFormElement>(panel, '[data-match]');
  const statement = part<HTMLSelectElement>(panel, '[data-statement]');
  const suggestionsPlace = part(panel, '[data-suggestions]');
  const status = part(panel, '[data-status]');
  const field = <Control extends HTMLElement = HTMLSelectElement>(name: string) =>
    part<Control>(form, `[name="${name}"]`);
  const money = (minor: bigint) => moneyText(minor, bank.currency);
  // Who fetches the register again, or posts something, goes on with the same statement and its suggestions.
  if (before && statements.some(({ id }) => id === before)) statement.value = before;
  let loaded: readonly StatementLine[] = [];
  let suggestions: readonly Suggestion[] | undefined;
  let asked = 0;
  /** The days by which they may differ from their lines. */
  let searched = window;
  let pending: PendingMatch | undefined;
  tell(status, notice);

  const lines: Register = openRegister(page, part(panel, '[data-lines]'), {
    async read() {
      const { value: id } = statement;
      return { rows: id ? readStatementLines(await page.get(`/bank/statements/${encodeURIComponent(id)}/lines`)) : [] };
    },
    draw: lineTable(money).draw,
    empty: () => ({ icon: 'scale', title: 'No statement lines found.' }),
    failure: unavailable('scale', 'The bank lines can’t be shown'),
    about(list) {
      loaded = list?.rows ?? [];
      part(panel, '[data-removal]').hidden = !statement.value;
      drawLineChoice();
      if (list && suggestions) drawSuggestions();
    },
  });

  function drawLineChoice(): void {
    const choices = loaded.map(({ id, line_date, text, remaining, status: state }) => ({
      id,
      name: [fmt.date(line_date), text, money(remaining), say(state)].filter(Boolean).join(' · '),
    }));
    const options = { none: 'Select a statement line', isRequired: true };
    part(form, '[data-line]').innerHTML = recordChoice('line', 'Statement line', choices, options);
    field<HTMLInputElement>('amount').value = '';
  }

  function drawPostingChoice(none = 'Choose an entry of your books'): void {
    const choices = postings.map(({ id, entry_date, text, remaining }) => ({
      id,
      name: [fmt.date(entry_date), text || say('JE Entry'), money(remaining)].join(' · '),
    }));
    part(form, '[data-entry]').innerHTML = recordChoice('entry', 'Entry of your books', choices, {
      none,
      isRequired: true,
    });
  }

  function fillAmount(): void {
    const line = loaded.find(({ id }) => id === field('line').value);
    if (line) {
      const { remaining } = line;
      field<HTMLInputElement>('amount').value = pageMoney().format(
        remaining < 0n ? -remaining : remaining,
        bank.currency,
      );
    }
  }

  async function refreshEvidence(): Promise<void> {
    try {
      const [found] = await Promise.all([refetch(), lines.reload()]);
      if (!isCurrent()) return;
      postings = postingsOf(found.rows);
      drawPostingChoice();
      if (suggestions) await suggest();
    } catch (error) {
      if (isCurrent()) {
        postings = [];
        drawPostingChoice('Can’t be shown. Refresh');
      }
      throw error;
    }
  }

  async function suggest(): Promise<void> {
    const { value: id } = statement;
    if (!id) {
      tell(status, 'Select a statement first');
      return;
    }
    if (!suggestions) tell(suggestionsPlace, 'Looking for matches…');
    const days = window;
    const question = ++asked;
    const isWanted = () => isCurrent() && statement.value === id && question === asked;
    try {
      const path = `/bank/statements/${encodeURIComponent(id)}/suggestions?date_window_days=${days}`;
      const found = readSuggestions(await page.get(path));
      if (!isWanted()) return;
      suggestions = found;
      searched = days;
      drawSuggestions();
    } catch (error) {
      if (!isWanted()) return;
      suggestions = undefined;
      suggestionsPlace.innerHTML = html`<p class="report-error" role="alert">${inMarkup([
        'Suggestions unavailable: {reason}',
        { reason: say(reasonOf(error)) },
      ])}</p>`;
    }
  }

  function drawSuggestions(): void {
    // The lines that they name are still being read.
    if (suggestions?.length && loaded.length === 0) return;
    const rows = (suggestions ?? []).flatMap(({ lineId, journalId, reason }) => {
      const line = loaded.find(({ id }) => id === lineId);
      const posting = postings.find(({ id }) => id === journalId);
      return line && posting ? [{ id: lineId, line, posting, reason }] : [];
    });
    suggestionsPlace.replaceChildren();
    if (rows.length > 0) suggestionTable(money).draw(suggestionsPlace, { rows });
    else {
      const label = WINDOWS.find(([days]) => days === searched)?.[1] ?? '';
      tell(suggestionsPlace, [
        'Nothing in your books has this very amount within {window}.',
        { window: say(label).toLowerCase() },
      ]);
    }
  }

  /** Sends a change. What was typed stays when it fails. */
  async function change(send: () => Promise<unknown>): Promise<void> {
    tell(status, '');
    controls.disabled = true;
    let isSaved = false;
    try {
      await send();
      isSaved = true;
      pending = undefined;
      if (!isCurrent()) return;
      markSaved(panel);
      tell(status, 'Saved');
      await refreshEvidence();
      // The reason stays for the next line. Nothing of it is unsaved.
      markSaved(panel);
    } catch (error) {
      if (!isCurrent()) return;
      const reason = say(reasonOf(error));
      tell(status, isSaved ? ['Saved, but the list can’t be shown anew: {reason}', { reason }] : reason);
    } finally {
      controls.disabled = false;
      // The button lost the focus while it was switched off.
      if (isCurrent() && document.activeElement === document.body) field(isSaved ? 'line' : 'reason').focus();
    }
  }

  const match = async () => {
    const line = loaded.find(({ id }) => id === field('line').value);
    const posting = postings.find(({ id }) => id === field('entry').value);
    if (!line || !posting) throw new Error('Choose a line of the statement and an entry of your books');
    const size = typedMinor(field<HTMLInputElement>('amount').value, bank.currency);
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
  };

  function readReason(): string {
    const reason = field<HTMLTextAreaElement>('reason').value.trim();
    if (reason.length < 10 || reason.length > 500) throw new Error('Enter a reason of 10 to 500 characters');
    return reason;
  }

  statement.addEventListener('change', () => {
    suggestions = undefined;
    loaded = [];
    suggestionsPlace.replaceChildren();
    void lines.load();
  });
  part<HTMLSelectElement>(panel, '[data-window]').addEventListener('change', ({ target }) => {
    window = (target as HTMLSelectElement).value;
    keepWindow(window);
    if (suggestionsPlace.hasChildNodes()) void suggest();
  });
  form.addEventListener('change', ({ target }) => {
    if (target === field('line')) fillAmount();
  });
  form.addEventListener('submit', (event) => {
    event.preventDefault();
    void change(match);
  });
  serveActions(page, panel, {
    suggest,
    use(lineId) {
      const suggestion = suggestions?.find((one) => one.lineId === lineId);
      if (!suggestion) return;
      field('line').value = lineId;
      fillAmount();
      field('entry').value = suggestion.journalId;
      field('reason').focus();
      tell(status, 'Suggestion filled in. Add a reason and press Match.');
    },
    unmatch: () =>
      change(async () => {
        const { value: id } = field('line');
        if (!id) throw new Error('Select a statement line');
        await page.post(`/bank/statement-lines/${encodeURIComponent(id)}/unmatch`, { reason: readReason() });
      }),
    async remove() {
      const { value: id, selectedOptions } = statement;
      const message: Phrase = [REMOVAL, { statement: selectedOptions[0]?.textContent ?? '' }];
      if (
        !(await confirmReviewedAction(page.active, { title: 'Remove this statement', message, confirmText: 'Remove' }))
      )
        return;
      try {
        await page.del(`/bank/statements/${encodeURIComponent(id)}`);
        const found = await refetch();
        if (isCurrent())
          await mountBankMatching(host, bank, { ...options, register: found, notice: 'Statement removed' });
      } catch (error) {
        if (isCurrent()) tell(status, reasonOf(error));
      }
    },
    async refresh() {
      try {
        await refreshEvidence();
        if (isCurrent()) tell(status, 'The list is up to date');
      } catch (error) {
        if (isCurrent()) tell(status, ['The bank lines can’t be shown: {reason}', { reason: say(reasonOf(error)) }]);
      }
    },
  });
  drawPostingChoice();
  await lines.load();
  if (wasSuggesting && statement.value && asked === 0 && isCurrent()) await suggest();
}

const REMOVAL = '{statement}: its lines are taken out, so that it can be imported anew. Nothing in your books changes.';

const moneyText = (minor: bigint, currency: string) => fmt.money(pageMoney().format(minor, currency), currency);

function typedMinor(typed: string, currency: string): bigint {
  const amount = decimalString(typed);
  const money = pageMoney();
  const decimals = amount.split('.')[1]?.length ?? 0;
  if (decimals > money.currencyExponent(currency)) throw new Error('Amount has more decimals than the bank currency');
  const minor = money.toMinorExact(amount, currency);
  if (minor <= 0n) throw new Error('Enter a positive amount');
  return minor;
}

const windowKey = () => ownedKeys.bankWindow(globalThis.ZarlenTenantSession?.context()?.tenantId ?? '');
const keepWindow = (days: string) => browserPlatform().storage.local.write(windowKey(), days);
function keptWindow(): string {
  const kept = browserPlatform().storage.local.read(windowKey());
  return WINDOWS.find(([days]) => days === kept)?.[0] ?? USUAL_WINDOW;
}

const lineTable = (money: (minor: bigint) => string) =>
  recordTable<StatementLine>('Statement lines', [
    { title: 'Date', cell: ({ line_date }) => dateMarkup(line_date) },
    { title: 'Reference / Memo', cell: ({ text }) => text },
    { title: 'Amount', cell: ({ amount }) => money(amount), isFigure: true },
    { title: 'Remaining', cell: ({ remaining }) => money(remaining), isFigure: true },
    { title: 'Status', cell: ({ status }) => inMarkup(status) },
  ]);

interface Pair extends Pick<Suggestion, 'reason'> {
  readonly id: string;
  readonly line: StatementLine;
  readonly posting: Posting;
}

const DAY_MS = 86_400_000;

const suggestionTable = (money: (minor: bigint) => string) =>
  recordTable<Pair>('Suggested matches', [
    {
      title: 'Statement line',
      cell: ({ line }) => line.text || '—',
      below: { title: 'Date', cell: ({ line }) => dateMarkup(line.line_date) },
    },
    {
      title: 'Entry of your books',
      cell: ({ posting }) => posting.text || inMarkup('JE Entry'),
      below: { title: 'Date', cell: ({ posting }) => dateMarkup(posting.entry_date) },
    },
    { title: 'Amount', cell: ({ line }) => money(line.remaining), isFigure: true },
    { title: 'Why', cell: ({ reason, line, posting }) => inMarkup(whyOf(reason, line.line_date, posting.entry_date)) },
    {
      title: 'Action',
      cell: ({ line }) => rowActions(rowAction('use', 'Use', { hint: ['Use: {name}', { name: line.text || '—' }] })),
    },
  ]);

function whyOf(reason: string, one: string, other: string): Phrase {
  if (reason === 'reference') return 'Same reference and amount';
  const days = Math.round(Math.abs(Date.parse(one) - Date.parse(other)) / DAY_MS);
  return ['Same amount, {days} day(s) apart', { days }];
}

const panelMarkup = (statements: ReturnType<typeof readStatements>, window: string) => {
  const options = statements.map(
    ({ id, period_start, period_end, source_name }) =>
      html`<option value="${id}" data-no-i18n>${fmt.date(period_start)} – ${fmt.date(period_end)} ${source_name}</option>`,
  );
  return html`<fieldset class="bank-stack">
    <h2>${inMarkup('Statement Matcher')}</h2>
    <p class="muted">${inMarkup('Say which line of the statement is which entry of your books. A line can be several entries.')}</p>
    <label class="f">${inMarkup('Import Bank Statement')}
      <select data-statement><option value="" data-i18n="Select a statement">${say('Select a statement')}</option>${safeHtml(options.join(''))}</select></label>
    <div data-lines></div>
    <p data-removal hidden>${safeHtml(actionButton('remove', 'Remove this statement', { posts: '/bank/match-allocations' }))}</p>
    <div class="toolbar">
      <label>${inMarkup('Dates may differ by')} <select data-window>${wordOptions(WINDOWS, window)}</select></label>
      ${safeHtml(actionButton('suggest', 'Suggest matches', { icon: 'search' }))}
    </div>
    <p class="muted">${inMarkup('Suggestions need the exact amount. Nothing is matched until you add a reason and press Match.')}</p>
    <div data-suggestions aria-live="polite"></div>
    <form class="bank-stack" data-match novalidate>
      <div class="grid2">
        <div data-line></div>
        <div data-entry></div>
        <label class="f">${inMarkup('Amount *')}<input name="amount" inputmode="decimal" required autocomplete="off" dir="ltr" data-no-voice></label>
        <label class="f">${inMarkup('Reason')}<textarea name="reason" rows="2" required minlength="10" maxlength="500" dir="auto"></textarea></label>
      </div>
      <p role="status" aria-live="polite" data-status></p>
      <div class="card__actions">
        ${safeHtml(actionButton('refresh', 'Refresh list', { icon: 'refresh' }) + actionButton('unmatch', 'Unmatch', { posts: '/bank/match-allocations' }))}
        <button type="submit" class="btn btn--primary" data-posts="/bank/match-allocations">${inMarkup('Match')}</button>
      </div>
    </form>
  </fieldset>`;
};
