import { isOfLongList } from '../core/long-list.ts';
import { followPerson } from '../core/persons-place.ts';
import { keepTypedAhead } from '../core/typed-ahead.ts';
import type { Platform } from '../platform/platform.ts';
import { publish } from '../shared/publish.ts';
import { isPage } from './dialogs/dismissal-layers.ts';
import { focusBack } from './dialogs/focus-back.ts';
import { screenChanged } from './dialogs/second-tap.ts';
import { isolate, staysInUse } from './shell-accessibility/background.ts';
import { equip, holderOf, pressByKey } from './shell-accessibility/control-roles.ts';
import { createHoverNames, ICON_CONTROLS } from './shell-accessibility/hover-names.ts';
import { controlsOf, isOpenLayer, isVisible, topLayer } from './shell-accessibility/layers.ts';
import { bindSkipButtons } from './shell-accessibility/pages.ts';
import { keepPressed } from './shell-accessibility/pressed.ts';

/** So many elements that arrive together are looked through as one part of the page. */
const MANY = 20;

const DRAWER_NAMES: Readonly<Record<string, string>> = { side: 'Business menu', rside: 'Account and notifications' };

/**
 * Keeps the pages usable by keyboard and with a screen reader, without the help of any screen: what opens over the page
 * holds the focus until it closes, and then gives it back.
 */
