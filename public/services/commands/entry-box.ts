import { isRecord } from '../../../packages/shared/record.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup, type Phrase, say, tell } from '../../core/phrases.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { onRelease } from '../../shared/release-events.ts';
import type { AiEntry, AiEntryDraft, AiEntryOptions, StopCapture, VoiceReport } from '../../shared/voice-services.ts';
import { icons } from '../shell-assets/icons.ts';
import { confirmMarkup, draftMarkup, partyMarkup } from './entry-draft.ts';
import { LARGEST_AUDIO } from './voice-recorder.ts';

const MAX_CHARACTERS = 8_000;

const STAGES = {
  ready: 'Tap to record',
  recording: 'Recording',
  speech: 'Processing speech',
  transcript: 'Transcript ready',
  review: 'Reading',
  confirm: 'Ready to confirm',
} as const;

const NO_SPEECH = 'Device speech is unavailable. Type instead.';

/** The words of the page's box. They outlive its sheet, not the person or the screen. */
interface Remembered {
  words: string;
  owner: ReturnType<typeof businessOwner>;
}

/** Draws the box in which an entry is typed, spoken or taken from a recording. One box a page. */
export function createEntryBox(platform: Platform): AiEntry['mount'] {
  const { page } = platform;
  let dispose: (() => void) | undefined;
  let remembered: Remembered = { words: '', owner: businessOwner() };

  const forget = () => {
    remembered = { words: '', owner: businessOwner() };
  };
  onRelease(page, 'screen', () => {
    dispose?.();
    forget();
  });

  return function mount(host, options) {
    dispose?.();
    if (!remembered.owner.holds()) forget();
    const mine = drawBox(platform, host, options, remembered);
    dispose = mine;
    return mine;
  };
}

