/** What every later script of the page may rely on: the start-up log, the start-up times and the Retry of error screens. */

import { browserPlatform } from '../platform/browser-platform.ts';
import { phoneBridge } from '../platform/phone-bridge.ts';
import { publish } from '../shared/publish.ts';
import { startLogRing } from './startup/log-ring.ts';
import { createStartupTiming } from './startup/timing.ts';

const logBoot = publish('logBoot', startLogRing());
logBoot('[INDEX-HTML] Page loaded, DOM parsing started');
logBoot(`[INDEX-HTML] Timestamp: ${new Date().toISOString()}`);
logBoot(`[INDEX-HTML] Phone bridge available: ${phoneBridge() !== null}`);
globalThis.__INDEX_HTML_LOADED__ = true;

document.addEventListener('click', ({ target }) => {
  if (target instanceof Element && target.closest('[data-reload]')) location.reload();
});

publish('DodevaVtartup', createStartupTiming(browserPlatform())).mark('document-start');
