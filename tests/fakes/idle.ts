import { setImmediate as nextTurn } from 'node:timers/promises';

/** Encryption runs beside this thread, where the event loop doesn't show it. */
const encrypting = new Set<Promise<unknown>>();

Object.defineProperty(crypto, 'subtle', {
  configurable: true,
  value: new Proxy(crypto.subtle, {
    get: (subtle, name) =>
      function watched(...inputs: unknown[]) {
        const work: Promise<unknown> = Reflect.apply(Reflect.get(subtle, name), subtle, inputs);
        encrypting.add(work);
        const done = () => encrypting.delete(work);
        work.then(done, done);
        return work;
      },
  }),
});

/** Ends when nothing goes on any more but waiting for a clock or a server: promises, IndexedDB and encryption are done. */
export async function idle(): Promise<void> {
  do {
    await Promise.allSettled(encrypting);
    await nextTurn();
  } while (encrypting.size > 0 || process.getActiveResourcesInfo().includes('Immediate'));
}
