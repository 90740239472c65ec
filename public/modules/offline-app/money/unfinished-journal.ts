/*
 * Puts a panel at the top of a form while the device still holds a journal entry whose posting is
 * unsettled. The pending intent is read, its terms and lines are drawn for the person to
 * recognise, and the answers are served through `serveAnswers`, which is handed `saveNow`,
 * `showSaved` and `tellFailure` to work with. Nothing is posted by showing the panel; that starts
 * in `saveNow`.
 */
import { element } from '../../../core/element.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, say, tell } from '../../../core/phrases.ts';
import type { LocalJournalIntent } from '../../../services/ledger/local-journal-recovery.ts';
import type { JournalSpecLine } from '../../../services/offline/post-to-engine.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import { PERIOD_IS_CLOSED } from '../forms/local-documents.ts';
import { exactMoney, type OpenForm, submitHere, tellSaved } from './local-journal.ts';
import { answersMarkup, serveAnswers } from './unconfirmed-answers.ts';
import { isEntryInBook } from './unconfirmed-entries.ts';

/** Offers in a form the entry made on this device whose posting nobody confirmed. */
export async function offerUnfinishedEntry(shell: Shell, form: OpenForm): Promise<void> {
  try {
    const intent = await globalThis.ZarlenLocalJournalRecovery?.pendingLocalJournal();
    // Ownership is asked after the wait, because the form may have been left meanwhile and its
    // body is about to be changed.
    if (!intent || !form.isOwned()) return;
    // On top of the form: until it is settled, this device takes no other entry of its kind.
    form.body.prepend(unfinishedPanel(shell, form, intent));
  } catch (error) {
    tellFailure(form, error);
  }
}

function unfinishedPanel(shell: Shell, form: OpenForm, { currency, spec }: LocalJournalIntent): HTMLElement {
  const { entryDate, reference, memo } = spec;
  const panel = element('section', { class: 'note' });
  const lines = Array.isArray(spec.lines) ? (spec.lines as JournalSpecLine[]) : [];
  const day = entryDate && shell.dailyDate(String(entryDate));
  const terms = [currency, day, reference, memo].filter(Boolean).join(' · ');
  panel.innerHTML = html`<b>${inMarkup('An earlier entry isn’t finished')}</b>
    <p data-no-i18n>${terms}</p>
    <ul>${safeHtml(lines.map((line) => lineMarkup(shell, line, currency)).join(''))}</ul>
    ${safeHtml(answersMarkup('Save this entry now'))}`;

  serveAnswers(shell, panel, {
    kind: 'journal',
    id: spec.id,
    isShown: form.isOwned,
    async saveNow() {
      // Its month may have been closed since it was entered.
      const isClosed = shell.closedPeriodFor(String(entryDate ?? shell.isoToday()));
      // A closed month stops the entry only if the book doesn't hold it yet; one that is already
      // there goes on to `submitHere`. With a closed month and no open book, `isEntryInBook`
      // throws its own sentence instead.
      if (isClosed && !isEntryInBook('journal', spec.id)) throw new Error(say(PERIOD_IS_CLOSED));
      return submitHere(shell, form, spec, currency);
    },
    showSaved() {
      void shell.remindOfEntries();
      shell.persist();
      shell.closeSheets();
      tellSaved(shell, 'The earlier entry is saved');
    },
    tellFailure: (error) => tellFailure(form, error),
  });
  return panel;
}

function lineMarkup(shell: Shell, line: JournalSpecLine, currency: string): string {
  const { accountCode, debitMinor = 0, creditMinor = 0 } = line;
  const name = shell.acctOf(accountCode)?.n ?? say('Account unavailable');
  // A side that the line leaves out counts as 0, so a line with only `debitMinor` 5000 still shows
  // a credit, of zero.
  const [debit, credit] = [debitMinor, creditMinor].map((minor) => exactMoney().format(minor, currency));
  return html`<li><bdi>${accountCode} ${name}</bdi> · ${inMarkup('Debit')} <span class="num">${debit}</span>
    · ${inMarkup('Credit')} <span class="num">${credit}</span></li>`;
}

const tellFailure = ({ status, isOwned }: OpenForm, error: unknown) => {
  // A form that is no longer owned stays untouched, and the failure goes unsaid.
  if (isOwned()) tell(status, reasonOf(error, String(error)));
};
