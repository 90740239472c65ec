import { focusIfLost, personsPlace } from '../../../core/persons-place.ts';
import { type Phrase, tell } from '../../../core/phrases.ts';
import { saveVoiceDraft } from '../../../services/commands/shell-qv-words.ts';
import { listen, send } from '../../../shared/events.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { onRelease } from '../../../shared/release-events.ts';
import { keepsBooks } from '../../../shared/roles.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';
import { voiceFace } from './quick-voice/face.ts';
import { keptWords } from './quick-voice/kept-words.ts';
import { voiceLanguages } from './quick-voice/languages.ts';
import { voiceListening } from './quick-voice/listening.ts';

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

export function installQuickVoice(shell: Shell): QuickVoiceFunctions {
  const { $, platform } = shell;
  const { page, timers } = platform;
  const { onTap } = formControls(shell);
  const sheet = $('#qvSheet');
  const face = voiceFace(shell);
  const { box } = face;
  const kept = keptWords(shell, face);
  const listening = voiceListening(shell, face, kept.keep);
  const markLanguage = voiceLanguages(shell, face, { halt: listening.halt, enter });

  box?.addEventListener('input', () => {
    tell($('#qvLabel'), 'What you typed');
    face.preview();
    void kept.keep(box.value);
  });

  function enter(words: string): void {
    face.write(words);
    box?.dispatchEvent(new Event('input', { bubbles: true }));
    box?.focus();
  }

  function open(): void {
    if (!keepsBooks(shell.dailyRole())) {
      shell.toast('Your role cannot post entries');
      return;
    }
    shell.closeSheets();
    markLanguage();
    face.label('opened');
    tell($('#qvEngine'));
    face.show('idle', 'Type your entry, or tap the microphone to record.');
    shell.sheet('#qvSheet', true);
    send(page, 'zarlen:voice-open');
    void kept.restoreVoiceDraft();
    const place = personsPlace();
    timers.nextFrame(() => {
      if (face.isOpen() && document.activeElement !== box) place.leadTo($('#qvMic:enabled, #qvText'));
    });
  }

  async function review(): Promise<void> {
    const words = face.words();
    if (!words) return;
    const turn = listening.turn();
    const isCurrent = () => listening.turn() === turn && face.isOpen();
    // They belong to the review now: the next entry begins with an empty box.
    face.write('');
    face.show('processing', 'Opening shared command review…');
    let problem: Phrase = 'Review unavailable. Your instruction is kept; retry.';
    try {
      await shell.reviewSharedCommand(words, isCurrent);
    } catch (error) {
      problem = reasonOf(error, problem);
    }
    // A review that opened has closed this sheet, which ends the turn.
    if (listening.turn() !== turn) return;
    if (!face.words()) face.write(words);
    face.show('error', problem);
    // On a phone the answer stands far above the button.
    $('#qvStatus')?.scrollIntoView({ block: 'nearest' });
  }

  function close(): void {
    listening.halt();
    shell.sheet('#qvSheet', false);
  }

  function dismiss(): void {
    close();
    timers.nextFrame(() => {
      // The simple layout has no microphone in its bar.
      for (const opener of ['#zarlenMic', '#zarlenFab']) focusIfLost($(opener));
    });
  }

  onTap('#zarlenMic', open);
  onTap('#qvMic', listening.toggle);
  onTap('#qvGo', review);
  onTap('#qvManual', () => {
    shell.closeSheets();
    $('#zarlenFab')?.click();
    const place = personsPlace();
    timers.nextFrame(() => place.leadTo($('#createSheet .sheet-b button')));
  });
  if (sheet) {
    globalThis.ZarlenDismissal?.register(sheet, {
      close: dismiss,
      saveDraft: () => saveVoiceDraft(box?.value ?? ''),
      discard() {
        face.write('');
        return kept.keep('');
      },
    });
  }

  listen(page, 'visibilitychange', () => {
    if (page.document.visibilityState !== 'hidden' || !listening.isListening()) return;
    listening.halt();
    face.show('idle', 'Cancelled. Your earlier words are kept.');
  });
  onRelease(page, 'screen', close);
  onRelease(page, 'identity', () => {
    kept.forget();
    face.write('');
    face.chosen = undefined;
    if (face.source) face.source.value = 'device';
  });

  return {
    qvHalt: listening.halt,
    keepVoiceDraft: kept.keep,
    editInstruction(words) {
      open();
      enter(words);
    },
  };
}
