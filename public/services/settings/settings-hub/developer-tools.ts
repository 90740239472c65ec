/*
 * Builds a settings section with one switch for showing Integrations in the menu, kept per device.
 * The switch writes its state through the shared tools object. The section never trusts its own
 * copy: on each event it listens for, it reads the person's role and the stored choice again.
 */
import { element } from '../../../core/element.ts';
import { listen } from '../../../shared/events.ts';
import { administers } from '../../../shared/roles.ts';
import { hasScreen } from '../../staff/hosted-menu.ts';
import { newArea } from './groups.ts';

/** The choice to see what is only for connecting other software. Nothing where the page has no such tools. */
export function developerToolsArea(signal: AbortSignal): HTMLDetailsElement | undefined {
  const tools = globalThis.ZarlenDeveloperTools;
  if (!tools || !hasScreen('/integrations')) return undefined;
  const choice = element('input', { type: 'checkbox', role: 'switch' });
  const area = newArea('Advanced');
  area.append(
    element(
      'div',
      { class: 'card' },
      element('h3', {}, 'Developer tools'),
      element(
        'label',
        { class: 'check' },
        choice,
        element('span', {}, 'Show Integrations (API access and webhooks) in the menu'),
      ),
      element(
        'p',
        { class: 'muted' },
        'Only needed when connecting other software to this business. This choice applies to this device.',
      ),
    ),
  );
  choice.addEventListener('change', () => tools.set(choice.checked));

  // Without a session the role is undefined, and that goes through the same test as any other
  // role.
  const refresh = () => {
    const role = globalThis.ZarlenTenantSession?.context()?.role;
    area.hidden = !administers(role);
    choice.checked = tools.enabled();
  };
  const events = [
    'zarlen:developer-tools-changed',
    'zarlen:tenant-active',
    'zarlen:tenant-reset',
    'zarlen:session-cleared',
  ] as const;
  for (const event of events) listen(window, event, refresh, { signal });
  // The events only tell of later changes, so the state at the start has to be read here.
  refresh();
  return area;
}
