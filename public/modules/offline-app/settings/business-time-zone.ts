import { busy } from '../../../core/busy-button.ts';
import { listen } from '../../../shared/events.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { administers } from '../../../shared/roles.ts';
import type { Shell } from '../context.ts';

export interface BusinessTimeZoneFunctions {
  /** Shows the time zone of the business beside that of the phone, which takes long to find: only where somebody looks. */
  showTimeZone(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends BusinessTimeZoneFunctions {}
}

const REFRESHED_BY = [
  'zarlen:tenant-active',
  'zarlen:tenant-reset',
  'zarlen:session-cleared',
  'zarlen:business-time-zone',
  'online',
  'offline',
] as const;

/** The place of the settings where a business moves to the time zone of the phone in hand. */
export function installBusinessTimeZone(shell: Shell): Partial<BusinessTimeZoneFunctions> {
  const { $, S, platform, syncWord } = shell;
  const language = $('#settingsLanguage')?.closest('.set');
  if (!language || $('#settingsTimeZone')) return {};
  language.insertAdjacentHTML('afterend', MARKUP);
  const use = $<HTMLButtonElement>('#settingsTimeZoneUse');
  const note = $('#settingsTimeZoneNote');
  const write = (selector: string, text: string) => $(selector)?.replaceChildren(text);

  function refresh(): void {
    const business = globalThis.__ZARLEN_ME__?.timezone || 'UTC';
    const role = globalThis.ZarlenTenantSession?.context()?.role;
    // The browser takes long to find its zone. Each visit to the settings comes here again.
    const phone = (language?.closest('.page.on') && globalThis.ZarlenUploader?.phoneTimeZone()) || '';
    write('#settingsTimeZoneBusiness', business);
    write('#settingsTimeZonePhone', phone || '—');
    if (!use) return;
    // Some browsers say UTC wherever they are: no shop's day begins by it.
    use.hidden = !phone || phone === 'UTC' || phone === business || !administers(role);
    use.disabled = !S.online;
  }

  use?.addEventListener('click', async () => {
    shell.tap();
    const done = busy(use);
    note?.replaceChildren();
    try {
      const answer = await globalThis.ZarlenUploader?.setBusinessTimeZone();
      if (!answer) throw new Error();
      note?.replaceChildren(`${syncWord('Saved. Today in this business is')} ${answer.today}.`);
    } catch (error) {
      note?.replaceChildren(reasonOf(error, syncWord('The time zone was not changed.')));
    } finally {
      done();
      refresh();
    }
  });

  for (const event of REFRESHED_BY) listen(platform.page, event, refresh);
  refresh();
  return { showTimeZone: refresh };
}

const marked = (tag: string, text: string) => `<${tag} data-i18n="${text}">${text}</${tag}>`;

const MARKUP = `<section class="set" id="settingsTimeZone">
  <div class="set-h">
    ${marked('h2', 'Business time zone')}
    <p class="sub">${marked('span', 'Decides which day today is for every sale, payment and report in this business.')}</p>
  </div>
  <div class="set-b">
    <p>
      ${marked('span', 'Business')} <b id="settingsTimeZoneBusiness" data-no-i18n>UTC</b> ·
      ${marked('span', 'This phone')} <b id="settingsTimeZonePhone" data-no-i18n>—</b>
    </p>
    <button type="button" class="btn" id="settingsTimeZoneUse" data-i18n="Use this phone's time zone">Use this phone's time zone</button>
    <p class="hint" id="settingsTimeZoneNote" role="status" data-no-i18n></p>
  </div>
</section>`;
