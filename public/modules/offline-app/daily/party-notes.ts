/*
 * Opens the saved notes of one customer or supplier in a review sheet, and saves them without
 * silently replacing what somebody else wrote. Opening reads the notes from the server and keeps a
 * review with the text that was seen. Saving works on that same review: it reads the notes again,
 * writes only if they are still as seen, and reads once more to confirm. A text whose outcome is
 * unknown stays held in the review, so that the next press sends it unchanged.
 */
import { html, safeHtml } from '../../../core/markup.ts';
import { personsPlace } from '../../../core/persons-place.ts';
import { inMarkup, ownText, say, tell } from '../../../core/phrases.ts';
import { refuse } from '../../../services/answers/answer-reading.ts';
import { partyContext } from '../../../services/parties/party-context.ts';
import { definiteRefusal } from '../../../shared/api-error.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';
import type { ReviewSheet } from './message-sheet.ts';

/** What the business writes down about a customer or supplier. The server keeps it, and several people edit it. */
interface NotesReview {
  readonly sheet: ReviewSheet;
  /** Reads the notes as the server has them now. */
  read(): Promise<string>;
  write(notes: string): Promise<string>;
  /** The notes that the person has seen. */
  seen: string;
  /** What was sent and isn't confirmed: a retry sends the very same. */
  held: string | null;
  isBusy: boolean;
}

const CHANGED =
  'Somebody else has changed these notes. Theirs stand below: add to yours what should stay, then save again.';

export function installPartyNotes(shell: Shell): Record<string, never> {
  const { $, dailyButton } = shell;
  // Set once the notes are drawn, and replaced at the next opening. It outlives its sheet, so
  // saving first compares that sheet with the one now open.
  let review: NotesReview | undefined;

  async function dailyOpenPartyNotes(key: string): Promise<void> {
    const { party, isSupplier = false } = shell.dailyParty(key) ?? {};
    if (!isOnServer(party)) return;
    const place = personsPlace();
    const loading = 'Loading saved notes…';
    const offline = 'Connect and sign in to read saved notes.';
    const sheet = shell.dailyOpenShareReview('Party notes', [], loading);
    const path = `/parties/${encodeURIComponent(party.uid)}`;
    // Missing notes become an empty text, so that later comparisons are between strings.
    const notesOf = (answer: unknown) => partyContext.profile(answer, party.uid, isSupplier).notes ?? '';
    await shell.fillFromServer(sheet.body, {
      offline,
      signedOut: offline,
      loading,
      failed: 'Could not load notes',
      async read(server) {
        const read = async () => notesOf(await server.get(path));
        const write = async (notes: string) => notesOf(await server.put(path, { notes }));
        // What is read here is both shown in the field and kept as `seen`, the base for the first
        // save.
        return { sheet, read, write, seen: await read(), held: null, isBusy: false };
      },
      draw(opened: NotesReview, host) {
        review = opened;
        host.innerHTML = html`<div class="fld">
          <label for="dailyPartyNoteText">${inMarkup('Notes for')} <b>${ownText(party.n)}</b></label>
          <textarea id="dailyPartyNoteText" rows="7" maxlength="5000" dir="auto">${opened.seen}</textarea>
        </div>
        <div data-other-notes></div>
        <p class="daily-note">${inMarkup('These notes are saved with this party’s profile.')}</p>
        <div class="answers">${dailyButton('Save notes', 'party-note-save')}</div>`;
      },
    });
    place.leadTo($('#dailyPartyNoteText'));
  }

  async function dailySavePartyNotes(): Promise<void> {
    const open = review;
    const text = $<HTMLTextAreaElement>('#dailyPartyNoteText');
    const button = $('[data-daily="party-note-save"]');
    if (!open || !text || open.isBusy || shell.openReview() !== open.sheet) return;
    const { sheet } = open;
    if (!sheet.canWrite()) return sheet.tell('Connect and sign in to save notes.', true);

    // Only null means that nothing is held: notes that were cleared are an empty text, and are
    // kept for a retry too.
    open.held ??= text.value;
    open.isBusy = true;
    text.disabled = true;
    try {
      const isSaved = await save(open, open.held);
      // The sheet may have closed during the requests. Then nothing more is told, but the
      // `finally` block still runs.
      if (!sheet.active()) return;
      open.held = null;
      if (isSaved) {
        globalThis.ZarlenDismissal?.markClean(sheet.element);
        sheet.tell('Notes saved.');
      } else sheet.tell(CHANGED, true);
      // After a conflict `save` has already put the other person's text in `seen`.
      showOthers(isSaved ? '' : open.seen);
    } catch (error) {
      // What was refused may be written otherwise. What got no answer may stand there already.
      if (definiteRefusal(error)) open.held = null;
      // The sentences below add their own full stop, so one at the end of the reason is dropped.
      const reason = say(reasonOf(error)).replace(/[.۔]$/, '');
      sheet.tell(
        open.held === null
          ? ['Notes not saved: {reason}', { reason }]
          : ['It isn’t known whether the notes were saved: {reason}. Save the same text again.', { reason }],
        true,
      );
    } finally {
      open.isBusy = false;
      // The field stays locked while a text is held, so what is shown is what a retry sends.
      text.disabled = open.held !== null;
      tell(button, open.held === null ? 'Save notes' : 'Save the notes again');
    }
  }

  /** False when somebody else has written meanwhile: their words are what the person sees next. */
  async function save(open: NotesReview, notes: string): Promise<boolean> {
    // Say "A" was seen and "B" is being saved. If the server has "A", "B" is written. If it has
    // "B", an earlier try arrived and nothing is written again. If it has "C", that becomes `seen`
    // and nothing is written; the next save then passes, unless the notes changed once more.
    const now = await open.read();
    if (now !== notes && now !== open.seen) {
      open.seen = now;
      return false;
    }
    // Checked again, because the right to write may have ended during the read.
    if (!open.sheet.canWrite()) refuse('The notes review changed');
    if (now !== notes) await open.write(notes);
    if ((await open.read()) !== notes) refuse('Saved notes were not confirmed');
    open.seen = notes;
    return true;
  }

  function showOthers(notes: string): void {
    const place = $('[data-other-notes]');
    if (place)
      place.innerHTML =
        notes && html`<blockquote class="note" dir="auto" data-no-i18n>${safeHtml(lines(notes))}</blockquote>`;
  }

  Object.assign(shell.DAILY_ACTIONS_STATE, {
    'party-notes': dailyOpenPartyNotes,
    'party-note-save': dailySavePartyNotes,
  } satisfies DailyActions);

  return {};
}

/**
 * Each line is made into markup before the joining, so the breaks between them aren't treated as
 * text.
 */
const lines = (text: string) =>
  text
    .split('\n')
    .map((line) => html`${line}`)
    .join('<br>');
