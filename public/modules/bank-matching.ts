/*
 * Shows one bank account's statement lines beside the postings in its register, so that a person
 * can match or unmatch them. The mount reads the statements, draws the panel, then sets up a line
 * register, a match form and a suggestion block around one shared `matchable` object. Choosing a
 * statement loads its lines into that object, and the form and suggestions are redrawn from there.
 * Matching and unmatching run through `change`, which locks the panel, sends, and reads the
 * evidence again. Removing a statement mounts the whole panel anew.
 */
import { actionButton, serveActions } from '../components/actions.ts';
import { minorMoney } from '../components/operations/amounts.ts';
import type { Place } from '../components/page.ts';
import { recordTable } from '../components/record-table.ts';
import { openRegister, type Register, unavailable } from '../components/register.ts';
import { dateMarkup } from '../core/date-markup.ts';
import { element } from '../core/element.ts';
import { part } from '../core/part.ts';
import { focusIfLost } from '../core/persons-place.ts';
import { inMarkup, type Phrase, say, tell } from '../core/phrases.ts';
import { fmt, html, safeHtml } from '../core.ts';
import type { BankAccount, BankRegister } from '../services/bank-account-contract.ts';
import { confirmReviewedAction } from '../services/owned-confirmation.ts';
import { markSaved } from '../shared/dismissal.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { type Matchable, matchForm, matchFormMarkup } from './reconciliation/match-form.ts';
import {
  type Posting,
  postingsOf,
  readStatementLines,
  readStatements,
  type StatementLine,
} from './reconciliation/statement-rows.ts';
import { suggestedMatches, suggestionsMarkup } from './reconciliation/suggested-matches.ts';

interface MatchingOptions {
  readonly page: Place;
  /** The register of the account, as the page shows it. */
  readonly register: BankRegister;
  /** Reads it again, also for the page. */
  readonly refetch: () => Promise<BankRegister>;
  /**
   * Shown in the status line of the fresh panel. A removal needs it, because the panel that
   * started it is replaced and its own status line goes with it.
   */
  readonly notice?: Phrase;
}

