import type { Platform } from '../../platform/platform.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { publish } from '../../shared/publish.ts';
import { setupShellShortcuts } from '../dialogs/keyboard-shortcuts.ts';
import { shellOwnsPage } from './hosted-menu.ts';

/**
 * The door to the hosted front end, for staff who sign in and for a page on which the shell didn't start. Everything behind
 * it is fetched when it is first needed: owners and accountants never see it.
 */
export function installHostedFrontEnd(platform: Platform): void {
  let initialRoute: string | null = location.hash;

  publish('__zarlenEnterHosted', async () => {
    if (!isHostedAccess()) return false;
    const { enterHosted } = await import('./hosted-front-end.ts');
    const hasEntered = await enterHosted(platform, initialRoute);
    if (hasEntered) initialRoute = null;
    return hasEntered;
  });

  // The shell is built when the page is parsed, and not before.
  if (globalThis.__zarlenDomPending ?? document.readyState === 'loading') {
    document.addEventListener('DOMContentLoaded', () => void start(platform), { once: true });
  } else {
    void start(platform);
  }
}

async function start(platform: Platform): Promise<void> {
  if (globalThis.__dodevaVhellStarted) {
    if (shellOwnsPage()) setupShellShortcuts();
    return;
  }
  // The shell was loaded but couldn't be built, so the staff's pages take over.
  if (globalThis.DodevaVhell) globalThis.DodevaVhell.owns = false;
  const { bootWithErrorHandling } = await import('./hosted-start.ts');
  await bootWithErrorHandling(platform);
}
