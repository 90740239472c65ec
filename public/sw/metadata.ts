import type { WorkerScope } from './scope.ts';

const UI_META_CACHE = 'riridarez-ui-release-meta-v4';
const META_ROOT = '/__zarlen_ui_release__/';

export type Metadata = ReturnType<typeof createMetadata>;

/** The worker's notes. The browser may stop a worker at any moment, so nothing that matters lives in its memory alone. */
export function createMetadata({ origin, caches }: WorkerScope) {
  const root = `${origin}${META_ROOT}`;
  let opened: Promise<Cache> | undefined;
  const open = () => {
    opened ??= caches.open(UI_META_CACHE).catch((failure) => {
      opened = undefined;
      throw failure;
    });
    return opened;
  };
  /** Notes for which a full device has no room. Its pages must open all the same. */
  const unsaved = new Map<string, object>();

  async function mustWrite(key: string, value: object) {
    await (await open()).put(root + key, jsonAnswer(value));
    unsaved.delete(key);
  }

  return {
    async read(key: string): Promise<Record<string, unknown> | null> {
      const entry = await (await open()).match(root + key);
      const value: unknown = unsaved.get(key) ?? (await entry?.json().catch(() => null));
      return typeof value === 'object' && value !== null ? { ...value } : null;
    },

    mustWrite,
    write: (key: string, value: object) => mustWrite(key, value).catch(() => void unsaved.set(key, value)),

    async remove(key: string) {
      unsaved.delete(key);
      await (await open()).delete(root + key);
    },

    /** What follows the prefix in the keys that begin with it. */
    async list(prefix: string) {
      const saved = (await (await open()).keys()).map(({ url }) => url.slice(root.length));
      const keys = [...new Set([...saved, ...unsaved.keys()])];
      return keys.filter((key) => key.startsWith(prefix)).map((key) => key.slice(prefix.length));
    },
  };
}

export const jsonAnswer = (value: object) =>
  new Response(JSON.stringify(value), { headers: { 'Content-Type': 'application/json' } });
