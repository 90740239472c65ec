import { readEntry } from '../../shared/instructions/read-entry.ts';
import { publish } from '../../shared/publish.ts';

/** The forms that take a whole entry as one sentence fill themselves with what it reads. */
export const installVoiceEntry = () => publish('ZarlenVoiceEntry', { parse: readEntry });
