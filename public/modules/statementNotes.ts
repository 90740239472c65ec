/*
 * The page on which the notes for a period are listed, written, excluded, printed and followed
 * through their history. Submitting the form sets `shown`, `show` reads the checklist for it, and
 * `draw` puts the notes both on the page and in `notes`, where the buttons' handlers find them by
 * key. After a saved change `show` runs again, so the cards and their revisions come anew from the
 * server. Loading, printing and exporting run through `attempt`, which tells their beginning and
 * their failure in the status line.
 */
import { actionButton, serveActions } from '../components/actions.ts';
import { wordOptions } from '../components/filters.ts';
import { keyFigure } from '../components/key-figures.ts';
import { definePage, fromServer } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { openRecordDialog } from '../components/record-dialog.ts';
import { openRecordView } from '../components/record-view.ts';
import { addStyle } from '../core/add-style.ts';
import { part } from '../core/part.ts';
import { inMarkup, ownText, type Phrase, tell } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';
import { refuse } from '../services/answers/answer-reading.ts';
import type { JournalFormat } from '../services/files/journal-export.ts';
import { addCalendarDays } from '../services/fiscal-date.ts';
import { confirmReviewedAction } from '../services/owned-confirmation.ts';
import { keepForm, tellUnfinished } from '../services/reviews/kept-form.ts';
import { codeOf, reasonOf } from '../shared/reason-of.ts';
import { keepsBooks } from '../shared/roles.ts';
import look from '../styles/statement-notes.css';
import { type Checklist, type ListedNote, readChecklist, readHistory } from './statement-notes/checklist.ts';
import { openDesignations } from './statement-notes/designations.ts';
import { noteCard, wordingMarkup } from './statement-notes/note-card.ts';
import { exportJournals, printStatements } from './statement-notes/outputs.ts';
import { keyOfWording } from './statement-notes/wording-key.ts';

const PATH = '/reports/statement-notes';

/**
 * Each name is at once the name of an input, the argument of `field` and a key of the query sent
 * to the server.
 */
const PERIODS = [
  ['from', 'This period starts'],
  ['to', 'This period ends'],
  ['compare_from', 'Comparative period starts'],
  ['compare_to', 'Comparative period ends'],
] as const;

/**
 * The compiler checks each first value against JournalFormat; the export handler relies on that
 * when it casts the chosen option.
 */
const FORMATS = [
  ['quickbooks', 'QuickBooks Online (CSV)'],
  ['xero', 'Xero manual journals (CSV)'],
  ['excel', 'Excel workbook (.xlsx)'],
] as const satisfies readonly (readonly [JournalFormat, string])[];

type Tone = 'ok' | 'bad';