function drawBox({ page, random }: Platform, host: HTMLElement, options: AiEntryOptions, remembered: Remembered) {
  const { draftStore, suggest, manual, prepare, review } = options;
  const { owner } = remembered;
  host.innerHTML = BOX;
  const part = <Kind extends HTMLElement>(id: string) => host.querySelector(`#${id}`) as Kind;
  const message = part<HTMLTextAreaElement>('aiMessage');
  const language = part<HTMLSelectElement>('aiLanguage');
  const picker = part<HTMLInputElement>('aiFile');
  const [microphone, importer] = [part<HTMLButtonElement>('aiMic'), part<HTMLButtonElement>('aiImport')];
  const [interpreter, retry] = [part<HTMLButtonElement>('aiInterpret'), part<HTMLButtonElement>('aiRetry')];
  const [canceller, previous] = [part('aiCancel'), part('aiPreviousInput')];
  const [status, problem] = [part('aiStatus'), part('aiError')];
  const [suggestion, area] = [part('aiSuggestion'), part('aiDraft')];
  const card = host.firstElementChild;

  /** Ends with the box. */
  const life = new AbortController();
  /** What runs now. Whatever ends later looks whether it is still its turn. */
  let operation = new AbortController();
  let isBusy = false;
  let isListening = false;
  let capture: StopCapture | undefined;
  let lastAction: (() => unknown) | undefined;
  /** Rise with each edit, and each time the person turns to the field. */
  let revision = 0;
  let focuses = 0;

  const isOwn = () => !life.signal.aborted && host.isConnected && owner.holds();

  /** Gives the test whether it is still the turn of what begins now. */
  function begin(): { isCurrent(): boolean; signal: AbortSignal } {
    operation.abort();
    operation = new AbortController();
    const { signal } = operation;
    setBusy(true);
    return { signal, isCurrent: () => !signal.aborted && isOwn() };
  }

  function setBusy(isOn: boolean): void {
    isBusy = isOn;
    isListening &&= isOn;
    for (const control of [interpreter, importer, picker, language]) control.disabled = isOn;
    microphone.disabled = isOn && !isListening;
    canceller.hidden = !isOn;
    const name = isListening ? 'Stop recording' : 'Record voice note';
    if (microphone.dataset.i18nAriaLabel === name) return;
    microphone.dataset.i18nAriaLabel = name;
    microphone.ariaLabel = say(name);
    microphone.innerHTML = isListening ? html`${inMarkup('■ Stop')}` : SPEAK;
  }

  function setStage(stage: keyof typeof STAGES): void {
    host.dataset.aiStage = stage;
    tell(status, STAGES[stage]);
  }

  function progress(phrase: Phrase): void {
    host.dataset.aiStage = 'progress';
    tell(status, phrase);
  }

  function refuse(phrase?: Phrase): void {
    if (phrase) tell(problem, phrase);
    else tell(problem);
    retry.hidden = !phrase || !lastAction;
  }

  function clearDraft(): void {
    area.replaceChildren();
    interpreter.hidden = false;
  }

  // The words

  function remember(words: string): void {
    remembered.words = words;
  }

  /** Once a step: a fast typist would have every letter sealed. */
  function save(): void {
    if (!draftStore) return;
    revision += 1;
    const mine = revision;
    const words = message.value;
    const isNewest = () => isOwn() && revision === mine;
    queueMicrotask(async () => {
      if (!isNewest()) return;
      try {
        await draftStore.save(words);
        card?.setAttribute('data-no-draft', '');
      } catch (error) {
        if (!isNewest()) return;
        // Now the words stand nowhere else.
        card?.removeAttribute('data-no-draft');
        refuse(['Draft was not saved: {reason}', { reason: reasonOf(error, String(error)) }]);
      }
    });
  }

  /** Never in the place of what is there. */
  function addWords(words: string): void {
    message.value = message.value.trim() ? `${message.value}\n${words}` : words;
    remember(message.value);
    setStage('transcript');
    suggest?.(suggestion, message.value);
    save();
  }

  async function restore(): Promise<void> {
    const before = `${revision} ${focuses}`;
    try {
      const words = await draftStore?.load();
      if (!words || !isOwn() || `${revision} ${focuses}` !== before || message.value) return;
      message.value = words;
      remember(words);
      previous.hidden = false;
      suggest?.(suggestion, words);
    } catch (error) {
      if (isOwn()) refuse(reasonOf(error, String(error)));
    }
  }

  message.addEventListener('input', () => {
    revision += 1;
    suggest?.(suggestion, message.value);
    save();
    remember(message.value);
    previous.hidden = true;
    clearDraft();
  });
  message.addEventListener('focus', () => {
    focuses += 1;
  });

  // Speaking

  function speak(): void {
    if (!isOwn()) return;
    if (capture) {
      if (capture.finish) capture.finish();
      else cancel();
      return;
    }
    if (isBusy) return;
    const { isCurrent } = begin();
    clearDraft();
    refuse();
    const halt = (text: string) => {
      capture = undefined;
      setBusy(false);
      progress('Stopped. Type, or try again.');
      refuse(text);
    };
    const follow: VoiceReport = (kind, value) => {
      if (!isCurrent()) return;
      const text = String(value ?? '');
      if (kind === 'checking') progress(text);
      else if (kind === 'requesting') progress('Requesting microphone access…');
      else if (kind === 'text') progress(['Recognising: {words}', { words: text }]);
      else if (kind === 'processing') progress(text || 'One moment…');
      else if (kind === 'listening') {
        isListening = true;
        setBusy(true);
        setStage('recording');
      } else if (kind === 'heard') {
        capture = undefined;
        setBusy(false);
        addWords(text);
        void reviewWords();
      } else if (kind === 'nothing' || kind === 'error') halt(text || 'Nothing was heard. Type instead.');
    };
    try {
      const started = globalThis.ZarlenVoiceInput?.capture(language.value || 'en', follow);
      if (!started) halt(NO_SPEECH);
      // A refused one is over already.
      else if (isBusy) capture = started;
    } catch (error) {
      if (isCurrent()) halt(reasonOf(error, NO_SPEECH));
    }
  }

  // A recording

  async function transcribe(file: File): Promise<void> {
    if (isBusy || !isOwn()) return;
    lastAction = () => transcribe(file);
    if (file.size > LARGEST_AUDIO) return refuse('Choose audio smaller than 10 MB.');
    const { isCurrent, signal } = begin();
    clearDraft();
    refuse();
    setStage('speech');
    let isWritten = false;
    try {
      const words = await wordsOf(file, signal);
      if (!isCurrent()) return;
      lastAction = undefined;
      isWritten = true;
      addWords(words);
      message.focus();
    } catch (error) {
      if (!isCurrent()) return;
      progress('Stopped. Type, or try again.');
      refuse(reasonOf(error, 'Speech failed. Your message is kept. Retry or type.'));
    }
    if (!isCurrent()) return;
    setBusy(false);
    if (isWritten) await reviewWords();
  }

  async function wordsOf(file: File, signal: AbortSignal): Promise<string> {
    const uploader = globalThis.ZarlenUploader;
    const offer = await uploader?.get('/ai-entry/capabilities', { signal });
    if (signal.aborted) return '';
    if (!isRecord(offer) || offer.external_transcription !== true) {
      throw new Error('The server can’t listen to voice notes. Speak here, or type.');
    }
    const upload = new FormData();
    upload.append('file', file, 'recording');
    upload.append('language', language.value);
    const answer = await uploader?.aiRequest('/ai-entry/transcribe', { upload, signal, requestId: random.uuid() });
    const text = isRecord(answer) ? answer.text : undefined;
    if (typeof text === 'string' && text.trim() && text.length <= MAX_CHARACTERS) return text;
    throw new Error('Nothing was understood. Your words are kept: try again, or type.');
  }

  // The review

  async function reviewWords(): Promise<void> {
    const words = message.value;
    if (isBusy || !isOwn() || !words.trim()) return;
    remember(words);
    lastAction = reviewWords;
    const { isCurrent, signal } = begin();
    refuse();
    setStage('review');
    try {
      if (manual) await manual(words, () => isCurrent() && message.value === words);
      else await interpret(words, isCurrent, signal);
    } catch (error) {
      if (!isCurrent()) return;
      progress('Review needs clarification. Your message is kept.');
      refuse(
        reasonOf(
          error,
          manual ? 'Check what happened, and the accounts.' : 'That wasn’t understood. Say who, how much and what for.',
        ),
      );
    }
    if (isCurrent()) setBusy(false);
  }

  async function interpret(text: string, isCurrent: () => boolean, signal: AbortSignal): Promise<void> {
    clearDraft();
    const request = { body: { text }, signal, requestId: random.uuid() };
    const answer = await globalThis.ZarlenUploader?.aiRequest('/ai-entry/interpret', request);
    if (!isCurrent()) return;
    if (message.value !== text) return refuse('Your message changed. Review the updated message again.');
    const draft = (isRecord(answer) ? answer.draft : undefined) as AiEntryDraft;
    const draw = () => {
      drawDraft(draft);
      lastAction = undefined;
      refuse();
    };
    lastAction = () => {
      try {
        draw();
      } catch (error) {
        refuse(reasonOf(error));
      }
    };
    draw();
  }

  function drawDraft(draft: AiEntryDraft): void {
    area.innerHTML = draftMarkup(draft);
    interpreter.hidden = true;
    const form = document.createElement('div');
    area.append(form);
    const accounting = prepare?.(draft, form);
    area.insertAdjacentHTML('beforeend', (accounting ? '' : partyMarkup(draft)) + confirmMarkup(Boolean(accounting)));
    const verified = part<HTMLInputElement>('aiVerified');
    const party = host.querySelector<HTMLSelectElement>('#aiParty');
    verified.addEventListener('change', () => {
      refuse();
      setStage(verified.checked ? 'confirm' : 'review');
    });
    party?.addEventListener('change', () => refuse());
    if (accounting) {
      // What was checked is what is recorded.
      form.addEventListener('input', () => {
        verified.checked = false;
        setStage('review');
      });
    }
    area.querySelector('[data-ai-confirm]')?.addEventListener('click', async () => {
      if (!isOwn()) return;
      if (!verified.checked || party?.value === '') {
        return refuse('Check the amount and select the correct name before continuing.');
      }
      setStage('confirm');
      refuse();
      try {
        if (accounting) return void (await accounting.confirm());
        if (!review) throw new Error('The transaction form is unavailable.');
        await review({ ...draft, party_id: party?.value ?? null, amount_verified: true, party_verified: true });
      } catch (error) {
        if (isOwn()) refuse(reasonOf(error, 'The transaction form is unavailable.'));
      }
    });
  }

  // The end

  function cancel(): void {
    operation.abort();
    capture?.();
    capture = undefined;
    setBusy(false);
    setStage('ready');
    lastAction = undefined;
    retry.hidden = true;
    clearDraft();
  }

  function dispose(): void {
    if (life.signal.aborted) return;
    cancel();
    life.abort();
    watcher.disconnect();
  }

  /** The sheet around the box was closed, or shows something else. */
  const watcher = new MutationObserver(() => {
    const sheet = host.closest('.sheetwrap');
    if (!host.isConnected || !card?.isConnected || (sheet && !sheet.classList.contains('on'))) dispose();
  });
  watcher.observe(document.body, { subtree: true, childList: true, attributeFilter: ['class'] });
  const { signal } = life;
  listen(page, 'visibilitychange', () => page.document.visibilityState === 'hidden' && cancel(), { signal });

  microphone.addEventListener('click', speak);
  importer.addEventListener('click', () => picker.click());
  picker.addEventListener('change', () => {
    const [file] = picker.files ?? [];
    // The same file may be chosen again.
    picker.value = '';
    if (file) void transcribe(file);
  });
  canceller.addEventListener('click', cancel);
  interpreter.addEventListener('click', reviewWords);
  retry.addEventListener('click', () => {
    if (!isBusy) lastAction?.();
  });

  message.value = remembered.words;
  suggest?.(suggestion, message.value);
  previous.hidden = !message.value.trim();
  setBusy(false);
  setStage('ready');
  if (draftStore) {
    card?.setAttribute('data-no-draft', '');
    queueMicrotask(restore);
  }
  return dispose;
}

const SPEAK = html`${safeHtml(icons.mic)}<span data-i18n="Speak · بولیں">Speak · بولیں</span>`;

const AUDIO = '.mp3,.wav,.m4a,.mp4,.mpeg,.mpga,.ogg,.opus,.webm,.flac,audio/*';
const EXAMPLE = 'Ahmed se purane udhaar ke 5000 cash mile';

const text = (key: string) => safeHtml(html`<span data-i18n="${key}">${key}</span>`);

const BOX = html`<section class="ai-entry">
  <header>
    <span class="ai-entry__mark" aria-hidden="true" data-no-i18n>AI</span>
    <h3>${text('Describe a transaction')}</h3>
    <p>${text('Speak or type. You check it before it is saved.')}</p>
  </header>
  <label for="aiMessage">${text('Your message · آپ کا پیغام')}</label>
  <textarea id="aiMessage" rows="4" maxlength="${MAX_CHARACTERS}" dir="auto" data-no-voice placeholder="${EXAMPLE}"></textarea>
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
  <p class="muted">${text(
    'Not every device can listen. A voice note (up to 10 MB) works if the server can write it down. Check everything before you save.',
  )}</p>
</section>`;
