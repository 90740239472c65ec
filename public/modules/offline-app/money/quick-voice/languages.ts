/*
 * Marks the chosen language among the chips and fills the list of example entries for it. A click
 * or an arrow key ends any listening, stores the choice in `face.chosen` and sets the sheet back
 * to idle, while a tapped example goes through `enter` like typed words. Nothing is marked at
 * installation, so the caller has to run the returned function when the sheet opens.
 */
import { html } from '../../../../core/markup.ts';
import { QV_EXAMPLES, type VoiceLanguage } from '../../../../services/commands/shell-qv-sheet.ts';
import type { Shell } from '../../context.ts';
import { isActive, type VoiceFace } from './face.ts';

interface Sheet {
  /** Ends what is being listened to. */
  halt(): void;
  /** Puts the words into the box, as if somebody had typed them. */
  enter(words: string): void;
}

/** The languages in which an entry can be said or typed, with examples of each. Gives back what marks the chosen one. */
export function voiceLanguages(shell: Shell, face: VoiceFace, { halt, enter }: Sheet): () => void {
  const { $, $$ } = shell;
  const chips = $$('[data-qvlang]');
  const examples = $('.qv-example-list');

  function mark(): void {
    for (const chip of chips) {
      const isChosen = chip.dataset.qvlang === face.language;
      chip.classList.toggle('on', isChosen);
      chip.setAttribute('aria-checked', String(isChosen));
      chip.tabIndex = isChosen ? 0 : -1;
    }
    if (!examples) return;
    const language = face.language === 'ur' ? 'ur' : 'en';
    examples.innerHTML = QV_EXAMPLES[face.language]
      .map(
        (words) => html`<button type="button" class="btn" lang="${language}" dir="auto" data-no-i18n>${words}</button>`,
      )
      .join('');
  }

  // The choice is stored before `face.show`, which reads the language to decide whether the
  // microphone is enabled: for `roman` it stays disabled.
  function choose(chip: HTMLElement): void {
    halt();
    face.chosen = chip.dataset.qvlang as VoiceLanguage;
    mark();
    const isTyped = face.language === 'roman';
    face.show(
      'idle',
      isTyped
        ? 'You can type Roman Urdu. Spoken Urdu may come in Urdu letters.'
        : 'Tap the microphone, or type your entry.',
    );
  }

  for (const [at, chip] of chips.entries()) {
    chip.addEventListener('click', () => {
      shell.tap();
      choose(chip);
    });
    chip.addEventListener('keydown', (event) => {
      if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return;
      event.preventDefault();
      const isMirrored = getComputedStyle(chip).direction === 'rtl';
      const step = (event.key === 'ArrowRight') === isMirrored ? -1 : 1;
      // Wraps at both ends. With three chips, a step of 1 from index 2 gives 3 % 3 = 0, and a step
      // of -1 from index 0 gives -1, which `at` reads as the last.
      const next = chips.at((at + step) % chips.length);
      if (!next) return;
      choose(next);
      next.focus();
    });
  }

  examples?.addEventListener('click', ({ target }) => {
    const example = target instanceof Element ? target.closest('button') : null;
    if (!example || isActive(face.state())) return;
    shell.tap();
    enter(example.textContent);
  });

  return mark;
}
