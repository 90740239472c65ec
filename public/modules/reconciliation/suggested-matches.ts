/*
 * Asks the server for pairs of a statement line and an entry with the same amount, and shows them
 * as a table. `ask` stores the answer and `draw` looks up both ids of each pair in the shared
 * `matchable`, whose lists may arrive later or change; `redraw` is there for that. The suggestions
 * stay undefined until an answer has come, which keeps `redraw` and `askAgain` idle before then.
 * Questions are numbered, so that an answer overtaken by a newer question is dropped.
 */
import { actionButton, rowAction, rowActions } from '../../components/actions.ts';
import { wordOptions } from '../../components/filters.ts';
import type { Place } from '../../components/page.ts';
import { recordTable } from '../../components/record-table.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase, say, tell } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { ownedKeys } from '../../shared/storage-keys.ts';
import type { Matchable } from './match-form.ts';
import { type Posting, readSuggestions, type StatementLine, type Suggestion } from './statement-rows.ts';

/** Entries of the books that have the very amount of a line of the statement. */
export interface SuggestedMatches {
  /** Asks for those of the chosen statement. */
  ask(): Promise<void>;
  /** Asks anew where they are shown: something was matched. */
  askAgain(): Promise<void>;
  /** Draws those that are shown with the lines that have come since. */
  redraw(): void;
  clear(): void;
  wasAsked(): boolean;
  of(lineId: string): Suggestion | undefined;
}

interface SuggestionOptions {
  readonly matchable: Matchable;
  /** The id of the chosen statement; empty when none is. */
  statement(): string;
  /** Whether the page still shows them. */
  isCurrent(): boolean;
  money(minor: bigint): string;
}

/** By how many days a line and its entry may differ, for people to choose. `suggestMatches` on the server goes by it. */
const WINDOWS: readonly (readonly [days: string, label: string])[] = [
  ['0', 'Same day'],
  ['3', 'Up to 3 days'],
  ['5', 'Up to 5 days'],
  ['7', 'Up to 7 days'],
  ['14', 'Up to 14 days'],
  ['31', 'Up to 31 days'],
];
/**
 * Used when no window was kept, or when the kept one is not among `WINDOWS`.
 */
const USUAL_WINDOW = '5';

