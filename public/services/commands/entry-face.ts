/*
 * Draws the box from one block of markup and hands out its elements, with methods that show how
 * the work goes. Stages and progress share one status line, while problems have a line of their
 * own. The stage also stands on the host as a data attribute. The other modules keep the elements
 * they were given, so drawing into the host again leaves them with detached ones.
 */
import { LONGEST_INSTRUCTION } from '../../../packages/shared/text-lengths.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup, type Phrase, say, tell } from '../../core/phrases.ts';
import { icons } from '../shell-assets/icons.ts';
import { LARGEST_AUDIO } from './voice-recorder.ts';

/**
 * The keys are also the values written on the host. The value 'progress' is not among them, as
 * showProgress brings its own text.
 */
const STAGES = {
  ready: 'Tap to record',
  recording: 'Recording',
  speech: 'Processing speech',
  transcript: 'Transcript ready',
  review: 'Reading',
  confirm: 'Ready to confirm',
} as const;

/**
 * Follows from the table, so a stage can't be added without its text.
 */
export type EntryStage = keyof typeof STAGES;

/** The parts of the box in which an entry is described, and what they say. */
export type EntryFace = ReturnType<typeof drawEntryFace>;

export function drawEntryFace(host: HTMLElement) {
  host.innerHTML = BOX;
  // Looks inside the host, not the whole page. The cast hides a missing id, which would give null,
  // so an id has to change here and in the markup together.
  const part = <Kind extends HTMLElement>(id: string) => host.querySelector(`#${id}`) as Kind;
  const language = part<HTMLSelectElement>('aiLanguage');
  const picker = part<HTMLInputElement>('aiFile');
  const [microphone, importer] = [part<HTMLButtonElement>('aiMic'), part<HTMLButtonElement>('aiImport')];
  const interpreter = part<HTMLButtonElement>('aiInterpret');
  const [canceller, status, problem] = [part('aiCancel'), part('aiStatus'), part('aiError')];
  return {
    card: host.firstElementChild,
    message: part<HTMLTextAreaElement>('aiMessage'),
    /** Says that the words are those of an earlier visit. */
    previous: part('aiPreviousInput'),
    suggestion: part('aiSuggestion'),
    draft: part('aiDraft'),
    retry: part<HTMLButtonElement>('aiRetry'),
    language,
    picker,
    microphone,
    importer,
    interpreter,
    canceller,

    showBusy(isBusy: boolean, isListening: boolean): void {
      // The message field is not in this list and can be edited during work. That is why a review
      // compares the text afterwards.
      for (const control of [interpreter, importer, picker, language]) control.disabled = isBusy;
      // While it listens, the microphone is the way to stop, so it stays usable: busy and
      // listening leaves it enabled, busy without listening disables it.
      microphone.disabled = isBusy && !isListening;
      canceller.hidden = !isBusy;
      const name = isListening ? 'Stop recording' : 'Record voice note';
      // Work begins and ends often, but the content of the button is replaced only when its
      // meaning changes. On the first call there is no name yet, so the button gets drawn.
      if (microphone.dataset.i18nAriaLabel === name) return;
      // Holds the untranslated key, so the comparison above does not depend on the language. The
      // spoken label is translated separately.
      microphone.dataset.i18nAriaLabel = name;
      microphone.ariaLabel = say(name);
      microphone.innerHTML = isListening ? html`${inMarkup('■ Stop')}` : SPEAK;
    },
    showStage(stage: EntryStage): void {
      host.dataset.aiStage = stage;
      tell(status, STAGES[stage]);
    },
    showProgress(phrase: Phrase): void {
      host.dataset.aiStage = 'progress';
      tell(status, phrase);
    },
    /** Without a problem it takes the last one away. */
    showProblem(phrase?: Phrase): void {
      // Without a phrase, the call has no second argument at all, instead of one that is
      // undefined.
      tell(problem, ...(phrase ? [phrase] : []));
    },
  };
}

const SPEAK = html`${safeHtml(icons.mic)}<span data-i18n="Speak · بولیں">Speak · بولیں</span>`;

/**
 * Narrows what the file dialog offers. It does not check the file that is chosen.
 */
const AUDIO = '.mp3,.wav,.m4a,.mp4,.mpeg,.mpga,.ogg,.opus,.webm,.flac,audio/*';
const EXAMPLE = 'Ahmed se purane udhaar ke 5000 cash mile';

/**
 * A phrase is its own key: "Cancel" becomes a span that has "Cancel" both as data-i18n and as
 * text.
 */
const text = (key: string) => safeHtml(html`<span data-i18n="${key}">${key}</span>`);

/**
 * Built once, when the module loads, and used for each box. The message field is marked
 * data-no-voice, so it gets no second microphone from the one offered to ordinary fields. The size
 * in the last note is the same constant by which the box refuses a file.
 */
const BOX = html`<section class="ai-entry">
  <header>
    <span class="ai-entry__mark" aria-hidden="true" data-no-i18n>AI</span>
    <h3>${text('Describe a transaction')}</h3>
    <p>${text('Speak or type. You check it before it is saved.')}</p>
  </header>
  <label for="aiMessage">${text('Your message · آپ کا پیغام')}</label>
  <textarea id="aiMessage" rows="4" maxlength="${LONGEST_INSTRUCTION}" dir="auto" data-no-voice placeholder="${EXAMPLE}"></textarea>
  <p class="muted" id="aiPreviousInput" hidden>${text('Your earlier words are still here. Check them.')}</p>
  <div class="ai-entry__ways">
    <button type="button" class="btn" id="aiMic"></button>
    <button type="button" class="btn" id="aiImport">${text('Import audio')}</button>
    <input type="file" id="aiFile" accept="${AUDIO}" hidden aria-label="Import audio">
    <button type="button" class="btn" id="aiCancel" data-stays hidden>${text('Cancel')}</button>
  </div>
  <details>
    <summary>${text('Speech language')}</summary>
    <label class="f">${text('Language')}<select id="aiLanguage" data-no-draft>
      <option value="ur" lang="ur" data-no-i18n>اردو</option><option value="en" data-i18n="English">English</option>
    </select></label>
  </details>
  <p id="aiStatus" role="status" aria-live="polite"></p>
  <p id="aiError" role="alert"></p>
  <div class="ai-entry__ways">
    <button type="button" class="btn btn--primary" id="aiInterpret">${text('Review transaction · اندراج دیکھیں')}</button>
    <button type="button" class="btn" id="aiRetry" hidden>${text('Retry')}</button>
  </div>
  <section id="aiSuggestion" aria-live="polite"></section>
  <div id="aiDraft"></div>
  <p class="muted">${inMarkup([
    'Not every device can listen. A voice note (up to {size} MB) works if the server can write it down. Check everything before you save.',
    { size: LARGEST_AUDIO },
  ])}</p>
</section>`;
