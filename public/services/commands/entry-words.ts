import type { Phrase } from '../../core/phrases.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { AiEntryOptions } from '../../shared/voice-services.ts';
import type { EntryFace } from './entry-face.ts';

/** The words in the box of an entry, which outlive it: on the page, and where there is a store, on the device. */
export interface EntryWords {
  /** Puts words below those that are there, never in their place. */
  add(words: string): void;
  remember(words: string): void;
}

/** The words that the page remembers from one box to the next. */
export interface RememberedWords {
  words: string;
  /** The device has them, too. There, what has been recorded since is gone. */
  isKept: boolean;
}

interface Box {
  readonly remembered: RememberedWords;
  /** The box is there, and its words are still those of the same person. */
  isOwn(): boolean;
  /** Somebody has changed the words. */
  edited(): void;
  refuse(problem: Phrase): void;
}

export function entryWords(
  { message, previous, suggestion, card }: EntryFace,
  { draftStore, suggest }: Pick<AiEntryOptions, 'draftStore' | 'suggest'>,
  { remembered, isOwn, edited, refuse }: Box,
): EntryWords {
  /** Rise with each edit, and each time the person turns to the field. */
  let revision = 0;
  let focuses = 0;

  function remember(words: string): void {
    remembered.words = words;
  }

  /** Takes over what stands in the box now. The device keeps it at once: a review may close the box in the same step. */
  function changed(): void {
    revision += 1;
    remember(message.value);
    remembered.isKept = false;
    suggest?.(suggestion, message.value);
    void save(message.value, revision);
  }

  async function save(words: string, mine: number): Promise<void> {
    if (!draftStore || !isOwn()) return;
    try {
      await draftStore.save(words);
      if (remembered.words === words) remembered.isKept = true;
      card?.setAttribute('data-no-draft', '');
    } catch (error) {
      if (!isOwn() || revision !== mine) return;
      // Now the words stand nowhere else.
      card?.removeAttribute('data-no-draft');
      refuse(['Draft was not saved: {reason}', { reason: reasonOf(error, String(error)) }]);
    }
  }

  /** Offers what the device has kept: in an empty box, or where the page remembers words that were recorded meanwhile. */
  async function restore(): Promise<void> {
    const [edits, turns] = [revision, focuses];
    try {
      const words = (await draftStore?.load()) ?? '';
      // Who has turned to an empty box is about to type.
      const isOffered = message.value ? remembered.isKept : focuses === turns;
      if (!isOffered || !isOwn() || revision !== edits || words === message.value) return;
      message.value = words;
      remember(words);
      remembered.isKept = true;
      previous.hidden = !words;
      suggest?.(suggestion, words);
    } catch (error) {
      if (isOwn()) refuse(reasonOf(error, String(error)));
    }
  }

  message.addEventListener('input', () => {
    changed();
    previous.hidden = true;
    edited();
  });
  message.addEventListener('focus', () => {
    focuses += 1;
  });

  message.value = remembered.words;
  suggest?.(suggestion, message.value);
  previous.hidden = !message.value.trim();
  if (draftStore) {
    card?.setAttribute('data-no-draft', '');
    queueMicrotask(restore);
  }

  return {
    remember,
    add(words) {
      message.value = message.value.trim() ? `${message.value}\n${words}` : words;
      changed();
    },
  };
}
