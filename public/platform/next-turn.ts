/**
 * Await it between two pieces of long work: the page answers whoever taps, and goes on sooner than after any timer. In the
 * background it goes on once the page has nothing else to do.
 */
export function nextTurn(priority: TaskPriority = 'user-visible'): Promise<void> {
  // Thousands of ports that were used once would hold up the page for a tenth of a second when the browser clears them away.
  if ('scheduler' in globalThis) return scheduler.postTask(() => {}, { priority });
  const { port1, port2 } = new MessageChannel();
  return new Promise<void>((resolve) => {
    port1.onmessage = () => {
      port1.close();
      resolve();
    };
    port2.postMessage(null);
  });
}
