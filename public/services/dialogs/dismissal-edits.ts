import type { Dismissal } from '../../shared/dismissal.ts';
import { clean, settleForms, touch, touchPage } from './dismissal-drafts.ts';
import { currentPage } from './dismissal-layers.ts';
import { isHeld, type Stakes } from './dismissal-stakes.ts';

interface Edited {
  readonly stakes: Stakes;
  /** Looks anew at what is open, as a draft begins or ends. */
  refresh(): void;
  /** The page is being left: what its fields do then is nobody's edit. */
  isLeaving(): boolean;
  /** The person goes on in a layer that was saved. */
  stay(): void;
}

/** Hears what is typed, in layers and on pages, and gives what its owners tell of it themselves. */
export function watchEdits({ stakes, refresh, isLeaving, stay }: Edited): Pick<Dismissal, 'markDirty' | 'markClean'> {
  const { drafts } = stakes;

  function markDirty(element: Element, form?: HTMLFormElement): void {
    const page = element.closest('.page');
    if (!page || isLeaving()) return;
    const draft = stakes.draftOf(page);
    const isKnown = isHeld(draft);
    touchPage(page, draft, form);
    if (!isKnown) refresh();
  }

  function noteEdit({ target }: Event): void {
    if (!(target instanceof Element) || target.closest('[data-no-draft]')) return;
    const layer = target.closest('dialog, .overlay, .sheetwrap');
    if (layer) {
      refresh();
      const draft = drafts.get(layer);
      if (draft) touch(draft);
      return;
    }
    if (!currentPage()?.contains(target)) return;
    const isRegion = target.closest('[data-protect-navigation], .sale-grid, #p-pos') !== null;
    const form = target.closest('form');
    if (isRegion) markDirty(target);
    else if (form) markDirty(target, form);
  }

  function noteReset({ target }: Event): void {
    const page = target instanceof Element && target.closest('.page');
    if (!page) return;
    settleForms(page, drafts.get(page), target);
    refresh();
  }

  for (const type of ['input', 'change']) document.addEventListener(type, noteEdit, { capture: true });
  document.addEventListener('reset', noteReset, { capture: true });

  return {
    markDirty,
    markClean(element, { goesOn = false } = {}) {
      clean(element, drafts.get(element));
      if (goesOn) stay();
      refresh();
    },
  };
}
