/** Runs `work` once a burst of calls has been over for so long, with what the last call gave. */
export function debounce<Args extends readonly unknown[]>(
  work: (...args: Args) => unknown,
  ms = 250,
): (...args: Args) => void {
  let waiting: ReturnType<typeof setTimeout> | undefined;
  return (...args) => {
    clearTimeout(waiting);
    waiting = setTimeout(() => work(...args), ms);
  };
}
