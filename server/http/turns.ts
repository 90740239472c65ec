import { setImmediate as turn } from 'node:timers/promises';

/** How long others wait at most for work that takes its time. */
const AT_ONCE_MS = 10;

/** For work that would block the server for long. Awaited between its steps, the returned function lets other requests in. */
export function takeTurns(): () => Promise<void> | undefined {
  let began = performance.now();
  const pause = async () => {
    await turn();
    began = performance.now();
  };
  return () => (performance.now() - began < AT_ONCE_MS ? undefined : pause());
}
