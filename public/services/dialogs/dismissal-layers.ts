import { byName } from '../../core/by-name.ts';
import { DRAWER } from '../../core/widths.ts';

/** What lies over the page, from the lowest to the highest. */
const KINDS = [
  '#side.on, #rside.on, #sidebar.open, #actionSheet.open',
  '.sheetwrap.on',
  '.overlay:not([data-dialog-closed])',
  'dialog[open]:not([data-dismiss-guard])',
];

/** They end only by the person's answer: the lock of the book, and recovery codes that are never shown again. */
const MUST_ANSWER = '#pinSheet:not([data-may-close]), #codesSheet';

/** The shell's and that of the hosted front end. On a wide screen the menu is part of the page. */
const MENUS = '#side, #sidebar';

/** Everything that a person can close now. */
export function openLayers(): HTMLElement[] {
  return byName('#side #rside #sidebar #actionSheet .sheetwrap .overlay dialog', KINDS.join()).filter(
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

function isShown(element: HTMLElement): boolean {
  return element.getClientRects().length > 0 && !element.hidden && !element.closest('[data-dialog-closed]');
}
