import { type Phrase, tell } from '../../../../core/phrases.ts';
import { loadVoiceDraft, saveVoiceDraft } from '../../../../services/commands/shell-qv-words.ts';
import { reasonOf } from '../../../../shared/reason-of.ts';
import type { Shell } from '../../context.ts';
import type { VoiceFace } from './face.ts';

/** The words in the sheet, which stay on this device until they are an entry. */
export interface KeptWords {
  /** Keeps the words on this device. False when it could not. */
  keep(words: string): Promise<boolean>;
  /** Writes those of an earlier visit into the box, unless somebody has turned to it meanwhile. */
  restoreVoiceDraft(): Promise<void>;
  /** Drops what is still on its way into the box: the person has gone. */
  forget(): void;
}

export function keptWords(shell: Shell, face: VoiceFace): KeptWords {
  const { $ } = shell;
  /** Rise when the kept words, or those on their way into the box, are overtaken. */
  let voiceDraftRevision = 0;
  let voiceDraftFocusRevision = 0;
  face.box?.addEventListener('focus', () => {
    voiceDraftFocusRevision += 1;
  });

  return {
    async keep(words) {
      voiceDraftRevision += 1;
      const mine = voiceDraftRevision;
      const isOwned = shell.captureWriteView();
      const tellSaved = (...phrases: Phrase[]) => {
        if (isOwned() && voiceDraftRevision === mine) tell($('#qvSaved'), ...phrases);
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
    },

    async restoreVoiceDraft() {
      const revisions = () => `${voiceDraftRevision} ${voiceDraftFocusRevision}`;
      const before = revisions();
      const isOwned = shell.captureWriteView();
      try {
        const words = await loadVoiceDraft();
        if (!words || !isOwned() || revisions() !== before || face.words()) return;
        face.write(words);
        tell($('#qvLabel'), 'Recovered instruction — verify saved records before reuse');
        face.preview();
      } catch (error) {
        if (isOwned()) tell($('#qvSaved'), reasonOf(error, String(error)));
      }
    },

    forget() {
      voiceDraftRevision += 1;
      tell($('#qvSaved'));
    },
  };
}
