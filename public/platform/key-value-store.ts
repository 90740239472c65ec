import type { KeyValueStore } from './platform.ts';

/** Makes a browser storage safe to use. It is asked for anew each time, because the mere asking may be refused. */
export function keyValueStore(storage: () => Storage): KeyValueStore {
  const attempt = <T>(work: (storage: Storage) => T): T | undefined => {
    try {
      return work(storage());
    } catch {
      return undefined;
    }
  };
  const done = (work: (storage: Storage) => void): boolean =>
    attempt((open) => {
      work(open);
      return true;
    }) ?? false;

  return {
    read: (key) => attempt((open) => open.getItem(key)),
    readJson: (key) => attempt((open) => JSON.parse(open.getItem(key) ?? '')),
    write: (key, text) => done((open) => open.setItem(key, text)),
    mustWrite: (key, text) => storage().setItem(key, text),
    remove: (key) => done((open) => open.removeItem(key)),
    keys: () => attempt((open) => Array.from({ length: open.length }, (_, at) => open.key(at) ?? '')),
  };
}
