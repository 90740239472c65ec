/** Says what the page has become once its units have run, and shows a way out when nothing was drawn. */

import { phoneBridge } from '../platform/phone-bridge.ts';
import { failureScreen } from './startup/failure-screen.ts';
import { isShown } from './startup/is-shown.ts';

const DRAWN_WITHIN_MS = 3_000;

const onPage = (name: string): unknown => Reflect.get(globalThis, name);

function log(message: string): void {
  globalThis.logBoot?.(message);
}

function shellOwnsPage(): boolean {
  const shell = onPage('DodevaVhell');
  return shell instanceof Object && 'owns' in shell && shell.owns === true;
}

function showFailureIfNothingWasDrawn(): void {
  const view = document.getElementById('view');
  // Behind the sign-in form the view is empty, too, and nothing has failed.
  if (shellOwnsPage() || isShown('loginContainer') || !view || view.innerHTML.trim() !== '') return;
  log('[INDEX-HTML-FALLBACK] App failed to render content after 3 seconds');
  view.replaceChildren(
    failureScreen({
      present: {
        'Phone bridge': phoneBridge() !== null,
        ZarlenDB: Boolean(onPage('ZarlenDB')),
        __ZARLEN_ME__: Boolean(onPage('__ZARLEN_ME__')),
        __INDEX_HTML_LOADED__: Boolean(globalThis.__INDEX_HTML_LOADED__),
      },
      log: globalThis.__BOOT_LOG__ ?? [],
    }),
  );
  document.getElementById('app')?.removeAttribute('hidden');
}

log('[INDEX-HTML] All scripts loaded, checking app state...');
log(`[INDEX-HTML] __INDEX_HTML_LOADED__: ${Boolean(globalThis.__INDEX_HTML_LOADED__)}`);
log(`[INDEX-HTML] __ZARLEN_ME__: ${Boolean(onPage('__ZARLEN_ME__'))}`);
log(`[INDEX-HTML] ZarlenDB: ${Boolean(onPage('ZarlenDB'))}`);
log(`[INDEX-HTML] Document ready state: ${document.readyState}`);
setTimeout(showFailureIfNothingWasDrawn, DRAWN_WITHIN_MS);
