import { type Phrase, say } from '../../core/phrases.ts';
import { saveFile as deliverFile } from '../../core/save-file.ts';
import { replaceFile } from '../../local/device-book-encryption.ts';
import type { AppFiles } from '../../platform/phone-bridge.ts';
import type { Platform } from '../../platform/platform.ts';
import { BYTE_ORDER_MARK } from '../../shared/csv-cell.ts';
import { publish } from '../../shared/publish.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';

interface SaveNeeds {
  toast(phrase: Phrase): void;
}

/** Hands a text file to the person and says what became of it. True when they have it. */
export type SaveFile = (name: string, text: string | Blob, mime?: string) => Promise<boolean>;

declare global {
  var DodevaVhellSaveFile: ShellFunctionModule<SaveNeeds, SaveFile> | undefined;
}

const saveModule = (platform: Platform) =>
  shellFunctionModule(
    { toast: true },
    ({ toast }: SaveNeeds): SaveFile =>
      async function saveFile(name, content, mime = 'text/plain;charset=utf-8') {
        const file = new Blob(mime.startsWith('text/csv') ? [BYTE_ORDER_MARK, content] : [content], { type: mime });
        const files = platform.phone?.files;
        try {
          const { status } = await deliverFile(file, name, platform);
          if (status === 'canceled') toast('Export cancelled');
          else toast([files ? 'Exported {name}' : 'Downloaded {name}', { name }]);
          return status !== 'canceled';
        } catch (error) {
          // No application took the file: it goes where the person can find it.
          if (files) return saveVisible(toast, files, name, await file.text());
          toast(['Export failed: {reason}', { reason: reasonOf(error, say('unknown error')) }]);
          return false;
        }
      },
  );

export const installSaveFile = (platform: Platform) => publish('DodevaVhellSaveFile', saveModule(platform));

/** Keeps the file in the application's own folder that the person can open, or else in the inner one. */
async function saveVisible(toast: SaveNeeds['toast'], files: AppFiles, name: string, text: string): Promise<boolean> {
  let failure: unknown;
  for (const folder of ['EXTERNAL', 'DATA'] as const) {
    try {
      // A backup saved earlier today has the same name.
      await replaceFile(files, name, text, folder);
      const address = await files.uri(folder, name);
      toast(['Saved: {place}', { place: address.replace(/^file:\/\//, '') || name }]);
      return true;
    } catch (error) {
      failure = error;
      await files.delete(folder, `${name}.new`).catch(() => {});
    }
  }
  toast(['Could not save: {reason}', { reason: reasonOf(failure, say('unknown error')) }]);
  return false;
}
