import type { Platform } from '../../platform/platform.ts';
import { publish } from '../../shared/publish.ts';
import { createEntryBox } from './entry-box.ts';
import { createVoiceRecorder } from './voice-recorder.ts';

/** Entries that are described in words: the box for them, and speech that the server writes down. Nothing is posted here. */
export const installAiEntry = (platform: Platform) =>
  publish('ZarlenAiEntry', { mount: createEntryBox(platform), capture: createVoiceRecorder(platform) });
