import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { onRelease } from '../../shared/release-events.ts';
import { get } from '../api.ts';
import { createBusinessPanel, readBusinesses } from '../frame/shell-workspace/business-panel.ts';
import { keptByPage } from '../offline/kept-by-page.ts';
import { signOut } from '../session/hosted-sign-out.ts';
import { hosted } from './hosted-frame.ts';

interface Leaving {
  mayLeave(keepsWork: boolean): Promise<boolean>;
  leaveUnasked(): void;
  /** Draws the page anew for the business that is open now. */
  showBusiness(): Promise<unknown>;
}

/** Binds the button that leads staff to the other businesses in which they work, their own one included. */
export function setupBusinesses(platform: Platform, { mayLeave, leaveUnasked, showBusiness }: Leaving): void {
  const button = hosted('businessBtn');
  const session = () => globalThis.ZarlenTenantSession;
  if (!button) return;

  async function switchBusiness(tenantId: string): Promise<void> {
    // What waits in this page may be of the very business that opens now: the last sign-in has opened another one.
    const keepsWork = !platform.phone && keptByPage() > 0;
    const reloads = !platform.phone && !keepsWork;
    if (!(await mayLeave(keepsWork))) return;
    await globalThis.ZarlenUploader?.switchShop(tenantId, { reloads });
    if (keepsWork) {
      // Staff have their pages by now. Those of an owner open with the shell, which this page has no more.
      if (!isHostedAccess()) await showBusiness();
      return;
    }
    if (reloads) {
      leaveUnasked();
      return globalThis.location.replace(globalThis.location.pathname);
    }
    // Staff have their pages by now. The shell starts with the page, and with it the phone forgets its session: the sign-in
    // opens the business that was entered last.
    if (!isHostedAccess()) await signOut(platform);
  }

  const panel = createBusinessPanel(button, {
    context: () => session()?.context() ?? null,
    generation: () => session()?.generation() ?? 0,
    get,
    online: platform.network.online,
    switchBusiness,
  });
  document.getElementById('app')?.append(panel.element);
  onRelease(platform.page, 'identity', panel.reset);
  listen(platform.page, 'zarlen:server-reached', () => hasNoAnswer && void offerBusinesses());
  // Staff are asked about when their pages open anew. An owner who signs in on this page goes on in it.
  listen(platform.page, 'zarlen:tenant-active', () => isHostedAccess() || void offerBusinesses());
}

let hasNoAnswer = false;

/** Most people work in one business alone, and see no button. */
export async function offerBusinesses(): Promise<void> {
  const button = hosted('businessBtn');
  if (!button) return;
  button.hidden = true;
  const owner = businessOwner();
  const businesses = await get('/auth/shops')
    .then(readBusinesses)
    .catch(() => null);
  if (!owner.holds()) return;
  hasNoAnswer = businesses === null;
  button.hidden = !businesses || businesses.length < 2;
}
