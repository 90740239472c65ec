/** Keys that move through the entries of a closed list. Each of them sends a `change` event. */
const PASSING = /^(Arrow.*|Page.*|Home|End|[^ ])$/u;

/**
 * Calls `choose` when somebody has chosen from a list that does something at once, such as adding goods. Entries that the keys
 * only pass on a closed list don't count: one is chosen by Enter, or by leaving the list.
 */
export function onChosen(list: HTMLSelectElement, choose: () => unknown): void {
  let isPassing = false;
  let isWaiting = false;
  const take = () => {
    isWaiting = false;
    choose();
  };
  list.addEventListener('keydown', (event) => {
    const { key, altKey } = event;
    if (key === 'Enter' && isWaiting) {
      event.preventDefault();
      take();
    }
    if (key !== 'Tab' && key !== 'Shift') isPassing = !altKey && PASSING.test(key);
  });
  list.addEventListener('pointerdown', () => {
    isPassing = false;
  });
  list.addEventListener('change', () => {
    if (isPassing) isWaiting = true;
    else take();
  });
  list.addEventListener('blur', () => {
    isPassing = false;
    // If only the window has lost the focus, the list is still active, and nothing is chosen.
    if (isWaiting && document.activeElement !== list) take();
  });
}
