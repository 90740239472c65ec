/*
 * Opens the offline shell on a fake platform with the real book lock, vault and tenant session, so
 * tests can follow a book through PIN, saving and reload. All of them share one platform, whose
 * page object carries the tenant events from which the shell opens or clears its view. Pulling
 * from the server is replaced by a small object that tests can read and steer. openPage builds a
 * single page, reload builds its successor on another tab of the same platform, and openShop goes
 * on to a signed-in business with a PIN and a saved customer.
 */
import { IDBFactory } from 'fake-indexeddb';
import { vi } from 'vitest';
import { installBookStore } from '../../../public/modules/offline-app/book/book-store.ts';
import { installPinGate } from '../../../public/modules/offline-app/book/pin-gate.ts';
import type { Section } from '../../../public/modules/offline-app/context.ts';
import { installSheets } from '../../../public/modules/offline-app/frame/sheets.ts';
import { installStorageAdvice } from '../../../public/modules/offline-app/frame/storage-advice.ts';
import { installRedraw } from '../../../public/modules/offline-app/redraw.ts';
import { installTenantView } from '../../../public/modules/offline-app/session/tenant-view.ts';
import { installDeviceMerge } from '../../../public/modules/offline-app/sync/device-merge.ts';
import { createBookLock } from '../../../public/services/book/book-lock.ts';
import { createVault } from '../../../public/services/book/vault.ts';
import { createTenantSession } from '../../../public/services/tenant-session.ts';
import { listen } from '../../../public/shared/events.ts';
import { karim } from '../../fakes/karim.ts';
import { type FakePlatform, fakePlatform } from '../../fakes/platform.ts';
import { openShell } from './shell.ts';

export const BOOK = 'dodevav_book_v1:shop-1';
export const PIN = '482916';

const MARKUP = `
  <div id="pinSheet" class="sheetwrap">
    <h4 id="pinTitle"></h4><p id="pinSub"></p><div id="pinErr"></div>
    <div class="fld"><input id="pinIn"></div>
    <div id="pinAgainF" class="hide"><div class="fld"><input id="pinIn2"></div></div>
    <button id="pinGo"></button><button id="pinOut"></button>
  </div>
  <span id="lockStat"></span><button id="lockSet"></button><button id="lockNow" class="hide"></button>
  <section id="p-dashboard" class="page on"><header class="phead"></header></section>`;

/**
 * A new factory holds no databases, so nothing stored earlier can be found. reload does not call
 * this, which is why a book survives it.
 */
export const newBrowser = () => vi.stubGlobal('indexedDB', new IDBFactory());

/**
 * The shell's book with the real lock, vault and session below it. Called again with the `otherTab()` of the last platform it
 * is the page after a reload.
 */
export function openPage(platform: FakePlatform = fakePlatform(), more: Section = () => ({})) {
  // A page opened earlier in the same test leaves this on globalThis, whereas a real reload would
  // begin without it.
  Reflect.deleteProperty(globalThis, 'DodevaVhellDismissal');
  const lock = createBookLock(platform);
  const vault = createVault(platform);
  const session = createTenantSession(platform);
  vi.stubGlobal('ZarlenBookLock', lock);
  vi.stubGlobal('ZarlenVault', vault);
  vi.stubGlobal('ZarlenTenantSession', session);
  const lockApp = vi.fn();
  // position is the shared pull cursor. Tests may set it directly, while noted records just the
  // changes that the shell makes.
  const pull = { position: 0, noted: vi.fn(), now: vi.fn(async () => 0) };
  const shell = openShell(
    MARKUP,
    [
      installSheets,
      installTenantView,
      installStorageAdvice,
      installBookStore,
      installPinGate,
      installRedraw,
      installDeviceMerge,
      () => ({
        err: (id, message) => void shell.$(`#${id}`)?.replaceChildren(message),
        lockApp,
        // Looks up now at the time of the call, so a test can swap pull.now after the page is
        // open.
        pullNow: () => pull.now(),
        pullCursor: () => pull.position,
        setPullCursor(position) {
          pull.position = position;
          pull.noted(position);
        },
      }),
      more,
    ],
    platform,
  );
  vi.stubGlobal('ZarlenOpeningBooks', { persistNow: () => shell.persistNow() });
  // These listeners tie the session to the shell: openShop merely activates a tenant and then
  // waits for the book to open.
  listen(platform.page, 'zarlen:tenant-reset', () => shell.clearTenantView());
  listen(platform.page, 'zarlen:tenant-active', (identity) => shell.openTenantView(identity));

  const text = (selector: string) => shell.$(selector)?.textContent;
  return {
    platform,
    lock,
    vault,
    session,
    shell,
    pull,
    lockApp,
    text,
    /** The title of the gate while it is shown. */
    gate: () => shell.$('#pinSheet.on') && text('#pinTitle'),
    press: (selector: string) => shell.$(selector)?.click(),
    // Without a second argument the repeat field is emptied, so nothing from an earlier attempt
    // stays in it.
    type(pin: string, again = '') {
      for (const [selector, value] of [
        ['#pinIn', pin],
        ['#pinIn2', again],
      ] as const) {
        const field = shell.$<HTMLInputElement>(selector);
        if (field) field.value = value;
      }
    },
    // Returns a new page; the handles of the old one still point at the shell that has let go of
    // its store. The extra section is installed again.
    async reload() {
      // A page that goes frees its locks.
      shell.releaseBookStore();
      return openPage(platform.otherTab(), more);
    },
  };
}

export type Page = ReturnType<typeof openPage>;

/** A page whose business has a PIN and one customer. */
export async function openShop(more?: Section): Promise<Page> {
  const page = openPage(undefined, more);
  await page.session.activate(karim);
  // waitFor tries again while the callback rejects, so a closed book becomes a rejection here and
  // an open one ends the wait.
  await vi.waitFor(() => page.shell.bookIsOpen() || Promise.reject());
  await page.lock.setPin(PIN);
  // Pushed straight into the lists, so the customer reaches the store only through the persistNow
  // that follows.
  page.shell.D.customers.push({ c: 'CUST-001', n: 'Bilal' });
  await page.shell.persistNow();
  return page;
}

export const customers = ({ shell }: Page) => shell.D.customers.map(({ n }) => n);
