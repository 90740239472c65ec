/*
 * Works out whether the simple or the professional layout is in force for the signed-in user, and
 * spreads the answer. A choice goes into a map in memory and into local storage, and is read back
 * in that order. `apply` combines it with the width of the display, hands the result to the
 * display each time and to listeners and the page's event only when it has changed. Changes of
 * identity and of the display run the same `apply`, so nothing else has to keep them in step.
 */
import { PHONE_ON_ITS_SIDE } from '../../core/widths.ts';
import type { Platform } from '../../platform/platform.ts';
import { send } from '../../shared/events.ts';
import type { InterfaceMode, InterfaceModeName } from '../../shared/interface-mode.ts';
import { TRADE_PAGES } from '../../shared/pages.ts';
import { publish } from '../../shared/publish.ts';
import { onRelease } from '../../shared/release-events.ts';
import { localKeys } from '../../shared/storage-keys.ts';

const MODES: readonly InterfaceModeName[] = ['simple', 'professional'];

const SIMPLE_PAGES = [
  ['dashboard', 'actions'],
  ['pos', 'salesnew', 'invoices', 'customers', 'parties', 'debtors', 'collections'],
  ['purchases', 'suppliers', 'creditors', 'payments', 'expenses'],
  ['stock', 'lowstock'],
  ['reports', 'sync', 'settings'],
  TRADE_PAGES,
].flat();

/** Where the layout shows. */
export interface Display {
  isPhone(): boolean;
  onChange(callback: () => void): void;
  /** Tells the style sheets. */
  show(mode: InterfaceModeName, isPhone: boolean): void;
}

export function createInterfaceMode({ storage, page }: Platform, display: Display): InterfaceMode {
  /** What was chosen since the page was loaded. It holds also where the storage refuses. */
  const chosen = new Map<string, InterfaceModeName>();
  const listeners = new Set<(mode: InterfaceModeName) => void>();
  // Undefined until the first `apply`, which therefore always counts as a change and is announced.
  let applied: InterfaceModeName | undefined;

  function stored(): Record<string, unknown> {
    const value = storage.local.readJson(localKeys.interfaceModes);
    // Null, an array or a bare text in the storage counts as no choices at all.
    return typeof value === 'object' && value !== null && !Array.isArray(value) ? { ...value } : {};
  }

  function choiceOf(userId: string): InterfaceModeName | undefined {
    const all = stored();
    // Only an own key counts: an id such as 'constructor' would otherwise find what every object
    // inherits.
    const choice = chosen.get(userId) ?? (Object.hasOwn(all, userId) ? all[userId] : undefined);
    // A stored value that isn't one of the modes, such as 'compact', gives undefined.
    return MODES.find((mode) => mode === choice);
  }

  function choose(userId: string, mode: InterfaceModeName): boolean {
    // Set before the write, so that `apply` finds the new choice even where the storage refuses
    // it.
    chosen.set(userId, mode);
    // The record is read afresh and spread, so that the choices of other users on this device stay
    // in it.
    const isKept = storage.local.write(localKeys.interfaceModes, JSON.stringify({ ...stored(), [userId]: mode }));
    apply();
    return isKept;
  }

  function get(): InterfaceModeName {
    const userId = signedIn();
    return (userId && choiceOf(userId)) || 'professional';
  }

  // On a wide display a user who chose 'simple' has 'simple' from `get` but 'professional' from
  // here.
  const effective = () => (display.isPhone() ? get() : 'professional');

  function apply(): InterfaceModeName {
    const mode = effective();
    display.show(mode, display.isPhone());
    if (mode === applied) return mode;
    // Set before the round, so that a listener which calls `apply` again returns at the check
    // above instead of starting another round.
    applied = mode;
    // A copy, so that subscribing or unsubscribing within a listener doesn't alter this round.
    for (const listener of [...listeners]) {
      try {
        listener(mode);
      } catch (error) {
        console.error('[shell] a listener of the interface mode failed', error);
      }
    }
    send(page, 'zarlen:interface-mode-change', { mode });
    return mode;
  }

  onRelease(page, 'identity', apply);
  display.onChange(apply);

  return {
    modes: [...MODES],
    simpleIds: [...SIMPLE_PAGES],
    get,
    effective,
    isPhone: () => display.isPhone(),
    set(mode) {
      if (!MODES.includes(mode)) throw new Error('Unknown interface mode');
      const userId = signedIn();
      if (!userId) throw new Error('Sign in to choose an interface');
      return choose(userId, mode);
    },
    // A choice that exists already stays, whichever it is. True says that 'simple' was chosen
    // here, not that the storage kept it.
    initialiseNewUser(userId) {
      if (!userId || choiceOf(userId)) return false;
      choose(userId, 'simple');
      return true;
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    apply,
  };
}

export const installInterfaceMode = (platform: Platform) =>
  publish('ZarlenInterfaceMode', createInterfaceMode(platform, pageDisplay()));

const signedIn = () => globalThis.ZarlenTenantSession?.context()?.userId || undefined;

function pageDisplay(): Display {
  const [phone, paper] = [matchMedia(PHONE_ON_ITS_SIDE), matchMedia('print')];
  let isPhone = phone.matches;
  return {
    isPhone() {
      // A sheet is wider than the phone whose page goes on it.
      if (!paper.matches) isPhone = phone.matches;
      return isPhone;
    },
    onChange: (callback) => phone.addEventListener('change', callback),
    show(mode, isPhone) {
      const root = document.getElementById('zarlenRoot');
      if (root) Object.assign(root.dataset, { interfaceMode: mode, phone: String(isPhone) });
    },
  };
}
