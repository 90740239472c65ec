/*
 * Opens a dialog in which text for one field is dictated or typed, and writes it into the field
 * only when it is applied. `begin` starts a capture whose reports reach the dialog through
 * `follow`, and `applyWords` lets `valueFor` check the text before it is written. The counter
 * `turn` ties reports to the capture they came from, so that late ones are ignored after a stop or
 * a new start. The signal of the dialog's `box` ends the capture, the page listener and the
 * observer when the dialog goes. `opened` remembers the last dialog, so that opening another
 * closes it first.
 */
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup, type Phrase, tell } from '../../core/phrases.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { urduOrEnglish } from '../../shared/languages.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { plainNumber } from '../../shared/search-text.ts';
import type { StopCapture, TypedField, VoiceInput, VoiceReport } from '../../shared/voice-services.ts';
import { type OwnedDialog, openOwnedDialog } from '../dialogs/owned-dialog.ts';

const REVIEW = 'Review the text before applying it.';

/** The dialog in which one field is spoken, read and corrected before anything is written into it. */
export function createVoiceReview({ page }: Platform, capture: VoiceInput['capture']): VoiceInput['open'] {
  let opened: { readonly field: TypedField; close(): void } | undefined;

  return function open(field, label, { title = 'Voice input', apply = 'Apply to field' } = {}) {
    opened?.close();
    const dialog = document.createElement('dialog');
    dialog.className = 'voice-review overlay__panel overlay__panel--small';
    dialog.setAttribute('aria-labelledby', 'voiceReviewTitle');
    // Words that aren't applied are nothing that would be lost.
    dialog.dataset.noDraft = '';
    dialog.dataset.noVoice = '';
    dialog.innerHTML = markup(label, title, apply);
    // The cast hides a missing element, so the ids used here have to match those in `markup`.
    const part = <Kind extends HTMLElement>(id: string) => dialog.querySelector(`#${id}`) as Kind;
    const [start, stop] = [part<HTMLButtonElement>('voiceStart'), part<HTMLButtonElement>('voiceStop')];
    const [words, language] = [part<HTMLTextAreaElement>('voiceTranscript'), part<HTMLSelectElement>('voiceLanguage')];
    const status = part('voiceStatus');
    words.value = field.value;
    // The result has to equal one of the option values in `markup`, "en-PK" or "ur-PK"; otherwise
    // the select would show no choice.
    language.value = `${urduOrEnglish(document.documentElement.lang)}-PK`;

    /** Rises when what is still heard counts no more. */
    let turn = 0;
    let running: StopCapture | undefined;

    // Brings the buttons back to idle and tells why. A disabled button can't keep the focus, so it
    // is moved from stop to start, which has to be enabled by then.
    function rest(...told: readonly Phrase[]): void {
      const hadFocus = document.activeElement === stop;
      running = undefined;
      start.disabled = false;
      stop.disabled = true;
      if (hadFocus) start.focus();
      tell(status, ...told);
    }

    function end(): void {
      // Raised before the capture is ended, so that anything it still reports while ending is
      // already out of date.
      turn += 1;
      running?.();
      running = undefined;
    }

    function interrupt(): void {
      // The stop button doubles as the mark that a capture is running. Without this test, hiding
      // the page would announce "Stopped" although nobody was speaking.
      if (stop.disabled) return;
      end();
      rest('Stopped. Review the text or type.');
    }

    function begin(): void {
      // Ends an earlier capture first and only then notes the turn. From turn 0 this capture gets
      // turn 1; a stop raises it to 2, and what capture 1 still reports is dropped.
      end();
      const mine = turn;
      start.disabled = true;
      stop.disabled = false;
      // The start button was just disabled, so the focus moves to the button that can be used
      // next. `rest` moves it back.
      stop.focus();
      tell(status, 'Starting…');
      const started = capture(language.value, (...report) => {
        if (turn === mine && !box.signal.aborted) follow(...report);
      });
      // If the microphone was refused, the recording has ended before this line.
      if (!stop.disabled) running = started;
    }

    const follow: VoiceReport = (kind, value) => {
      const text = String(value ?? '');
      if (kind === 'checking' || kind === 'processing') tell(status, text);
      else if (kind === 'requesting') tell(status, 'Requesting microphone permission…');
      else if (kind === 'listening') tell(status, 'Recording…');
      else if (kind === 'text' || kind === 'heard') {
        // Both kinds replace the whole text, corrections included. 'text' is interim and leaves
        // the capture running, while 'heard' is final and frees the buttons.
        words.value = text;
        if (kind === 'heard') rest(REVIEW);
        else tell(status, REVIEW);
      } else if (kind === 'nothing') rest(text, 'Try again or type.');
      else if (kind === 'error') rest(text);
    };

    // `valueFor` and the state of the field give three outcomes. Null means that the field can't
    // be written any more, so the dialog closes without a change. Undefined means that the words
    // don't fit, so the dialog stays open for a correction. A text, even an empty one, is written.
    function applyWords(): void {
      const isWritable = field.isConnected && !field.disabled && !field.readOnly;
      const value = isWritable ? valueFor(field, words.value) : null;
      if (value === undefined) {
        tell(
          status,
          field.type === 'date'
            ? 'Review the date as YYYY-MM-DD before applying it.'
            : 'Review the amount as digits with a decimal point before applying it.',
        );
        words.focus();
        return;
      }
      if (value !== null) {
        field.value = value;
        // Setting `value` in code fires no events. They are sent by hand and bubble, so that
        // listeners on the form notice the change as if it were typed.
        for (const event of ['input', 'change']) field.dispatchEvent(new Event(event, { bubbles: true }));
      }
      box.close();
    }

    // Whoever closes a layer gives the focus back to where it was, and that is the field, not its microphone.
    field.focus({ preventScroll: true });
    // The functions above use `box` before its declaration. That works because they run only on
    // later events, when it has its value.
    const box: OwnedDialog = openOwnedDialog(page, dialog, { owner: businessOwner(), invoker: field });
    const { signal } = box;
    signal.addEventListener('abort', end);
    opened = { field, close: box.close };
    start.addEventListener('click', begin);
    stop.addEventListener('click', interrupt);
    part('voiceApply').addEventListener('click', applyWords);
    part('voiceCancel').addEventListener('click', box.close);
    // Listening ends when the page goes to the background. The words heard so far stay in the text
    // area.
    listen(page, 'visibilitychange', () => page.document.visibilityState === 'hidden' && interrupt(), { signal });
    // The page may draw the field anew, or take it away, while somebody speaks.
    const watcher = new MutationObserver(() => field.isConnected || box.close());
    watcher.observe(document.body, { subtree: true, childList: true });
    // An observer isn't tied to a signal, so it would go on watching the whole page after the
    // dialog is gone.
    signal.addEventListener('abort', () => watcher.disconnect());
  };
}

