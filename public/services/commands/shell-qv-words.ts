import { isRecord } from '../../../packages/shared/record.ts';
import { LONGEST_INSTRUCTION, type Naming } from '../../../packages/shared/text-lengths.ts';
import { say } from '../../core/phrases.ts';

/** The words of an instruction that isn't an entry yet: one text for each business and person, for 24 hours. */

const KEY = 'voice-input';

/** Keeps the words of an entry on this device. Blank words leave nothing behind. */
export async function saveVoiceDraft(text: string): Promise<void> {
  if (text.length > LONGEST_INSTRUCTION)
    throw new Error(say('Keep the instruction within 8,000 characters.' satisfies Naming<typeof LONGEST_INSTRUCTION>));
  if (text.trim()) await drafts().saveCommandState(KEY, { text });
  else await drafts().discardCommandState(KEY);
}

/** The kept words of an entry; empty when there are none. */
export async function loadVoiceDraft(): Promise<string> {
  const kept = await drafts().loadCommandState(KEY);
  if (kept === undefined) return '';
  if (isRecord(kept) && typeof kept.text === 'string' && kept.text.length <= LONGEST_INSTRUCTION) return kept.text;
  throw new Error(say('The saved instruction is invalid. No action was repeated.'));
}

/** Once these words are recorded, nobody should record them again; `left` of them still wait. */
export async function forgetVoiceDraft(said: string, left = ''): Promise<void> {
  try {
    if (said.trim() && (await loadVoiceDraft()).trim() === said.trim()) await saveVoiceDraft(left);
  } catch {
    // They are offered for a day, with a note that they may be recorded.
  }
}

function drafts() {
  if (globalThis.ZarlenCommandDrafts) return globalThis.ZarlenCommandDrafts;
  throw new Error(say('A part of the application did not load. Reload the page.'));
}