export function suggestedMatches(page: Place, panel: HTMLElement, options: SuggestionOptions): SuggestedMatches {
  const { matchable, statement, isCurrent, money } = options;
  const place = part(panel, '[data-suggestions]');
  const days = part<HTMLSelectElement>(panel, '[data-window]');
  // Undefined means that no answer is held; an empty list means that the server found nothing.
  // `draw` has a message for the second, while `redraw` does nothing for the first.
  let suggestions: readonly Suggestion[] | undefined;
  // Numbers the questions, and also tells `wasAsked` that there was one. `clear` leaves it alone,
  // so `wasAsked` stays true afterwards.
  let asked = 0;
  /** The days by which the suggestions may differ from their lines. */
  let searched = days.value;

  async function ask(): Promise<void> {
    const id = statement();
    if (!id) {
      tell(part(panel, '[data-status]'), 'Select a statement first');
      return;
    }
    // The waiting note appears only when there is nothing to show. On a repeated question the old
    // table stands until the new answer replaces it.
    if (!suggestions) {
      tell(place, 'Looking for matches…');
      place.toggleAttribute('data-coming', true);
    }
    // Read before the wait: the person may choose another window meanwhile, and `searched` must
    // name the one that this answer belongs to.
    const { value: window } = days;
    asked += 1;
    const question = asked;
    // Suppose 3 days are asked for as question 1 and 7 days as question 2 before the first answer
    // is back. Then 1 is not 2, and the first answer is dropped. The same happens when another
    // statement has been chosen or the page has moved on.
    const isWanted = () => isCurrent() && statement() === id && question === asked;
    try {
      const path = `/bank/statements/${encodeURIComponent(id)}/suggestions?date_window_days=${window}`;
      const found = readSuggestions(await page.get(path));
      if (!isWanted()) return;
      suggestions = found;
      searched = window;
      draw();
    } catch (error) {
      // A late failure must not cover the result of a newer question.
      if (!isWanted()) return;
      // Without this, a later `redraw` would paint the old table over the error.
      suggestions = undefined;
      const problem: Phrase = ['Suggestions unavailable: {reason}', { reason: say(reasonOf(error)) }];
      place.innerHTML = html`<p class="report-error" role="alert">${inMarkup(problem)}</p>`;
    } finally {
      // An overtaken question leaves the mark in place, because the newer one is still on its way.
      if (question === asked) place.removeAttribute('data-coming');
    }
  }

  function draw(): void {
    // The lines that they name are still being read.
    if (suggestions?.length && matchable.lines.length === 0) return;
    // A pair is left out when its line or entry is no longer in the lists, as with an entry that
    // has nothing remaining since it was matched.
    const rows = (suggestions ?? []).flatMap(({ lineId, journalId, reason }) => {
      const line = matchable.lines.find(({ id }) => id === lineId);
      const posting = matchable.postings.find(({ id }) => id === journalId);
      return line && posting ? [{ id: lineId, line, posting, reason }] : [];
    });
    place.replaceChildren();
    if (rows.length > 0) suggestionTable(money).draw(place, { rows });
    else {
      // Goes by the window of the last answer, not by what the select shows now, since that may
      // have been changed since.
      const label = WINDOWS.find(([window]) => window === searched)?.[1] ?? '';
      const none = 'Nothing in your books has this very amount within {window}.';
      tell(place, [none, { window: say(label).toLowerCase() }]);
    }
  }

  days.addEventListener('change', () => {
    // The choice is kept even when no search follows. A new search starts only if something stands
    // in the place, be it a table, a message or an error; `ask` shows a failed request there
    // itself.
    keepWindow(days.value);
    if (place.hasChildNodes()) void ask();
  });

  return {
    ask,
    async askAgain() {
      if (suggestions) await ask();
    },
    redraw() {
      if (suggestions) draw();
    },
    clear() {
      suggestions = undefined;
      place.replaceChildren();
      place.removeAttribute('data-coming');
    },
    wasAsked: () => asked > 0,
    of: (lineId) => suggestions?.find((one) => one.lineId === lineId),
  };
}

/**
 * Worked out at each use, so that the window is read and written under the tenant of the moment.
 */
const windowKey = () => ownedKeys.bankWindow(globalThis.ZarlenTenantSession?.context()?.tenantId ?? '');
const keepWindow = (days: string) => browserPlatform().storage.local.write(windowKey(), days);
function keptWindow(): string {
  const kept = browserPlatform().storage.local.read(windowKey());
  return WINDOWS.find(([days]) => days === kept)?.[0] ?? USUAL_WINDOW;
}

interface Pair extends Pick<Suggestion, 'reason'> {
  /**
   * The id of the statement line, by which `of` finds the suggestion again.
   */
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

/**
 * The order of the two dates does not matter. Days that lie 259,200,000 ms apart, divided by
 * `DAY_MS`, give 3.
 */
function whyOf(reason: string, one: string, other: string): Phrase {
  if (reason === 'reference') return 'Same reference and amount';
  const days = Math.round(Math.abs(Date.parse(one) - Date.parse(other)) / DAY_MS);
  return ['Same amount, {days} day(s) apart', { days }];
}

/** The place of the suggestions, with the button that asks for them. */
export const suggestionsMarkup = () => html`<div class="toolbar">
    <label>${inMarkup('Dates may differ by')} <select data-window>${wordOptions(WINDOWS, keptWindow())}</select></label>
    ${safeHtml(actionButton('suggest', 'Suggest matches', { icon: 'search' }))}
  </div>
  <p class="muted">${inMarkup('Suggestions need the exact amount. Nothing is matched until you add a reason and press Match.')}</p>
  <div data-suggestions aria-live="polite"></div>`;
