/*
 * Builds a phone in memory: a bridge for the application and controls for the test. Files, keys,
 * permissions and the faults themselves lie on one disk, told apart by the start of their names,
 * so a new phone on the same disk finds them all. Calls that can fail look the faults up on the
 * disk each time, and `fail` and `heal` therefore work at once. What was shared and what the phone
 * hears live only as long as this phone object.
 */
import type { AppFiles, PhoneBridge, PhonePermission, ShareRequest } from '../../public/platform/phone-bridge.ts';
import { memoryDisk, type PhoneDisk } from './phone-disk.ts';

/** What can go wrong on a phone. */
export type PhoneFault =
  | 'keystore busy'
  | 'file missing'
  | 'file unreadable'
  /** Half of the text is written when the space runs out. */
  | 'storage full'
  /** Renaming never answers, as when the application is killed there. Start a new phone on the same disk. */
  | 'crash before rename'
  | 'share cancelled'
  | 'permission denied'
  /** There is no memory card. */
  | 'volume missing'
  | 'no share sheet'
  /** The next ones need `fakeNativeSqlite`. */
  | 'secret refused'
  | 'database locked'
  | 'database open to all'
  | 'database elsewhere'
  | 'rules ignored'
  /** In the middle of an entry. */
  | 'database full'
  /** After the first answer. */
  | 'connection lost';

export interface PhoneControls {
  /** Lasts until `heal`, also over a restart. */
  fail(...faults: PhoneFault[]): Promise<void>;
  heal(): Promise<void>;
  isFailing(fault: PhoneFault): Promise<boolean>;
  /** What went into the share sheet since the page started, with the contents of its files. */
  readonly shared: readonly (ShareRequest & { contents: readonly string[] })[];
  /** What the phone understands when the person speaks next. */
  hear(...matches: string[]): void;
}

export interface FakePhoneOptions {
  platform?: PhoneBridge['platform'];
  disk?: PhoneDisk;
}

/** A phone that works like a real one until it is told to fail. */
export function fakePhone({ platform = 'android', disk = memoryDisk() }: FakePhoneOptions = {}) {
  const shared: (ShareRequest & { contents: string[] })[] = [];
  // Until `hear` is called, listening ends with "No match".
  let words: readonly string[] | null = null;

  // Uses `stored` from the next line, which is fine because nothing calls it before both exist.
  const failing = async (fault: PhoneFault) => (await stored<PhoneFault[]>('faults', [])).includes(fault);
  const stored = async <T>(name: string, otherwise: T) => ((await disk.get(name)) ?? otherwise) as T;
  const files = appFiles(disk, failing);

  const refuseWhenBusy = async () => {
    if (await failing('keystore busy')) throw new Error('The keystore is busy');
  };

  const bridge: PhoneBridge = {
    isNative: true,
    platform,
    files,
    secureStorage: {
      async get(name) {
        await refuseWhenBusy();
        const value = await disk.get(`keystore/${name}`);
        // A name without a value is an error here and not an empty answer, so the caller has to
        // tell a first start from a failure.
        if (typeof value !== 'string') throw new Error('Item with given key does not exist');
        return value;
      },
      async set(name, value) {
        await refuseWhenBusy();
        await disk.set(`keystore/${name}`, value);
      },
    },
    share: {
      canShare: async () => !(await failing('no share sheet')),
      async share(request) {
        // Comes before the request is recorded, so a cancelled one doesn't appear in `shared`.
        if (await failing('share cancelled')) throw new Error('Share canceled');
        const contents = await Promise.all((request.files ?? []).map((uri) => disk.get(uri.slice(ADDRESS.length))));
        shared.push({ ...request, contents: contents.map(String) });
      },
    },
    permissions: {
      check: async () => ({
        camera: await stored<PhonePermission>('permission/camera', 'prompt'),
        microphone: await stored<PhonePermission>('permission/microphone', 'prompt'),
      }),
      async request(name) {
        const answer = (await failing('permission denied')) ? 'denied' : 'granted';
        // The answer is kept, so `check` still says `denied` after `heal`, until the permission is
        // requested again.
        await disk.set(`permission/${name}`, answer);
        return answer;
      },
      openSettings: async () => true,
    },
    speech: {
      available: async () => true,
      languages: async () => ['en-US', 'ur-PK'],
      // The same words are heard at every start until `hear` sets others.
      start: async () => (words ? { matches: words } : { status: 'error', message: 'No match' }),
      stop: async () => {},
    },
    haptics: { tap: async () => {} },
    startupTiming: { snapshot: async () => ({ activityCreatedMs: 40, nativeShellReadyMs: 180, snapshotAgeMs: 5 }) },
  };
  const controls: PhoneControls = {
    // Replaces the faults set before. To have two at once, name both in one call.
    fail: (...faults) => disk.set('faults', faults),
    heal: () => disk.delete('faults'),
    isFailing: failing,
    shared,
    hear: (...matches) => {
      words = matches;
    },
  };
  return { bridge, controls };
}

const ADDRESS = 'phone://';

function appFiles(disk: PhoneDisk, failing: (fault: PhoneFault) => Promise<boolean>): AppFiles {
  async function read(folder: string, path: string): Promise<string> {
    // Asked before `file missing`, so with both faults set the file is unreadable.
    if (await failing('file unreadable')) throw new Error('Input/output error');
    const text = (await failing('file missing')) ? undefined : await disk.get(`${folder}/${path}`);
    if (typeof text === 'string') return text;
    // The code tells a missing file from one that can't be read, which has none.
    throw Object.assign(new Error(`${path} does not exist`), { code: 'OS-PLUG-FILE-0008' });
  }

  return {
    read,
    stat: async (folder, path) => ({ size: (await read(folder, path)).length }),
    async write(folder, path, data) {
      if (folder === 'EXTERNAL' && (await failing('volume missing'))) throw new Error('The volume is not mounted');
      const full = await failing('storage full');
      // With a full disk the first half replaces what was there: of `abcdefg` only `abc` remains.
      // The error follows after that, so the caller is left with a broken file.
      await disk.set(`${folder}/${path}`, full ? data.slice(0, data.length / 2) : data);
      if (full) throw new Error('No space left on device');
    },
    async rename(folder, from, to) {
      // Stops before anything is moved. The old target and the new text under its first name both
      // stay on the disk.
      if (await failing('crash before rename')) return new Promise(() => {});
      // An existing target is overwritten. The source goes last, so a failed read leaves both as
      // they were.
      await disk.set(`${folder}/${to}`, await read(folder, from));
      await disk.delete(`${folder}/${from}`);
    },
    async delete(folder, path) {
      // Only for its errors: deleting a file that is missing fails, where the disk would stay
      // silent.
      await read(folder, path);
      await disk.delete(`${folder}/${path}`);
    },
    async list(folder, path) {
      // The closing slash keeps `DATA/logs2/x` out of a list of `logs`. An empty path means the
      // folder itself.
      const top = `${folder}/${path && `${path}/`}`;
      const below = (await disk.names()).filter((name) => name.startsWith(top));
      // There are no folders on the disk, just names with slashes. `DATA/a/b.txt` and
      // `DATA/a/c.txt` make one entry `a` in the list of `DATA`. A folder that doesn't exist gives
      // an empty list.
      return [...new Set(below.map((name) => name.slice(top.length).replace(/\/.*/, '')))];
    },
    async uri(folder, path) {
      // A file that can't be read has no address either.
      await read(folder, path);
      return `${ADDRESS}${folder}/${path}`;
    },
    checkPermissions: async () => ({ publicStorage: 'prompt' }),
  };
}
