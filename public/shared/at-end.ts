/** Does it once the signal has ended, also where that was before: a page may be left while it still waits for an answer. */
export function atEnd(signal: AbortSignal, stop: () => void): void {
  if (signal.aborted) stop();
  else signal.addEventListener('abort', stop, { once: true });
}