/** Links the lines of an account's statements with the postings that they stand for. Nothing is posted here. */
export async function mountBankMatching(host: HTMLElement, bank: BankAccount, options: MatchingOptions): Promise<void> {
  const { page, register, refetch, notice = '' } = options;
  // The old choice has to be read before `replaceChildren` below drops the old panel. On a first
  // mount there is none, and both values are undefined.
  const before = host.querySelector<HTMLSelectElement>('[data-statement]')?.value;
  const wasSuggesting = host.querySelector('[data-suggestions]')?.hasChildNodes();
  const panel = element('section', { class: 'card' });
  // A later call replaces this panel, and `isCurrent` then ends the work of this one.
  host.replaceChildren(panel);
  // Asked again after waiting, since by then another mount may have taken the host or the person
  // may have left the page.
  const isCurrent = () => panel.isConnected && page.active();
  tell(panel, 'Loading statement lines...');
  let statements: ReturnType<typeof readStatements>;
  let postings: Posting[];
  try {
    postings = postingsOf(register.rows);
    statements = readStatements(await page.get(`/bank/statements?bank_account_id=${encodeURIComponent(bank.id)}`));
  } catch (error) {
    // `retry` is a function declaration, so it can be used here although it stands further down.
    // It mounts again with the same options.
    if (isCurrent()) unavailable('scale', 'The bank lines can’t be shown')(panel, error, retry);
    return;
  }
  if (!isCurrent()) return;
  function retry(): void {
    void mountBankMatching(host, bank, options);
  }

  panel.innerHTML = panelMarkup(statements);
  const controls = part<HTMLFieldSetElement>(panel, 'fieldset');
  const statement = part<HTMLSelectElement>(panel, '[data-statement]');
  const status = part(panel, '[data-status]');
  const money = (minor: bigint) => minorMoney(minor, bank.currency);
  // Who fetches the register again, or posts something, goes on with the same statement and its suggestions.
  if (before && statements.some(({ id }) => id === before)) statement.value = before;
  // The form and the suggestions are both given this one object. Replace its fields, not the
  // object itself, or they go on holding the old one.
  const matchable: Matchable = { lines: [], postings };
  const form = matchForm(page, part(panel, '[data-match]'), bank, matchable);
  const suggestions = suggestedMatches(page, panel, { matchable, statement: () => statement.value, isCurrent, money });
  tell(status, notice);

  const lines: Register = openRegister(page, part(panel, '[data-lines]'), {
    async read() {
      const { value: id } = statement;
      // The empty first option asks the server for nothing and gives an empty list.
      return { rows: id ? readStatementLines(await page.get(`/bank/statements/${encodeURIComponent(id)}/lines`)) : [] };
    },
    draw: lineTable(money).draw,
    empty: () => ({ icon: 'scale', title: 'No statement lines found.' }),
    failure: unavailable('scale', 'The bank lines can’t be shown'),
    about(list) {
      // Without a list the lines are emptied as well, so the form is redrawn with none to choose
      // from.
      matchable.lines = list?.rows ?? [];
      part(panel, '[data-removal]').hidden = !statement.value;
      form.drawLines();
      if (list) suggestions.redraw();
    },
  });

  async function refreshEvidence(): Promise<void> {
    try {
      // The three requests run side by side, and the first one to fail fails the whole refresh.
      const [found] = await Promise.all([refetch(), lines.reload(), suggestions.askAgain()]);
      if (!isCurrent()) return;
      matchable.postings = postingsOf(found.rows);
      form.drawPostings();
      // The lines may have been drawn while the earlier postings were still in place, so the
      // suggestions are drawn once more with the new ones.
      suggestions.redraw();
    } catch (error) {
      if (isCurrent()) {
        // After a failure no earlier posting stays on offer. The error is then thrown on, because
        // `change` and `refresh` each word it differently.
        matchable.postings = [];
        form.drawPostings('Can’t be shown. Refresh');
      }
      throw error;
    }
  }

  /** Sends a change. What was typed stays when it fails. */
  async function change(send: () => Promise<unknown>): Promise<void> {
    tell(status, '');
    controls.disabled = true;
    // Tells two failures apart. If `send` fails, only the reason is shown; if `send` succeeds and
    // the refresh fails, the message still says that the change was saved.
    let isSaved = false;
    try {
      await send();
      isSaved = true;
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
      // Runs after the early returns too, so the fieldset is not left disabled. Focus then goes to
      // the line choice after a save, or back to the reason when sending failed.
      controls.disabled = false;
      // The button lost the focus while it was switched off.
      if (isCurrent()) focusIfLost(part(panel, isSaved ? '[name="line"]' : '[name="reason"]'));
    }
  }

  async function removeStatement(): Promise<void> {
    // Taken before the question is asked, so the statement named in it is the one removed, even if
    // the choice changes meanwhile.
    const { value: id, selectedOptions } = statement;
    const message: Phrase = [REMOVAL, { statement: selectedOptions[0]?.textContent ?? '' }];
    const question = { title: 'Remove this statement', message, confirmText: 'Remove' };
    if (!(await confirmReviewedAction(page.active, question))) return;
    try {
      await page.del(`/bank/statements/${encodeURIComponent(id)}`);
      // The register in `options` dates from before the removal, so the new mount is given this
      // one instead. Once the new list lacks the removed id, the choice falls back to the empty
      // option.
      const found = await refetch();
      if (isCurrent())
        await mountBankMatching(host, bank, { ...options, register: found, notice: 'Statement removed' });
    } catch (error) {
      if (isCurrent()) tell(status, reasonOf(error));
    }
  }

  statement.addEventListener('change', () => {
    // Emptied at once, so that no line of the previous statement stays in `matchable` while the
    // new ones are on their way.
    matchable.lines = [];
    suggestions.clear();
    void lines.load();
  });
  part(panel, '[data-match]').addEventListener('submit', (event) => {
    event.preventDefault();
    void change(form.match);
  });
  serveActions(page, panel, {
    // The other statement that was chosen meanwhile has its own.
    suggest: () => void suggestions.ask(),
    use(lineId) {
      // Without a suggestion for the line nothing happens. With one, the form is only filled in;
      // nothing is sent until it is submitted.
      const suggestion = suggestions.of(lineId);
      if (!suggestion) return;
      form.fill(suggestion);
      tell(status, 'Suggestion filled in. Add a reason and press Match.');
    },
    unmatch: () => change(form.unmatch),
    remove: removeStatement,
    async refresh() {
      try {
        await refreshEvidence();
        if (isCurrent()) tell(status, 'The list is up to date');
      } catch (error) {
        if (isCurrent()) tell(status, ['The bank lines can’t be shown: {reason}', { reason: say(reasonOf(error)) }]);
      }
    },
  });
  // The postings came with the register and can be drawn already, whereas the lines have yet to be
  // read.
  form.drawPostings();
  await lines.load();
  // Asks again only if suggestions stood in the old panel, a statement is chosen, and nobody has
  // asked while the lines were loading.
  if (wasSuggesting && statement.value && !suggestions.wasAsked() && isCurrent()) await suggestions.ask();
}

const REMOVAL = '{statement}: its lines are taken out, so that it can be imported anew. Nothing in your books changes.';

/**
 * Takes `money` as an argument because the currency belongs to the account. Both amounts are
 * bigints in minor units.
 */
const lineTable = (money: (minor: bigint) => string) =>
  recordTable<StatementLine>('Statement lines', [
    { title: 'Date', cell: ({ line_date }) => dateMarkup(line_date) },
    { title: 'Reference / Memo', cell: ({ text }) => text },
    { title: 'Amount', cell: ({ amount }) => money(amount), isFigure: true },
    { title: 'Remaining', cell: ({ remaining }) => money(remaining), isFigure: true },
    { title: 'Status', cell: ({ status }) => inMarkup(status) },
  ]);

const panelMarkup = (statements: ReturnType<typeof readStatements>) => {
  const options = statements.map(
    ({ id, period_start, period_end, source_name }) =>
      html`<option value="${id}" data-no-i18n>${fmt.date(period_start)} – ${fmt.date(period_end)} ${source_name}</option>`,
  );
  // The fieldset encloses every control of the panel, which lets `change` switch them all off with
  // one property.
  return html`<fieldset class="bank-stack">
    <h2>${inMarkup('Statement Matcher')}</h2>
    <p class="muted">${inMarkup('Say which line of the statement is which entry of your books. A line can be several entries.')}</p>
    <label class="f">${inMarkup('Import Bank Statement')}
      <select data-statement><option value="" data-i18n="Select a statement">${say('Select a statement')}</option>${safeHtml(options.join(''))}</select></label>
    <div data-lines></div>
    <p data-removal hidden>${safeHtml(actionButton('remove', 'Remove this statement', { posts: '/bank/match-allocations' }))}</p>
    ${safeHtml(suggestionsMarkup())}
    ${safeHtml(matchFormMarkup())}
  </fieldset>`;
};
