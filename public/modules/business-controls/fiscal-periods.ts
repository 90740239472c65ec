/*
 * Lists the financial years with their months and offers the steps that the state of each period
 * allows. The loader keeps the periods it read in a variable, which the handlers use to find the
 * pressed period and to word their questions. Closing and locking ask for confirmation, reopening
 * asks for a reason, and adding months goes straight out. All of them end in one request made
 * through the section.
 */
import { rowAction, serveActions } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { badge } from '../../core/badge.ts';
import { inMarkup, ownText, type Phrase, say } from '../../core/phrases.ts';
import type { Question } from '../../core/questions.ts';
import { fmt, html, safeHtml, ui } from '../../core.ts';
import type { Fields } from '../../services/answers/answer-reading.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import {
  closingNotes,
  type FiscalPeriod,
  namesOf,
  readFiscalPeriods,
} from '../../services/reviews/fiscal-period-review.ts';
import { changedWith } from '../../shared/fiscal-periods.ts';
import type { SaysReason } from '../../shared/written-reasons.ts';
import { openSection } from './section.ts';

const UPDATED = 'Periods updated';
/**
 * `satisfies` checks the wording against the type when compiling and changes nothing at run time.
 */
const WHY = 'Why reopen this period? (at least 8 characters)' satisfies SaysReason;
/** Nobody but the till itself knows what it has still to send. */
const TILLS =
  'First connect every phone and till that sold offline: what they send afterwards for these days is refused.';

/**
 * `{names}` is filled in when a period is reopened, with the periods that `changedWith` finds.
 */
const LATER_CHANGE = 'What is entered in it changes the statements of closed periods after it, too: {names}.';

/** The years of the books and their months, which are closed once they are done. */
export async function openFiscalPeriods(page: Page, host: HTMLElement): Promise<void> {
  // Shared by the loader and the handlers. It is replaced on each successful read, before the
  // markup is built, so questions are worded from the same list that was drawn.
  let periods: readonly FiscalPeriod[] = [];
  const section = openSection(page, host, 'Periods could not be loaded:', async () => {
    periods = await readFiscalPeriods(page);
    return periodsMarkup(periods);
  });
  // The action name becomes the last part of the address, so the names used below must be the ones
  // the server knows. The id is encoded to stay a single part of the path.
  const act = (id: string, action: string, body: Fields = {}) =>
    section.change(() => page.post(`/fiscal-periods/${encodeURIComponent(id)}/${action}`, body), UPDATED);
  /** Names the period: the buttons of twelve months look alike. */
  const askFirst = (action: string, question: Question) => async (id: string) => {
    const period = periods.find((one) => one.id === id);
    const notes = period ? closingNotes(periods, period).map(say) : [];
    // The period's name comes first, then its closing notes, then the general warning, each on its
    // own line. If the id isn't in the list, the name drops out and the warning stands alone.
    const message = [period?.name, ...notes, question.message].filter(Boolean).join('\n');
    if (await confirmReviewedAction(page.active, { ...question, message })) await act(id, action);
  };

  // These keys must match the action names given to `rowAction` below, or a button would have no
  // handler.
  serveActions(page, host, {
    months: (id) => act(id, 'months'),
    close: askFirst('close', {
      title: say('Close this period?'),
      message: `${say('No new entries can be dated in it until it is reopened.')} ${say(TILLS)}`,
      confirmText: say('Close'),
    }),
    lock: askFirst('lock', {
      title: say('Lock this period for good?'),
      message: `${say('A locked period cannot be reopened.')} ${say(TILLS)}`,
      confirmText: say('Lock'),
      danger: true,
    }),
    async reopen(id) {
      const period = periods.find((one) => one.id === id);
      // A period with no closed ones affected gets an empty message, so the prompt shows no
      // warning about other statements.
      const changed = period ? changedWith(periods, period) : [];
      const message = changed.length > 0 ? say([LATER_CHANGE, { names: namesOf(changed) }]) : '';
      const words = { message, label: say('Reason'), hint: '', confirmText: say('Reopen'), max: 500 };
      const reason = await ui.reasonPrompt(say(WHY), words);
      // A dismissed or empty prompt sends nothing. The page may have been left while the prompt
      // was open, and unlike the confirmation above, the prompt isn't handed `page.active`, so it
      // is checked here.
      if (reason && page.active()) await act(id, 'reopen', { reason });
    },
  });
  await section.load();
}

function periodsMarkup(periods: readonly FiscalPeriod[]): string {
  // Years are the outer list. A month is drawn only under the year its `parentId` names.
  const years = periods.filter(({ kind }) => kind === 'year');
  if (years.length === 0) return html`<p>${inMarkup('No financial year yet.')}</p>`;
  // What is locked keeps all before it as it is.
  const isForGood = ({ status, end }: FiscalPeriod) =>
    status !== 'open' && periods.some((one) => one.status === 'locked' && end <= one.end);
  // With June locked, a closed March is settled for good and a closed July isn't. Ends that are
  // equal count too, so a closed year whose last month is locked is also settled. An open period
  // never is.
  const rows = years.map((year) => {
    const months = periods.filter(({ kind, parentId }) => kind === 'month' && parentId === year.id);
    // Months can be added only to an open year that has none yet.
    const toAdd = months.length === 0 && year.status === 'open' ? monthsToAdd(year) : '';
    const below = months.map((month) => periodMarkup(month, isForGood(month))).join('') + toAdd;
    return html`<li>${safeHtml(periodMarkup(year, isForGood(year)))}<div class="periods__months">${safeHtml(below)}</div></li>`;
  });
  return html`<ul class="periods">${safeHtml(rows.join(''))}</ul>`;
}

const monthsToAdd = ({ id, name }: FiscalPeriod) =>
  html`<div data-record="${id}">${safeHtml(rowAction('months', ['Add the months of {year}', { year: name }], { icon: 'plus', posts: '/fiscal-periods/:id/months' }))}</div>`;

/**
 * Keyed by status. One without an entry here, such as "locked", gets no buttons.
 */
const ACTIONS: Readonly<Record<string, readonly (readonly [action: string, label: string])[]>> = {
  open: [
    ['close', 'Close'],
    ['lock', 'Lock'],
  ],
  closed: [['reopen', 'Reopen']],
};

function periodMarkup({ id, name, start, end, status }: FiscalPeriod, isForGood: boolean): string {
  const hint = (label: string): Phrase => `${say(label)}: ${name}`;
  // A closed period that lies before a locked one loses its Reopen button through `isForGood`,
  // although its status alone would give it one.
  const buttons = (isForGood ? [] : (ACTIONS[status] ?? [])).map(([action, label]) =>
    rowAction(action, label, { hint: hint(label), posts: `/fiscal-periods/:id/${action}` }),
  );
  return html`<div class="periods__one" data-record="${id}">
    <b>${ownText(name)}</b>
    <span class="muted" data-no-i18n>${fmt.date(start)} – ${fmt.date(end)}</span>
    ${badge(status, status === 'open' ? 'ok' : 'plain')}
    <span class="row-actions">${safeHtml(buttons.join(''))}</span>
  </div>`;
}
