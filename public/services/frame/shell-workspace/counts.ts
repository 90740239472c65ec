const SAYS_NOTHING = new Set(['', '0', '—', '-']);

/** Hides every count of the menu that says nothing, whoever writes it. */
export function quietCounts(list: Element): void {
  function quiet(): void {
    for (const count of list.querySelectorAll<HTMLElement>('.workspace-count')) {
      const isEmpty = SAYS_NOTHING.has(count.textContent.trim());
      if (count.hidden !== isEmpty) count.hidden = isEmpty;
    }
  }
  quiet();
  new MutationObserver(quiet).observe(list, { subtree: true, childList: true, characterData: true });
}