export function installAccessibility(platform: Platform): void {
  const { timers } = platform;
  const hoverNames = publish('ZarlenHoverNames', createHoverNames());
  /** Where the focus was when a layer opened. */
  const invokers = new WeakMap<Element, Element | null>();
  let active: HTMLElement | undefined;
  let lastFocus: Element | null = null;
  let titles = 0;

  function refresh(changed: Iterable<ParentNode> = []): void {
    for (const part of changed) equip(part);
    const top = topLayer();
    isolate(top);
    if (top === active) return;
    screenChanged(platform);

    const closed = active && !isOpenLayer(active) ? active : undefined;
    const returnTo = closed && takeInvoker(closed);
    active = top;
    if (!top) {
      if (isFocusLost(closed)) focusBack(returnTo);
      return;
    }
    // A layer that takes the place of another one gives the focus back to where that one came from.
    const isElsewhere = isFocusLost() || top.contains(document.activeElement);
    remember(top, returnTo ?? (isElsewhere && lastFocus?.isConnected ? lastFocus : document.activeElement));
    present(top);
    if (top.contains(document.activeElement)) return;
    if (!returnTo || !top.contains(returnTo) || !focusBack(returnTo)) enter(top);
  }

  function remember(layer: Element, invoker: Element | null): void {
    if (!invokers.has(layer)) invokers.set(layer, invoker);
  }

  /** What opened the layer. A question may close together with the dialog that it was about: then what opened that. */
  function takeInvoker(layer: Element): Element | null | undefined {
    const invoker = invokers.get(layer);
    invokers.delete(layer);
    let around = invoker?.parentElement;
    while (around && !invokers.has(around)) around = around.parentElement;
    return around && !isOpenLayer(around) ? takeInvoker(around) : invoker;
  }

  function present(layer: HTMLElement): void {
    if (!layer.hasAttribute('role')) layer.setAttribute('role', 'dialog');
    layer.setAttribute('aria-modal', 'true');
    layer.tabIndex = -1;
    if (layer.hasAttribute('aria-label') || layer.hasAttribute('aria-labelledby')) return;
    const name = DRAWER_NAMES[layer.id];
    const heading = layer.querySelector('h4, h3, h2');
    if (name) {
      layer.setAttribute('aria-label', name);
    } else if (heading) {
      heading.id ||= `zarlen-sheet-title-${++titles}`;
      layer.setAttribute('aria-labelledby', heading.id);
    }
  }

  function followFocus({ target }: FocusEvent): void {
    if (!(target instanceof Element)) return;
    const top = topLayer();
    if (top && !top.contains(target) && !staysInUse(target, top)) {
      remember(top, lastFocus);
      enter(top);
      return;
    }
    // Who gives the focus in the moment of opening is sooner than whoever notices the layer.
    if (top !== active && top?.contains(target)) refresh();
    lastFocus = target;
  }

  /** Who leaves a field for the page itself isn't led back to it. A button that was switched off loses the focus unasked. */
  function forgetFocus({ target, relatedTarget }: FocusEvent): void {
    const isLeft = !relatedTarget && document.hasFocus();
    if (isLeft && target instanceof Element && !target.matches(':disabled')) lastFocus = null;
  }

  function followKey(event: KeyboardEvent): void {
    pressByKey(event);
    // Other keys lead nowhere, and a scanner types a dozen at once.
    if (event.key !== 'Escape' && event.key !== 'Tab') return;
    refresh();
    if (!active || event.defaultPrevented) return;
    if (event.key === 'Escape' && !globalThis.ZarlenDismissal) {
      const close = active.closest('.sheetwrap')?.querySelector<HTMLElement>(CLOSES_SHEET);
      if (close) event.preventDefault();
      close?.click();
    }
    if (event.key === 'Tab') keepInside(active, event);
  }

  function followChanges(changes: readonly MutationRecord[]): void {
    const changed = new Set<ParentNode>();
    for (const { type, target, attributeName, addedNodes } of changes) {
      if (!(target instanceof Element) || attributeName === 'inert') continue;
      const holder = holderOf(target);
      if (holder) changed.add(holder);
      if (type === 'attributes' || addedNodes.length > MANY) changed.add(target);
      else for (const node of addedNodes) if (node instanceof Element) changed.add(node);
      if (attributeName === 'class' && isPage(target)) screenChanged(platform, target);
      // A dialog is there before the first frame that shows it.
      if (attributeName === 'class' && target.matches('.overlay.in')) screenChanged(platform);
    }
    if (changes.every(isOfLongList)) for (const part of changed) equip(part);
    else refresh(changed);
  }

  /** Parts whose controls may have another name, or another content, since the last frame. */
  const renamed = new Set<Element>();
  function nameSoon(changes: readonly MutationRecord[]): void {
    if (renamed.size === 0) {
      timers.nextFrame(() => {
        for (const part of renamed) if (part.isConnected) hoverNames.apply(part);
        renamed.clear();
      });
    }
    for (const { type, target, addedNodes } of changes) {
      if (!(target instanceof Element)) continue;
      const control = target.closest(ICON_CONTROLS);
      // Around those that came, controls are named as before.
      if (control || type === 'attributes' || addedNodes.length > MANY) renamed.add(control ?? target);
      else for (const node of addedNodes) if (node instanceof Element) renamed.add(node);
    }
  }

  followPerson();
  keepTypedAhead();
  document.addEventListener('focusin', followFocus);
  document.addEventListener('focusout', forgetFocus);
  document.addEventListener('keydown', followKey);
  const everywhere = { subtree: true, childList: true };
  const opening = ['class', 'hidden', 'inert', 'open'];
  new MutationObserver(followChanges).observe(document.body, { ...everywhere, attributeFilter: opening });
  new MutationObserver(nameSoon).observe(document.body, { ...everywhere, attributeFilter: ['aria-label'] });
  bindSkipButtons();
  keepPressed(platform);
  refresh([document]);
  hoverNames.apply();
}

const CLOSES_SHEET = '[data-close], [data-daily="reminder-close"]';

/** Whoever has moved the focus on keeps it: only what a closed layer leaves behind goes back. */
function isFocusLost(closed?: Element): boolean {
  const { activeElement } = document;
  if (!activeElement || activeElement === document.body) return true;
  return closed?.contains(activeElement) === true || !isVisible(activeElement);
}

/** What stands above the first control is read first. */
const enter = (layer: HTMLElement) => (controlsOf(layer)[0] ?? layer).focus({ preventScroll: true });

/** Tab goes round within the layer. */
function keepInside(layer: HTMLElement, event: KeyboardEvent): void {
  const controls = controlsOf(layer);
  const at = event.target instanceof HTMLElement ? controls.indexOf(event.target) : -1;
  const isAtEdge = at < 0 || at === (event.shiftKey ? 0 : controls.length - 1);
  if (!isAtEdge) return;
  event.preventDefault();
  (controls.at(event.shiftKey ? -1 : 0) ?? layer).focus();
}
