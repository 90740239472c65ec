import { html } from '../../../core/markup.ts';
import { type Phrase, say, tell } from '../../../core/phrases.ts';
import { guessMarkup } from '../../../services/commands/shell-qv-guess.ts';
import { type Capture, type CaptureSource, startCapture } from '../../../services/commands/shell-qv-listen.ts';
import { QV_EXAMPLES, type VoiceLanguage } from '../../../services/commands/shell-qv-sheet.ts';
import { loadVoiceDraft, saveVoiceDraft } from '../../../services/commands/shell-qv-words.ts';
import { listen as hear, send } from '../../../shared/events.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { onRelease } from '../../../shared/release-events.ts';
import { keepsBooks } from '../../../shared/roles.ts';
import type { VoiceReport } from '../../../shared/voice-services.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';

/** The sheet in which somebody says or types one entry. It only collects words: they are reviewed elsewhere. */
export interface QuickVoiceFunctions {
  /** Ends what the sheet is listening to. Whatever is still heard of it counts no more. */
  qvHalt(): void;
  /** Opens the sheet with these words in it. */
  editInstruction(words: string): void;
  /** Keeps the words on this device until they are an entry. False when it could not. */
  keepVoiceDraft(words: string): Promise<boolean>;
}

declare module '../context.ts' {
  interface ShellFunctions extends QuickVoiceFunctions {}
}

type VoiceState = 'idle' | 'requesting' | 'recording' | 'processing' | 'success' | 'error';

/** What the box is called, without and with words from before in it. */
const LABELS = {
  opened: ['Your entry', 'Earlier words (check them)'],
  started: ['Your entry', 'Earlier words — waiting for new ones'],
  heard: ['Recognised speech (review before using)', 'Earlier and new words (check them)'],
  failed: ['Your entry', 'Earlier words — nothing new was heard'],
} as const;

const ENGINES: Readonly<Record<CaptureSource, string>> = {
  device: 'Device / browser speech; support depends on device and language.',
  external: 'The server listens and writes it down, if that is switched on.',
};

const isWaiting = (state: VoiceState) => state === 'requesting' || state === 'processing';
const isActive = (state: VoiceState) => state === 'recording' || isWaiting(state);

