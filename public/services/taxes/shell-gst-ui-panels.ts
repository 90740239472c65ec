import { element } from '../../core/element.ts';
import { tell } from '../../core/phrases.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { onceShown } from '../../platform/once-shown.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { messageOf } from '../../shared/reason-of.ts';
import type { ShellSettings } from '../../shared/shell-records.ts';
import { block } from '../shell-assets/parts.ts';
import { loadSettingsCard, type MountCard } from './settings-cards.ts';

interface Panel {
  /** The id of its host. */
  readonly id: string;
  /** The host after which its own is made. Without it, it stands at the end of the page. */
  readonly after?: string;
  /** Needs a connection: it shows what only the server knows. */
  readonly isOnline?: true;
  /** What stands there while the server can't be asked. */
  readonly offline?: string;
  readonly failed: string;
  /** Fetched when the settings page is drawn. A panel that isn't built yet has none. */
  readonly load: (() => Promise<MountCard>) | undefined;
}

/** The cards that other units bring to the settings page, in the order in which they are made. */
const PANELS: readonly Panel[] = [
  {
    id: 'supportDetailsHost',
    failed: 'Support details could not load. Reopen Settings to retry.',
    load: async () => (await import('../settings/support-details.ts')).mountSupportDetails,
  },
  {
    id: 'complianceWorkspaceHost',
    isOnline: true,
    offline: 'Reconnect and sign in to open these server settings.',
    failed: 'Compliance workflows could not load. Reopen Settings while online.',
    load: loadSettingsCard.compliance,
  },
  {
    id: 'taxLocationHost',
    isOnline: true,
    offline:
      'Reconnect and sign in to change tax location. Saved reviewed rules remain available to supported offline sales.',
    failed: 'Tax location could not load. Reopen Settings while online.',
    load: loadSettingsCard.location,
  },
  {
    id: 'taxCountryHost',
    after: 'taxLocationHost',
    isOnline: true,
    failed: 'Country taxes could not load. Reopen Settings while online.',
    load: loadSettingsCard.country,
  },
  {
    id: 'taxRuleReviewHost',
    isOnline: true,
    failed: 'Tax rule reviews could not load. Reopen Settings while online.',
    load: loadSettingsCard.ruleReviews,
  },
  {
    id: 'taxWithholdingReviewHost',
    after: 'taxRuleReviewHost',
    isOnline: true,
    failed: 'Withholding reviews could not load. Reopen Settings while online.',
    load: loadSettingsCard.withholdingReviews,
  },
];

/** Groups the cards of the page; it is called again after every drawing. */
const loadGrouping = async (): Promise<MountCard> => (await import('../settings/settings-hub.ts')).mountSettingsHub;

export function mountSettingsPanels(screen: HTMLElement, S: ShellSettings, panels = PANELS, grouping = loadGrouping) {
  const owner = businessOwner();
  const hasBusiness = Boolean(globalThis.ZarlenTenantSession?.context());
  const canAsk = () =>
    S.online && !S.offlineSession && globalThis.ZarlenUploader?.isAuthenticated() === true && owner.holds();

  /** Most of them lie in sections that nobody has opened yet. */
  const isPageShown = new Promise<void>((resolve) => onceShown(browserPlatform().timers, resolve));

  /** The next visit fills what is still empty: it would only hold up the page that somebody went on to. */
  const isLeft = () => screen.matches('.page:not(.on)');

  async function fill({ isOnline, offline, failed, load }: Panel, host: HTMLElement): Promise<void> {
    host.hidden = !load;
    if (!load) return;
    const mayFill = () => !isOnline || (hasBusiness && canAsk());
    if (!mayFill()) {
      if (offline) tell(host, offline);
      return;
    }
    try {
      await isPageShown;
      const mount = await load();
      if (mayFill() && !isLeft()) await mount(host);
    } catch {
      tell(host, failed);
    }
  }

  for (const panel of panels) void fill(panel, hostOf(screen, panel));
  mountPermissions(screen);
  queueMicrotask(() => void group(screen, grouping));
}

function hostOf(screen: HTMLElement, { id, after }: Panel): HTMLElement {
  const known = screen.querySelector<HTMLElement>(`#${id}`);
  if (known) return known;
  const host = element('div', { id, class: 'card' });
  const neighbour = after && screen.querySelector(`#${after}`);
  if (neighbour) neighbour.after(host);
  else screen.append(host);
  return host;
}

/** The service keeps its rows by itself from then on. */
function mountPermissions(screen: HTMLElement): void {
  const permissions = globalThis.ZarlenPermissions;
  if (!permissions || screen.querySelector('#appPermissions')) return;
  const card = block(
    'App permissions',
    'Each is asked for only when you use the feature that needs it.',
    '<div id="appPermissions"></div>',
  );
  screen.insertAdjacentHTML('beforeend', card);
  const host = screen.querySelector<HTMLElement>('#appPermissions');
  if (host) permissions.renderSettings(host);
}

async function group(screen: HTMLElement, load: () => Promise<MountCard>): Promise<void> {
  // The first time, its cards go into sections.
  const head = screen.querySelector('.phead');
  head?.toggleAttribute('data-coming', !screen.querySelector('.settings-bar'));
  try {
    const mount = await load();
    await mount(screen);
  } catch (error) {
    console.warn('Settings grouping unavailable', messageOf(error));
  } finally {
    head?.removeAttribute('data-coming');
  }
}
