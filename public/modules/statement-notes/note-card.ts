/*
 * Builds the markup of a note's card: its title and state, its problems, what stands in it and its
 * buttons. State and source decide between text from the books, somebody's own wording and a
 * prompt for what is missing. Nothing is fetched or changed here; the buttons only name actions,
 * and the page that draws the cards carries them out. The wording and the revision line are also
 * used by the windows for history and designations.
 */
import { rowAction } from '../../components/actions.ts';
import { type BadgeTone, badge } from '../../core/badge.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { cellText, columnWords, noteTitle } from '../../services/papers/statement-notes.ts';
import type { ScheduleLine } from '../../services/papers/statement-package.ts';
import type { ListedNote, NoteRevision } from './checklist.ts';

/** One note with what stands in it, and the buttons for what may be done with it. */

const STATES: Readonly<Record<ListedNote['state'], readonly [string, BadgeTone]>> = {
  generated: ['From the books', 'ok'],
  entered: ['Written', 'ok'],
  not_applicable: ['Not applicable', 'plain'],
  missing: ['Missing', 'warn'],
};

/** Who is chosen for a schedule that the books can't tell by themselves. */
const CHOICES: Readonly<Partial<Record<string, string>>> = {
  finance_cost: 'Choose finance cost accounts',
  provision: 'Choose provision accounts',
  defined_contribution: 'Choose plan expense accounts',
  related_party: 'Choose related parties',
};

/**
 * Decides only whether a cell gets the class for numbers. 1200, -15.50 and (300.00) match; 1,200
 * and 2025-01-31 don't.
 */
const AMOUNT = /^\(?-?\d+(?:\.\d+)?\)?$/;

/**
 * `at` is the note's place in the list, counted from 0. `mayWrite` affects the buttons alone: the
 * content is the same for everybody.
 */
export function noteCard(note: ListedNote, at: number, mayWrite: boolean): string {
  const [state, tone] = STATES[note.state];
  const buttons = buttonsOf(note, mayWrite);
  return html`<section class="card" data-record="${note.key}" data-state="${note.state}">
    <div class="card__head"><h2>${noteTitle(note, at)}</h2>${badge(state, tone)}</div>
    <p class="muted">${inMarkup('Paragraphs')} ${inMarkup(note.paragraphs)}</p>
    ${safeHtml(note.issues.map((issue) => html`<p class="report-error">${inMarkup(issue)}</p>`).join(''))}
    ${safeHtml(contentOf(note))}
    ${safeHtml(buttons && html`<div class="toolbar">${safeHtml(buttons)}</div>`)}
  </section>`;
}

function contentOf({ title, state, content, entry, revision, prompt }: ListedNote): string {
  // The entry has no revision or state of its own, so both come from the note. Commentary on a
  // note from the books is passed on as 'entered'; with 'generated', wordingMarkup would show the
  // reason instead of the body.
  const written = entry ? wordingMarkup({ ...entry, revision, state: state === 'generated' ? 'entered' : state }) : '';
  if (state === 'missing') return prompt ? html`<p class="muted">${inMarkup(prompt)}</p>` : '';
  if (state !== 'generated') return written;
  const text = content?.text ? html`<p>${inMarkup(content.text)}</p>` : '';
  const schedule = content?.lines?.length ? scheduleMarkup(title, content.lines) : '';
  // An entry without a body gets no heading, so the word Commentary doesn't stand over nothing.
  return text + schedule + (entry?.body ? html`<h3>${inMarkup('Commentary')}</h3>${safeHtml(written)}` : '');
}

/** What somebody wrote, and who it was. */
export function wordingMarkup(entry: NoteRevision): string {
  const isWritten = entry.state === 'entered';
  const reason = safeHtml(isWritten ? '' : html`${inMarkup('Not applicable:')} `);
  return html`<p>${reason}<span class="written-text" dir="auto" data-no-i18n>${isWritten ? entry.body : entry.reason}</span></p>
    <p class="muted">${revisionLine(entry)}</p>`;
}

/**
 * Asks for three fields only, so a designation fits as well as a revision. The first ten
 * characters of the time are its day: 2025-03-09T08:15:00Z gives 2025-03-09. An empty name is
 * replaced just like an absent one.
 */
export const revisionLine = ({
  revision,
  created_by_name: name,
  created_at,
}: Pick<NoteRevision, 'revision' | 'created_by_name' | 'created_at'>) =>
  inMarkup([
    'Revision {revision} · {name} · {day}',
    { revision, name: name || say('a team member'), day: created_at.slice(0, 10) },
  ]);

function buttonsOf(note: ListedNote, mayWrite: boolean): string {
  const { source, state, entry, revision, schedule_from: role } = note;
  // Source and state are different things: a note whose state is 'generated' can still take
  // commentary if its source is another one. With this source there is no button at all, not even
  // for the history.
  if (source === 'generated') return '';
  // The button for 'Not applicable' belongs to the second branch only, so a note drawn from the
  // books can't be excluded here.
  const write =
    state === 'generated'
      ? rowAction('write', entry?.body ? 'Revise commentary' : 'Write commentary')
      : rowAction('write', state === 'missing' ? 'Write this note' : 'Revise') +
        (note.may_be_not_applicable ? rowAction('exclude', 'Not applicable') : '');
  // Needs a role and also words for it in CHOICES; a role that isn't listed there gets no button.
  const choice = role && CHOICES[role];
  const own = mayWrite ? write + (choice ? rowAction('choose', choice) : '') : '';
  // The history is open to those who may not write, as soon as there is a first revision.
  return own + (revision > 0 ? rowAction('history', 'History') : '');
}

/** A schedule has as many columns as its kind of note needs; a phone shows each of its lines as a card. */
function scheduleMarkup(title: string, lines: readonly ScheduleLine[]): string {
  // The first line sets the columns and their order for the whole table, so the lines are expected
  // to share their keys.
  const keys = Object.keys(lines[0] ?? {});
  // A heading takes its alignment from the value in the first line, each cell from its own value.
  const look = (value: unknown) => (AMOUNT.test(String(value)) ? 'num' : '');
  const head = keys.map(
    (key) => html`<th scope="col" class="${look(lines[0]?.[key])}">${inMarkup(columnWords(key))}</th>`,
  );
  // The column's words are repeated in every cell for the card layout. They are hidden from screen
  // readers, which have the table heading.
  const cell = (line: ScheduleLine, key: string) =>
    html`<td class="${look(line[key])}"><span class="report-cell-label" aria-hidden="true">${inMarkup(columnWords(key))}</span> ${ownText(cellText(line[key], key))}</td>`;
  const rows = lines.map((line) => html`<tr>${safeHtml(keys.map((key) => cell(line, key)).join(''))}</tr>`);
  return html`<div class="table-wrap" data-columns="${head.length}" role="region" tabindex="0" aria-label="${say(title)}">
    <table class="table mobile-report-table">
      <thead><tr>${safeHtml(head.join(''))}</tr></thead><tbody>${safeHtml(rows.join(''))}</tbody>
    </table>
  </div>`;
}