/** Which notes the statements of a period need, what they still lack, and who wrote them. It approves nothing. */
export const statementNotesPage = definePage(async (page) => {
  const { root } = page;
  addStyle(look);
  root.innerHTML = pageMarkup();
  // These are looked up in the markup set just before, so the order matters. Later drawing
  // replaces only what is inside `output`, and the form and the status line stay the same
  // elements.
  const [form, output, status] = [
    part<HTMLFormElement>(root, '[data-period]'),
    part(root, '[data-notes]'),
    part(root, '[data-status]'),
  ];
  const field = (name: string) => part<HTMLInputElement>(form, `[name="${name}"]`);
  // Decides only which buttons the cards get.
  const mayWrite = keepsBooks(roleOf());
  /** The period that is shown, whatever stands in the fields by now. */
  let shown: { readonly from: string; readonly to: string; readonly query: string } | undefined;
  // The notes as they were last drawn; empty until a checklist has been read.
  let notes: readonly ListedNote[] = [];

  // Without a tone the attribute is emptied, so the colour of an earlier message doesn't stay on
  // the next one.
  function report(phrase: Phrase, tone?: Tone): void {
    tell(status, phrase);
    status.dataset.tone = tone ?? '';
  }

  // An error ends here as a sentence, or in silence once the page has been left. The promise
  // doesn't reject, so awaiting it doesn't tell whether the work succeeded. What to say after a
  // success is left to `work`.
  async function attempt(beginning: Phrase, work: () => Promise<unknown>): Promise<void> {
    report(beginning);
    try {
      await work();
    } catch (error) {
      if (page.active()) report(reasonOf(error), 'bad');
    }
  }

  // Printing calls this as well, with the checklist that went to paper, so page and paper show the
  // same notes.
  function draw(checklist: Checklist): void {
    const { summary, ready_for_review: isReady } = checklist;
    notes = checklist.notes;
    output.innerHTML = summaryMarkup(checklist) + notes.map((note, at) => noteCard(note, at, mayWrite)).join('');
    if (isReady) {
      report(
        'Every required note is covered. The notes are ready for the accountant’s review; they are not approved.',
        'ok',
      );
      return;
    }
    const { missing, with_issues: issues, required } = summary;
    report(
      [
        '{missing} missing, {issues} with a problem, of {required} required notes. Not ready for review yet.',
        { missing, issues, required },
      ],
      'bad',
    );
  }

  const show = () =>
    attempt('Loading…', async () => {
      // The object itself is remembered, not its dates: each submit makes a new one, so `asked ===
      // shown` fails after any later submit. A slow answer for one period can't be drawn over the
      // next.
      const asked = shown;
      const read = page.get(`${PATH}?${asked?.query}`).then(readChecklist);
      // After a failure the notes of the former period mustn't stay under the new dates, so they
      // are removed, unless a newer request is already under way. The error is thrown on for
      // `attempt` to report.
      const checklist = await read.catch((error) => {
        if (page.active() && asked === shown) output.replaceChildren();
        throw error;
      });
      if (asked === shown) draw(checklist);
    });

  field('from').addEventListener('change', () => {
    const { value } = field('from');
    // Clearing the date also fires this event, and there is nothing to work out from ''.
    if (!value) return;
    // The day before, and the same day a year earlier; a year without 29 February has 1 March.
    const yearBefore = `${String(Number(value.slice(0, 4)) - 1).padStart(4, '0')}${value.slice(4)}`;
    // From 2025-07-01 the comparative period ends on 2025-06-30 and starts on 2024-07-01. The
    // second call passes no number of days: it is there for dates like 2023-02-29, which a leap
    // day leads to.
    for (const [name, day] of [
      ['compare_to', addCalendarDays(value, -1)],
      ['compare_from', addCalendarDays(yearBefore)],
    ] as const) {
      // What already stands in a field is kept. That includes days filled in here before, so a
      // second change of the start doesn't move them.
      if (field(name).value) continue;
      field(name).value = day;
      // Setting a value from code fires no event, so one is sent by hand for whatever listens to
      // the field.
      field(name).dispatchEvent(new Event('input'));
    }
  });
  form.addEventListener('submit', (event) => {
    // Otherwise the browser would send the form itself and load the page again.
    event.preventDefault();
    // Gives from, to, compare_from and compare_to, in the order of PERIODS.
    const days = PERIODS.map(([name]) => [name, field(name).value]);
    shown = { from: field('from').value, to: field('to').value, query: String(new URLSearchParams(days)) };
    // Needs no handler for a failure, as `attempt` catches it.
    void show();
  });

  const noteOf = (key: string) => notes.find((one) => one.key === key) ?? refuse('There is no such note.');

  // One editor for two things: the wording of a note and the reason why it doesn't apply. `state`
  // is what the note will be once saved, `now` is what it is when the editor opens.
  async function openEditor(key: string, state: 'entered' | 'not_applicable'): Promise<void> {
    const { title, entry, state: now, ...known } = noteOf(key);
    // Changes twice at most before a save succeeds: when a draft is taken up again, and after a
    // conflict. `send` reads it afresh at each call.
    let { revision } = known;
    const dialog = page.dialog();
    // Period, note and state together name the draft, so a commentary and a reason, or the same
    // note in two periods, don't share one.
    const draft = await keepForm<number>('statement-note-form', {
      of: [shown?.from, shown?.to, key, state].join(' '),
      isSent: false,
      // The draft remembers the revision its writer started from. One begun at revision 3 is still
      // sent with 3 when the note has reached 5, so the server can answer that the note has
      // changed.
      lines: () => [revision],
    });
    // The draft was awaited, and the dialog may have been closed in the meantime.
    dialog.assertActive();
    // What was written to an earlier wording doesn't take the place of one that its writer hasn't seen.
    revision = draft.before?.lines[0] ?? revision;
    const isReason = state === 'not_applicable';
    const label = isReason ? 'Why it does not apply' : now === 'generated' ? 'Commentary' : 'Note';
    // Each state starts from its own words: a reason isn't offered as the text of the note, nor
    // the other way round.
    const text = isReason ? entry?.reason : entry?.body;
    const [rows, most] = isReason ? [3, 1000] : [10, 20_000];
    // Fixed when the editor opens, so every attempt to save goes to the same period.
    const period = { from: shown?.from, to: shown?.to };
    const keyOf = keyOfWording();
    const send = (wording: object) => {
      // Built at each call because the revision may have moved. A different revision makes a
      // different body, and so a new key; an unchanged retry keeps the old one.
      const body = { ...period, note_key: key, expected_revision: revision, state, ...wording };
      return page.postOnce(PATH, body, keyOf(body));
    };
    const form = openRecordDialog(dialog, {
      isNew: false,
      title,
      draft,
      fields: html`<label class="f">${inMarkup(label)}<textarea name="text" rows="${rows}" maxlength="${most}" dir="auto" required>${text ?? ''}</textarea></label>`,
      submit: 'Save revision',
      bodyOf(typed) {
        const written = String(typed.get('text'));
        // Trimmed only for this test; spaces and line breaks are sent as they were written.
        if (!written.trim()) refuse('Write something first.');
        return isReason ? { reason: written } : { body: written };
      },
      async save(wording) {
        try {
          await send(wording);
        } catch (error) {
          // Only a changed note is dealt with here; any other error goes straight back to the
          // dialog.
          if (codeOf(error) !== 'RECORD_CHANGED') throw error;
          // Reads the checklist again, so that noteOf finds the wording that has come in meanwhile
          // and not the one the editor opened with.
          await show();
          const latest = noteOf(key);
          // It was saved before, and its answer got lost.
          if (Object.values(wording)[0] === (isReason ? latest.entry?.reason : latest.entry?.body)) return;
          const replaces = await confirmReviewedAction(page.active, {
            title: 'This note was changed meanwhile',
            message: [
              'It now says: {text} Yours can take its place; the history keeps both.',
              { text: latest.entry?.body ?? latest.entry?.reason ?? '—' },
            ],
            confirmText: 'Save mine',
          });
          // Moved on before the answer is looked at: even after a refusal, the next save builds on
          // the wording that was just shown. If the editor had 4 and the note is at 6, the second
          // send expects 6.
          revision = latest.revision;
          // Declining throws the conflict on, so the save counts as failed and isn't reported as
          // done.
          if (!replaces) throw error;
          await send(wording);
        }
      },
      saved: 'Note saved',
      changed: show,
    });
    if (draft.before) tellUnfinished(form, title);
  }

  serveActions(page, root, {
    write: (key) => openEditor(key, 'entered'),
    exclude: (key) => openEditor(key, 'not_applicable'),
    // The button is drawn only for a note with a schedule_from, so String changes nothing but the
    // type.
    choose: (key) => openDesignations(page, String(noteOf(key).schedule_from), show),
    async history(key) {
      // The defaults are there for the compiler: a history button stands on a card, and cards are
      // drawn only once a period is shown.
      const { from = '', to = '' } = shown ?? {};
      const dialog = page.dialog();
      const query = new URLSearchParams({ from, to, note_key: key });
      const { title, revisions } = readHistory(await dialog.get(`${PATH}/history?${query}`));
      openRecordView(dialog, {
        title,
        draw(body) {
          body.innerHTML = revisions.map(wordingMarkup).join('');
        },
      });
    },
    print: () =>
      attempt('Preparing the document…', async () => {
        // The notes were read again for the paper. Drawing them also replaces the message about
        // preparing with the state of the checklist.
        if (shown) draw(await printStatements(page, shown.query));
      }),
    export() {
      // Taken from the fields and not from `shown`, so journals can be exported without showing
      // the notes first. The button doesn't submit the form, so the browser's check of required
      // fields doesn't run and the next line takes its place.
      const [from, to] = [field('from').value, field('to').value];
      if (!from || !to) return report('Choose the period to export first.', 'bad');
      return attempt('Preparing the journal export…', async () => {
        const format = part<HTMLSelectElement>(form, '[data-journal-format]').value as JournalFormat;
        const said = await exportJournals(page, { from, to }, format);
        // A plain string means that no file was written; a sentence with figures is the success.
        report(said, typeof said === 'string' ? undefined : 'ok');
      });
    },
  });
}, fromServer);

