import { type AppFiles, isMissing } from '../platform/phone-bridge.ts';
import type { Platform } from '../platform/platform.ts';
import { onRelease } from '../shared/release-events.ts';
import { localKeys } from '../shared/storage-keys.ts';

/** The copies in the phone's cache that the share sheet hands on. They hold the business's figures, so none may stay. */
export interface StagedFiles {
  /** Call it before the writing, so that a crash in between leaves no file that nobody knows. */
  stage(path: string): void;
  /** Call it after the sharing, however it ended. The file goes with its business, or at the next start. */
  release(path: string): void;
}

const lists = new WeakMap<AppFiles, StagedFiles>();

/** The one list of this phone: a second would overwrite it. */
export function stagedFiles(platform: Platform, files: AppFiles): StagedFiles {
  const list = lists.get(files) ?? createStagedFiles(platform, files);
  lists.set(files, list);
  return list;
}

function createStagedFiles({ storage, page }: Platform, files: AppFiles): StagedFiles {
  const staged = new Set(storedPaths());
  const active = new Set<string>();
  const leaving = new Set(staged);

  function storedPaths(): string[] {
    const kept = storage.local.readJson(localKeys.stagedFiles);
    return Array.isArray(kept) ? kept.filter((path) => typeof path === 'string') : [];
  }

  function remember(): void {
    storage.local.write(localKeys.stagedFiles, JSON.stringify([...staged]));
  }

  async function cleanUp(): Promise<void> {
    for (const path of [...leaving]) {
      if (active.has(path) || !(await isDeleted(path))) continue;
      staged.delete(path);
      leaving.delete(path);
      remember();
    }
  }

  /** A file that can't be deleted now stays listed for the next time. */
  async function isDeleted(path: string): Promise<boolean> {
    try {
      await files.delete('CACHE', path);
      return true;
    } catch (error) {
      return isMissing(error);
    }
  }

  onRelease(page, 'document', () => {
    for (const path of staged) leaving.add(path);
    void cleanUp();
  });
  void cleanUp();

  return {
    stage(path) {
      active.add(path);
      staged.add(path);
      remember();
    },
    release(path) {
      active.delete(path);
      if (leaving.has(path)) void cleanUp();
    },
  };
}
