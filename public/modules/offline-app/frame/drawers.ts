/*
 * Keeps two side panels, the menu and the account, in step with their buttons, the scrim, keyboard
 * focus and the attributes that assistive technology reads. Buttons, scrim, Escape and a change of
 * width all end in `drawers`, which sets the whole state from two booleans, so no caller has to
 * undo what another did. The open state lives in the `on` classes and in `workspace-collapsed` on
 * the root, not in variables. Translating the labels is separate work and may be repeated.
 */
import { setAttribute } from '../../../core/attributes.ts';
import { DRAWER } from '../../../core/widths.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';

/** The menu on one side and the account on the other. On a wide screen the menu is part of the page. */
export interface DrawerFunctions {
  /** Opens or closes each. */
  drawers(side: boolean, account: boolean): void;
  /** Makes the menu's labels translatable. */
  translatableSide(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends DrawerFunctions {}
}

const STOPS = 'button, input, select, textarea, summary, a[href], [tabindex]';

export function installDrawers(shell: Shell): DrawerFunctions {
  const { $, $$, root } = shell;
  const { onTap } = formControls(shell);
  const narrow = matchMedia(DRAWER);
  const menu = $('#side');
  const isOpen = (id: string) => $(id)?.classList.contains('on') ?? false;

  function drawers(side: boolean, account: boolean): void {
    const covers = narrow.matches;
    // Outside the narrow layout, a collapsed menu stays so until the menu is asked for:
    // `drawers(false, true)` keeps the class, `drawers(true, false)` takes it away.
    const isCollapsed = !covers && !side && root.classList.contains('workspace-collapsed');
    const accountDrawer = $('#rside');
    const button = $('#menuBtn');
    menu?.classList.toggle('on', side);
    accountDrawer?.classList.toggle('on', account);
    root.classList.toggle('workspace-collapsed', isCollapsed);
    $('#scrim')?.classList.toggle('on', (side && covers) || account);
    if (side) menu?.setAttribute('data-opened', '');
    if (account) accountDrawer?.setAttribute('data-opened', '');
    if (button) {
      setAttribute(button, 'aria-expanded', String(covers ? side : !isCollapsed));
      setAttribute(button, 'aria-controls', 'side');
    }
    if (accountDrawer) {
      setAttribute(accountDrawer, 'inert', account ? null : '');
      if (!account) {
        accountDrawer.removeAttribute('role');
        accountDrawer.removeAttribute('aria-modal');
      }
    }
    if (!menu) return;
    // Read before the menu turns inert, because an inert element can't keep the focus.
    const hadFocus = menu.contains(document.activeElement);
    // Has to come before `menu.focus` below: while inert, the menu couldn't take the focus.
    setAttribute(menu, 'inert', covers && !side ? '' : null);
    if (covers && side) {
      menu.setAttribute('role', 'dialog');
      menu.setAttribute('aria-modal', 'true');
      if (!hadFocus) menu.focus({ preventScroll: true });
    } else {
      setAttribute(menu, 'role', 'navigation');
      menu.removeAttribute('aria-modal');
      // Focus returns to the button only if it was in the menu, so closing doesn't pull it away
      // from elsewhere.
      if (covers && hadFocus) button?.focus({ preventScroll: true });
    }
  }

  onTap('#menuBtn', () => {
    if (narrow.matches) return drawers(!isOpen('#side'), false);
    // Toggled first, because `drawers` reads this class: an expanded menu gets it here,
    // `isCollapsed` becomes true and `aria-expanded` turns "false".
    root.classList.toggle('workspace-collapsed');
    drawers(false, false);
  });
  function showAccount(): void {
    drawers(false, true);
    shell.callIfThere('renderAttentionNow');
  }
  onTap('#rmenuBtn', () => (isOpen('#rside') ? drawers(false, false) : showAccount()));
  onTap('#bellBtn', () => {
    showAccount();
    $('#rside .attention-list')?.scrollIntoView({ block: 'nearest' });
  });
  $('#scrim')?.addEventListener('click', () => drawers(false, false));
  // Neither state fits the other width: an open dialog must become plain navigation again, and a
  // closed menu must stop being inert once it is part of the page.
  narrow.addEventListener('change', () => drawers(false, false));

  menu?.addEventListener('keydown', (event) => {
    if (!narrow.matches || !isOpen('#side')) return;
    if (event.key === 'Escape') {
      drawers(false, false);
      $('#menuBtn')?.focus();
    }
    if (event.key !== 'Tab') return;
    // Collected at each Tab, since entries may have been hidden or shown since the last one.
    const stops = $$(STOPS, menu).filter((stop) => stop.tabIndex >= 0 && !stop.matches(':disabled') && isShown(stop));
    const [first, last] = [stops[0], stops.at(-1)];
    const { activeElement } = document;
    // Opening focuses the menu itself, so Shift+Tab from there must wrap to the last stop. Without
    // stops, Tab stays where it is.
    if (event.shiftKey && (activeElement === first || activeElement === menu)) move(event, last);
    else if (!event.shiftKey && (activeElement === last || stops.length === 0)) move(event, first);
  });

  return {
    drawers,

    translatableSide() {
      if (!menu) return;
      for (const title of $$('.grp-t', menu)) {
        // Only the first call takes the text as key; later it may be a translation.
        title.dataset.grp ??= title.textContent.trim();
        title.dataset.i18n = title.dataset.grp;
      }
      for (const entry of $$('.nav', menu)) labelEntry(entry);
      for (const tag of $$('.mod-tag', menu)) {
        // A busy tag is blank on purpose until the modules are known; a key would fill it too
        // early.
        if (tag.getAttribute('aria-busy') !== 'true') tag.dataset.i18n = keyOf(tag);
      }
      globalThis.ZarlenI18n?.applyTo(menu);
    },
  };
}

/**
 * An element under `display: none` has no boxes, also when an ancestor hides it.
 */
const isShown = (element: Element) => element.getClientRects().length > 0;

function move(event: Event, stop: HTMLElement | undefined): void {
  event.preventDefault();
  stop?.focus();
}

/** The entry's name gets an element of its own, beside the icon and the counts. */
function labelEntry(entry: HTMLElement): void {
  if (entry.querySelector('.nl')) return;
  const text = [...entry.childNodes].find((node) => node.nodeType === Node.TEXT_NODE && node.textContent?.trim());
  if (!text) return;
  const label = document.createElement('span');
  label.className = 'nl';
  label.textContent = text.textContent?.trim() ?? '';
  label.dataset.i18n = label.textContent;
  text.replaceWith(label);
}

/** The English words of a tag; what it shows may be translated by now. */
function keyOf(tag: HTMLElement): string {
  if (tag.classList.contains('mod-tag--off')) return tag.dataset.i18n ?? tag.textContent;
  return tag.classList.contains('mod-tag--copy') ? 'read offline' : 'needs internet';
}