const markup = (label: string, title: string, apply: string) => html`<div class="dialog">
  <h2 id="voiceReviewTitle">${inMarkup(title)}</h2>
  <p id="voiceFieldLabel"><b data-no-i18n>${label}</b></p>
  ${note(
    'What you say may be sent to the maker of your phone or browser to be written down. Check the words. You can always type.',
  )}
  <label class="f">${inMarkup('Language')}<select id="voiceLanguage">
    <option value="en-PK" data-i18n="English">English</option><option value="ur-PK" lang="ur" data-no-i18n>اردو</option>
  </select></label>
  <div class="voice-ways">
    <button type="button" class="btn btn--secondary" id="voiceStart" autofocus>${inMarkup('Start listening')}</button>
    <button type="button" class="btn" id="voiceStop" disabled>${inMarkup('Stop')}</button>
  </div>
  <p id="voiceStatus" role="status" aria-live="polite">${inMarkup('Ready')}</p>
  <label class="f">${inMarkup('Review text')}<textarea id="voiceTranscript" rows="4" dir="auto"></textarea></label>
  ${note('For amounts, check the digits and decimal point. The form validates the value when you save.')}
  <div class="dialog__actions">
    <button type="button" class="btn" id="voiceCancel">${inMarkup('Cancel')}</button>
    <button type="button" class="btn btn--primary" id="voiceApply">${inMarkup(apply)}</button>
  </div>
</div>`;

const note = (text: string) => safeHtml(html`<p class="muted">${inMarkup(text)}</p>`);

const DAY = /^\d{4}-\d{2}-\d{2}$/;
/**
 * Commas are allowed only as groups of three: "1,250.50" passes, but "12,50" doesn't, because it
 * could mean 12.50 or 1250. Digits must stand on both sides of a decimal point.
 */
const AMOUNT = /^[+-]?(?:\d+|\d{1,3}(?:,\d{3})+)(?:\.\d+)?$/;

/** What the field takes for these words; undefined where it would take something else than was said. */
function valueFor(field: TypedField, words: string): string | undefined {
  const isDay = field.type === 'date';
  // Fields that are neither a date, a number nor decimal input take the words as they are.
  if (!isDay && field.type !== 'number' && field.inputMode !== 'decimal') return words;
  const text = plainNumber(words).trim();
  // A leading plus and the commas go, a minus stays: "+1,250.50" becomes "1250.50".
  if (!isDay) return AMOUNT.test(text) ? text.replace(/^\+|,/g, '') : undefined;
  const midnight = new Date(`${text}T00:00:00Z`);
  // The shape alone would let "2025-02-30" through. Such a day is either invalid or rolls over
  // into March, and then the date written back no longer starts with the text. The test for NaN
  // has to come first, because `toISOString` throws on an invalid date.
  const isReal = DAY.test(text) && !Number.isNaN(midnight.getTime()) && midnight.toISOString().startsWith(text);
  return isReal ? text : undefined;
}
