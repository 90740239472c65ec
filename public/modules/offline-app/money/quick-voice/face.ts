import { type Phrase, say, tell } from '../../../../core/phrases.ts';
import { guessMarkup } from '../../../../services/commands/shell-qv-guess.ts';
import type { VoiceLanguage } from '../../../../services/commands/shell-qv-sheet.ts';
import { urduOrEnglish } from '../../../../shared/languages.ts';
import type { Shell } from '../../context.ts';

export type VoiceState = 'idle' | 'requesting' | 'recording' | 'processing' | 'success' | 'error';

/** What the box is called, without and with words from before in it. */
const LABELS = {
  opened: ['Your entry', 'Earlier words (check them)'],
  started: ['Your entry', 'Earlier words — waiting for new ones'],
  heard: ['Recognised speech (review before using)', 'Earlier and new words (check them)'],
  failed: ['Your entry', 'Earlier words — nothing new was heard'],
} as const;

/** Something is on its way, and can't be ended with the microphone. */
export const isWaiting = (state: VoiceState) => state === 'requesting' || state === 'processing';
export const isActive = (state: VoiceState) => state === 'recording' || isWaiting(state);

/** The sheet for one entry as it stands: its words, its language, and what it is doing. */
export interface VoiceFace {
  /** The language that somebody has chosen for their entries. Until then it is that of the page. */
  chosen: VoiceLanguage | undefined;
  readonly language: VoiceLanguage;
  readonly box: HTMLTextAreaElement | null;
  readonly source: HTMLSelectElement | null;
  isOpen(): boolean;
  /** The words in the box, without the blanks around them. */
  words(): string;
  write(words: string): void;
  /** Names the box by where its words come from. */
  label(kind: keyof typeof LABELS): void;
  state(): VoiceState;
  show(state: VoiceState, message?: Phrase, code?: string): void;
  /** Shows what the words would come to. */
  preview(): void;
}

export function voiceFace(shell: Shell): VoiceFace {
  const { $, S } = shell;
  const sheet = $('#qvSheet');
  const box = $<HTMLTextAreaElement>('#qvText');
  const source = $<HTMLSelectElement>('#qvSource');
  let now: VoiceState = 'idle';
  const words = () => box?.value.trim() ?? '';

  function preview(): void {
    const [guess, suggestions] = [$('#qvGuess'), $('#qvSuggestions')];
    const review = $<HTMLButtonElement>('#qvGo');
    if (review) review.disabled = !words() || isActive(now);
    if (suggestions) globalThis.ZarlenVoiceRecommendations?.render(suggestions, words());
    if (guess) {
      guess.innerHTML = guessMarkup(words(), { accounts: shell.uniqueAccounts, currency: S.cur, isOnline: S.online });
    }
  }

  const face: VoiceFace = {
    chosen: undefined,
    get language() {
      return face.chosen ?? urduOrEnglish(document.documentElement.lang);
    },
    box,
    source,
    isOpen: () => sheet?.classList.contains('on') === true,
    words,
    write(typed) {
      if (box) box.value = typed;
    },
    label: (kind) => tell($('#qvLabel'), LABELS[kind][words() ? 1 : 0]),
    state: () => now,
    show(state, message, code = '') {
      now = state;
      if (!sheet) return;
      sheet.dataset.voiceState = state;
      if (code) sheet.dataset.voiceError = code;
      else delete sheet.dataset.voiceError;
      sheet.setAttribute('aria-busy', String(isWaiting(state)));
      if (message) tell($('#qvStatus'), message);
      const isLive = state === 'recording';
      const microphone = $<HTMLButtonElement>('#qvMic');
      const name = isLive ? 'Stop recording' : 'Start recording';
      $('#qvWave')?.classList.toggle('idle', !isLive);
      microphone?.classList.toggle('live', isLive);
      microphone?.setAttribute('data-i18n-aria-label', name);
      microphone?.setAttribute('aria-label', say(name));
      if (microphone) microphone.disabled = face.language === 'roman' || isWaiting(state);
      if (source) source.disabled = isActive(state);
      preview();
    },
    preview,
  };
  return face;
}
