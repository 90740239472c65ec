/** Keys with which a closed list goes from entry to entry. It says each time that it has changed. */
const PASSING = /^(Arrow.*|Page.*|Home|End|[^ ])$/u;

/**
 * Hears what somebody chooses in a list, where that does something at once: adds goods, or changes a record. What keys come by
 * on a closed list is chosen by Enter, or on the way out.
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
    // Another window has the keys for a while.
    if (isWaiting && document.activeElement !== list) take();
  });
}
