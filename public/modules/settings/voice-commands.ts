/*
 * A settings card that says what voice commands are for and opens their help window on a click.
 */
import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import type { SettingsCard } from './card.ts';

const ABOUT = 'Say or type what has happened. You see what it becomes before anything is saved.';

/** A place to try the microphone, and what can be said. */
export const voiceCommandsCard: SettingsCard = {
  title: 'Web Speech API Dictation & Voice Commands',
  id: 'voicePreferences',
  isForAll: true,
  open: ({ page }) => ({
    markup: html`<p class="note">${inMarkup(ABOUT)}</p>
      <h4 aria-level="3">${inMarkup('Voice Commands Overlay')}</h4>
      <p class="muted">${inMarkup('See what you can say, and try the microphone.')}</p>
      <div><button type="button" class="btn" data-voice-commands>${inMarkup('🎤 Voice Commands Help')}</button></div>`,
    serve: (card) =>
      part(card, '[data-voice-commands]').addEventListener('click', async () => {
        // The window's module is loaded on the click, so the settings page doesn't have to load it
        // beforehand.
        const { showVoiceCommandsModal } = await import('../instructions/voice-commands.ts');
        // Loading takes a moment, and the page may have been left by then; the window mustn't open
        // over another one.
        if (page.active()) showVoiceCommandsModal();
      }),
  }),
};