export function installQuickVoice(shell: Shell): QuickVoiceFunctions {
  const { $, $$, S, platform } = shell;
  const { page, timers } = platform;
  const { onTap } = formControls(shell);
  const [sheet, status, engine] = [$('#qvSheet'), $('#qvStatus'), $('#qvEngine')];
  const box = $<HTMLTextAreaElement>('#qvText');
  const source = $<HTMLSelectElement>('#qvSource');

  const QV: { lang: VoiceLanguage; turn: number; state: VoiceState } = { lang: 'en', turn: 0, state: 'idle' };
  let capture: Capture | null = null;

  const isOpen = () => sheet?.classList.contains('on') === true;
  const wordsInBox = () => box?.value.trim() ?? '';

  function write(words: string): void {
    if (box) box.value = words;
  }

  const label = (kind: keyof typeof LABELS, hadWords = wordsInBox() !== '') =>
    tell($('#qvLabel'), LABELS[kind][hadWords ? 1 : 0]);

  // State

  function setState(state: VoiceState, message?: Phrase, code = ''): void {
    QV.state = state;
    if (!sheet) return;
    sheet.dataset.voiceState = state;
    if (code) sheet.dataset.voiceError = code;
    else delete sheet.dataset.voiceError;
    sheet.setAttribute('aria-busy', String(isWaiting(state)));
    if (message) tell(status, message);
    const isLive = state === 'recording';
    const microphone = $<HTMLButtonElement>('#qvMic');
    const name = isLive ? 'Stop recording' : 'Start recording';
    $('#qvWave')?.classList.toggle('idle', !isLive);
    microphone?.classList.toggle('live', isLive);
    microphone?.setAttribute('data-i18n-aria-label', name);
    microphone?.setAttribute('aria-label', say(name));
    if (microphone) microphone.disabled = QV.lang === 'roman' || isWaiting(state);
    if (source) source.disabled = isActive(state);
    preview();
  }

  function preview(): void {
    const [words, guess, suggestions] = [wordsInBox(), $('#qvGuess'), $('#qvSuggestions')];
    const review = $<HTMLButtonElement>('#qvGo');
    if (review) review.disabled = !words || isActive(QV.state);
    if (suggestions) globalThis.ZarlenVoiceRecommendations?.render(suggestions, words);
    if (guess) {
      guess.innerHTML = guessMarkup(words, { accounts: shell.uniqueAccounts, currency: S.cur, isOnline: S.online });
    }
  }

  // Listening

  function qvHalt(): void {
    QV.turn += 1;
    const halted = capture;
    capture = null;
    try {
      halted?.cancel();
    } catch {
      // It had ended already.
    }
    if (QV.state !== 'idle') setState('idle');
  }

  function startListening(): void {
    if (isWaiting(QV.state)) return;
    qvHalt();
    const { turn, lang } = QV;
    const generation = globalThis.ZarlenTenantSession?.generation();
    const counts = () => QV.turn === turn && isOpen() && globalThis.ZarlenTenantSession?.generation() === generation;
    label('started');
    setState('requesting', 'Requesting microphone access…');
    const from: CaptureSource = source?.value === 'external' ? 'external' : 'device';
    tell(engine, ENGINES[from]);
    const started = startCapture(platform, from, lang, (...report) => {
      if (counts()) follow(...report);
    });
    // Some are over before they have begun.
    if (counts() && isActive(QV.state)) capture = started;
  }

  const follow: VoiceReport = (kind, value, detail) => {
    const text = String(value ?? '');
    if (kind === 'checking') setState('requesting', text);
    else if (kind === 'requesting') setState('requesting', 'Requesting microphone access…');
    else if (kind === 'processing') setState('processing', 'Processing speech…');
    else if (kind === 'text') tell(status, ['Recognising: {words}', { words: text }]);
    else if (kind === 'listening') {
      setState('recording', 'Recording… Tap the microphone to stop.');
      if (detail?.engine) tell(engine, detail.engine);
    } else if (kind === 'heard') {
      capture = null;
      label('heard');
      write([wordsInBox(), text].filter(Boolean).join('\n'));
      void keepVoiceDraft(box?.value ?? '');
      setState('success', 'Recording transcribed. Review the words and draft.');
    } else if (kind !== 'level') {
      capture = null;
      label('failed');
      setState('error', text || 'No speech recognised. Retry or type.', detail?.code ?? kind);
    }
  };

  onTap('#qvMic', () => {
    if (globalThis.ZarlenBusinessAccess?.may('POST', '/ai-entry/transcribe') === false) {
      setState('error', 'Speaking is switched off for this business or role. You can type.');
    } else if (QV.state !== 'recording') {
      startListening();
    } else if (!capture?.finish()) {
      qvHalt();
      setState('idle', 'Stopped. Previous input is kept; retry or type.');
    }
  });

  // Words that outlive the page

  /** Rise when the kept words, or those on their way into the box, are overtaken. */
  let voiceDraftRevision = 0;
  let voiceDraftFocusRevision = 0;

  async function keepVoiceDraft(words: string): Promise<boolean> {
    const revision = ++voiceDraftRevision;
    const isOwned = shell.captureWriteView();
    const tellSaved = (...phrases: Phrase[]) => {
      if (isOwned() && revision === voiceDraftRevision) tell($('#qvSaved'), ...phrases);
    };
    try {
      await saveVoiceDraft(words);
      if (words.trim()) tellSaved('Draft saved on this device. Nothing posted.');
      else tellSaved();
      return true;
    } catch (error) {
      tellSaved(['Draft was not saved: {reason}', { reason: reasonOf(error, String(error)) }]);
      return false;
    }
  }

  async function restoreVoiceDraft(): Promise<void> {
    const revisions = () => `${voiceDraftRevision} ${voiceDraftFocusRevision}`;
    const before = revisions();
    const isOwned = shell.captureWriteView();
    try {
      const words = await loadVoiceDraft();
      if (!words || !isOwned() || revisions() !== before || wordsInBox()) return;
      write(words);
      tell($('#qvLabel'), 'Recovered instruction — verify saved records before reuse');
      preview();
    } catch (error) {
      if (isOwned()) tell($('#qvSaved'), reasonOf(error, String(error)));
    }
  }

  box?.addEventListener('focus', () => {
    voiceDraftFocusRevision += 1;
  });
  box?.addEventListener('input', () => {
    tell($('#qvLabel'), 'What you typed');
    preview();
    void keepVoiceDraft(box.value);
  });

  function enter(words: string): void {
    write(words);
    box?.dispatchEvent(new Event('input', { bubbles: true }));
    box?.focus();
  }

  // Languages and examples

  const chips = $$('[data-qvlang]');

  function markLanguage(): void {
    for (const chip of chips) {
      const isChosen = chip.dataset.qvlang === QV.lang;
      chip.classList.toggle('on', isChosen);
      chip.setAttribute('aria-checked', String(isChosen));
      chip.tabIndex = isChosen ? 0 : -1;
    }
    const list = $('.qv-example-list');
    if (!list) return;
    const language = QV.lang === 'ur' ? 'ur' : 'en';
    list.innerHTML = QV_EXAMPLES[QV.lang]
      .map(
        (words) => html`<button type="button" class="btn" lang="${language}" dir="auto" data-no-i18n>${words}</button>`,
      )
      .join('');
  }

  function chooseLanguage(chip: HTMLElement): void {
    qvHalt();
    QV.lang = chip.dataset.qvlang as VoiceLanguage;
    markLanguage();
    const isTyped = QV.lang === 'roman';
    setState(
      'idle',
      isTyped
        ? 'You can type Roman Urdu. Spoken Urdu may come in Urdu letters.'
        : 'Tap the microphone, or type your entry.',
    );
  }

  for (const [at, chip] of chips.entries()) {
    chip.addEventListener('click', () => {
      shell.tap();
      chooseLanguage(chip);
    });
    chip.addEventListener('keydown', (event) => {
      if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return;
      event.preventDefault();
      const isMirrored = getComputedStyle(chip).direction === 'rtl';
      const step = (event.key === 'ArrowRight') === isMirrored ? -1 : 1;
      const next = chips.at((at + step) % chips.length);
      if (!next) return;
      chooseLanguage(next);
      next.focus();
    });
  }

  $('.qv-example-list')?.addEventListener('click', ({ target }) => {
    const example = target instanceof Element ? target.closest('button') : null;
    if (!example || isActive(QV.state)) return;
    shell.tap();
    enter(example.textContent);
  });

  // Opening, reviewing, closing

  function open(): void {
    if (!keepsBooks(shell.dailyRole())) {
      shell.toast('Your role cannot post entries');
      return;
    }
    shell.closeSheets();
    markLanguage();
    label('opened');
    tell(engine);
    setState('idle', 'Type your entry, or tap the microphone to record.');
    shell.sheet('#qvSheet', true);
    send(page, 'zarlen:voice-open');
    void restoreVoiceDraft();
    timers.nextFrame(() => {
      if (isOpen() && document.activeElement !== box) $('#qvMic:enabled, #qvText')?.focus();
    });
  }

  async function review(): Promise<void> {
    const words = wordsInBox();
    if (!words) return;
    const { turn } = QV;
    const isCurrent = () => QV.turn === turn && isOpen();
    // They belong to the review now: the next entry begins with an empty box.
    write('');
    setState('processing', 'Opening shared command review…');
    let problem: Phrase = 'Review unavailable. Your instruction is kept; retry.';
    try {
      await shell.reviewSharedCommand(words, isCurrent);
    } catch (error) {
      problem = reasonOf(error, problem);
    }
    // A review that opened has closed this sheet, which ends the turn.
    if (QV.turn !== turn) return;
    if (!wordsInBox()) write(words);
    setState('error', problem);
    // On a phone the answer stands far above the button.
    status?.scrollIntoView({ block: 'nearest' });
  }

  function close(): void {
    qvHalt();
    shell.sheet('#qvSheet', false);
  }

  function dismiss(): void {
    close();
    timers.nextFrame(() => {
      if (document.activeElement === document.body) $('#zarlenMic')?.focus();
    });
  }

  onTap('#zarlenMic', open);
  onTap('#qvGo', review);
  onTap('#qvManual', () => {
    shell.closeSheets();
    $('#zarlenFab')?.click();
    timers.nextFrame(() => $('#createSheet .sheet-b button')?.focus());
  });
  if (sheet) {
    globalThis.ZarlenDismissal?.register(sheet, { close: dismiss, saveDraft: () => saveVoiceDraft(box?.value ?? '') });
  }

  hear(page, 'visibilitychange', () => {
    if (page.document.visibilityState !== 'hidden' || !capture) return;
    qvHalt();
    setState('idle', 'Cancelled. Your earlier words are kept.');
  });
  onRelease(page, 'screen', close);
  onRelease(page, 'identity', () => {
    voiceDraftRevision += 1;
    tell($('#qvSaved'));
    write('');
    QV.lang = 'en';
    if (source) source.value = 'device';
  });

  return {
    qvHalt,
    keepVoiceDraft,
    editInstruction(words) {
      open();
      enter(words);
    },
  };
}
