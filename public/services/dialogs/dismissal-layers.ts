import { byName } from '../../core/by-name.ts';
import { isFocusLost } from '../../core/persons-place.ts';
import { DRAWER } from '../../core/widths.ts';
import type { DismissalOwner } from '../../shared/dismissal.ts';

/** What lies over the page, from the lowest to the highest. */
const KINDS = [
  '#side.on, #rside.on, #sidebar.open, #actionSheet.open, .workspace-popover:not([hidden]), .workspace-more[data-back-closes]',
  '.sheetwrap.on',
  '.overlay:not([data-dialog-closed])',
  'dialog[open]:not([data-dismiss-guard])',
];

const NAMES = '#side #rside #sidebar #actionSheet .workspace-popover .workspace-more .sheetwrap .overlay dialog';

/** Layers that end only by the person's answer: the lock of the book, and recovery codes that are never shown again. */
const MUST_ANSWER = '#pinSheet:not([data-may-close]), #codesSheet';

/** The menus of the shell and of the hosted front end. On a wide screen they are part of the page. */
const MENUS = '#side, #sidebar';

/** Everything that a person can close now. */
export function openLayers(): HTMLElement[] {
  return byName(NAMES, KINDS.join()).filter(
    (layer) => isShown(layer) && !layer.matches(MUST_ANSWER) && (!layer.matches(MENUS) || matchMedia(DRAWER).matches),
  );
}

/** The higher, the nearer to the person. */
export const heightOf = (layer: Element): number => KINDS.findIndex((kind) => layer.matches(kind));

/** Codes that are never shown again must not go with a Back either. */
export const showsCodes = (): boolean => {
  const codes = document.querySelector<HTMLElement>('#codesSheet.on');
  return codes !== null && isShown(codes);
};

export const currentPage = (): HTMLElement | null => byName('.page', '.on')[0] ?? null;

export const isPage = (element: Element): boolean => element.classList.contains('page');

/** Closes a layer as its owner does, or as a press of its own button would. */
export function closeLayer(
  layer: Element,
  owner: DismissalOwner | undefined,
  press: (control: HTMLElement | null) => void,
): void {
  const shell = globalThis.DodevaVhellDismissal;
  if (owner) {
    owner.close();
  } else if (layer instanceof HTMLDialogElement) {
    const isFree = layer.dispatchEvent(new Event('cancel', { cancelable: true }));
    if (isFree && layer.open) layer.close();
  } else if (layer.matches('.overlay')) {
    press(layer.querySelector<HTMLElement>('[data-close]'));
  } else if (layer instanceof HTMLElement && layer.matches('.sheetwrap')) {
    shell?.close(layer);
  } else {
    shell?.drawers();
  }
}

/** Puts the focus where it was when the layer opened. Whoever has moved it on meanwhile keeps it. */
export function giveFocusBack(layer: Element, origin: Element | null): void {
  const isLeftBehind = isFocusLost() || layer.contains(document.activeElement);
  if (isLeftBehind && origin instanceof HTMLElement && !origin.closest('[inert]')) {
    origin.focus({ preventScroll: true });
  }
}

/** The page below a layer doesn't scroll. */
export function createScrollHold() {
  let held: { readonly main: HTMLElement; readonly overflow: string } | undefined;
  return {
    hold(isOn: boolean): void {
      // Messages then show above it, and nothing else of the page floats.
      document.documentElement.classList.toggle('has-layer', isOn);
      const main = document.querySelector<HTMLElement>('#zarlenRoot #main');
      if (isOn && !held && main) {
        held = { main, overflow: main.style.overflow };
        main.style.overflow = 'hidden';
      } else if (!isOn && held) {
        held.main.style.overflow = held.overflow;
        held = undefined;
      }
    },
  };
}

function isShown(element: HTMLElement): boolean {
  return element.getClientRects().length > 0 && !element.hidden && !element.closest('[data-dialog-closed]');
}