function roleOf(): string {
  // The session's context comes first, then the global value; without either there is no role.
  const { role } = globalThis.ZarlenTenantSession?.context() ?? globalThis.__ZARLEN_ME__ ?? {};
  // An absent role becomes '' and not the word 'undefined'.
  return String(role ?? '');
}

/**
 * Drawn once, with the block for the notes left empty. The status line has the role `status`, so
 * screen readers announce what is written there.
 */
function pageMarkup(): string {
  const head = pageHead({
    title: 'Notes to the financial statements',
    about:
      'Accounting and Financial Reporting Standard for Small-Sized Entities (ICAP). A checklist for the accountant’s review: it never approves the statements.',
  });
  const days = PERIODS.map(
    ([name, label]) => html`<label class="f">${inMarkup(label)}<input type="date" name="${name}" required></label>`,
  );
  return html`${safeHtml(head)}
    <form class="card notes-period" data-period data-no-draft>
      ${safeHtml(days.join(''))}
      <button type="submit" class="btn btn--primary">${inMarkup('Show the notes')}</button>
      <label class="f">${inMarkup('Journal file for your accountant')}
        <select name="journal_format" data-journal-format>${wordOptions(FORMATS, 'quickbooks')}</select></label>
      <button type="button" class="btn" data-act="export" data-journal-export>${inMarkup('Export journals for your accountant')}</button>
    </form>
    <p class="notes-status" role="status" data-status></p>
    <div data-notes></div>`;
}

function summaryMarkup({ summary, issues, standard, review_digest, ready_for_review }: Checklist): string {
  const tiles =
    keyFigure('From the books', String(summary.generated)) +
    keyFigure('Written', String(summary.entered)) +
    keyFigure('Not applicable', String(summary.not_applicable)) +
    keyFigure('Missing', String(summary.missing));
  // An unfinished checklist can be printed too; the button then says that it is a draft.
  const print = ready_for_review ? 'Print statements and notes' : 'Print draft statements and notes';
  return html`<section class="card">
    <div class="kpis">${safeHtml(tiles)}</div>
    ${safeHtml(issues.map((issue) => html`<p class="report-error">${inMarkup(issue)}</p>`).join(''))}
    <p class="muted">${inMarkup('Not covered yet: the Companies Act 2017 Fifth Schedule items. The reviewing accountant checks these separately.')}</p>
    <p>${inMarkup(standard.confirmation)}</p>
    <p class="muted notes-digest">${inMarkup('Statements digest:')} ${ownText(review_digest)}</p>
    ${safeHtml(actionButton('print', print, { icon: 'printer' }))}
  </section>`;
}
