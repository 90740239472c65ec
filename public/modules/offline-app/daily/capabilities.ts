/*
 * Draws the capabilities page in two independent halves, modules and features, and sends the
 * owner's changes to the server. Both a single module's switch and a whole preset go through
 * `change`, which locks the module list, sends, and then reads the modules again, so the page
 * follows the server and not the click. Since the business may change during a request, what comes
 * back is checked against the owner noted before sending.
 */
import { isRecord } from '../../../../packages/shared/record.ts';
import { element } from '../../../core/element.ts';
import { type Phrase, say, tell } from '../../../core/phrases.ts';
import type { AdvisorOptions, BusinessType } from '../../../services/rights/business-capabilities-screen.ts';
import { isBusinessType } from '../../../services/taxes/shell-learn-server-tax-rate.ts';
import { listen } from '../../../shared/events.ts';
import type { ModuleRow } from '../../../shared/module-row.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { administers } from '../../../shared/roles.ts';
import type { Uploader } from '../../../shared/uploader.ts';
import { keepSwitches } from '../book/kept-switches.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';

/** On this page the owner chooses the modules of the business, its features, and what each role may do with them. */
export interface CapabilityFunctions {
  renderMerchantCapabilities(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends CapabilityFunctions {}
}

/**
 * One text serves both cases, because `server` gives undefined for a lost connection and a missing
 * sign-in alike.
 */
const OFFLINE = 'Connect and sign in to change capabilities.';

export function installCapabilities(shell: Shell): CapabilityFunctions {
  const { $, S, DAILY_ACTIONS_STATE: ACTIONS, platform } = shell;
  const modules = element('div', { 'data-capability-modules': '' });
  const features = element('div', { 'data-capability-features': '' });

  // Asked anew at each use, never kept: the connection or the sign-in may end while the page
  // stands open.
  const server = () => {
    const uploader = globalThis.ZarlenUploader;
    return S.online && uploader?.isAuthenticated() ? uploader : undefined;
  };

  // Both elements outlive a change of business, so what they show of the last one has to be
  // emptied.
  listen(platform.page, 'zarlen:tenant-reset', () => {
    modules.replaceChildren();
    features.replaceChildren();
  });

  function renderMerchantCapabilities(): void {
    const host = $('#dailyCapabilities');
    if (!host) return;
    // The same two elements are put back if the page was drawn anew; while they are in place, they
    // stay untouched.
    if (!modules.isConnected) host.replaceChildren(modules, features);
    if (!administers(shell.dailyRole())) {
      features.replaceChildren();
      tell(modules, 'Only the business owner or an administrator can change capabilities.');
      return;
    }
    // Neither half waits for the other, so one that fails leaves the other usable.
    void renderModuleCapabilities();
    void drawFeatures();
  }

  const renderModuleCapabilities = () =>
    shell.fillFromServer(modules, {
      offline: OFFLINE,
      signedOut: OFFLINE,
      loading: 'Loading business capabilities…',
      failed: 'Capabilities unavailable',
      async read({ get }) {
        // The list needs both answers: if either request fails or has another shape, nothing is
        // drawn from the one that came.
        const [rows, available] = await Promise.all([get('/modules'), get('/modules/available')]);
        const types = isRecord(available) ? available.business_types : undefined;
        if (!Array.isArray(rows) || !Array.isArray(types)) throw new Error('Invalid capability list');
        return { rows: rows as ModuleRow[], types: types as BusinessType[] };
      },
      draw({ rows, types }, host) {
        globalThis.ZarlenBusinessCapabilities?.render(
          host,
          rows,
          types,
          changeMerchantCapabilityPreset,
          businessAdvisorOptions,
        );
        shell.leadToModule();
      },
    });

  async function drawFeatures(): Promise<void> {
    features.setAttribute('aria-busy', 'true');
    try {
      // Loaded only when the page is drawn. The import stands inside the `try`, so a module that
      // can't be fetched is told like a failed request.
      const { mountBusinessCapabilities } = await import('../../../services/rights/business-features.ts');
      await mountBusinessCapabilities(features, { modules: false });
    } catch (error) {
      // Without a connection the modules have said so already.
      if (server()) tell(features, 'Capabilities unavailable:', reasonOf(error));
      else features.replaceChildren();
    } finally {
      features.removeAttribute('aria-busy');
    }
  }

  const businessAdvisorOptions: AdvisorOptions = {
    currentType: () => S.biz,
    loadChart: async () => server()?.get('/accounts'),
    addAccount: async (account) => server()?.post('/accounts', account),
    // Only a plain `false` forbids adding: where no access rules are loaded, the result is
    // undefined and the server alone has to be there.
    canAdd: () => server() !== undefined && globalThis.ZarlenBusinessAccess?.may('POST', '/accounts') !== false,
  };

  /** Whatever comes of it, the list then shows how the modules stand: an answer may be lost on its way. */
  async function change(saying: Phrase, failed: string, send: (server: Uploader) => Promise<void>): Promise<void> {
    const uploader = server();
    if (!administers(shell.dailyRole())) return;
    if (!uploader) return shell.toast(OFFLINE);
    // Noted before anything is sent. Taken after the `await`, it would describe whichever business
    // is open by then, and the checks below would always pass.
    const owner = businessOwner();
    // Keeps a second change from being started in the list while this one is on its way; `finally`
    // lifts it after a failure, too.
    modules.inert = true;
    shell.toast(saying);
    try {
      await send(uploader);
      if (owner.holds()) shell.withdraw(saying);
    } catch (error) {
      if (owner.holds()) shell.toast([failed, { reason: say(reasonOf(error)) }]);
    } finally {
      modules.inert = false;
    }
    // Another business is open now, and its modules have nothing to do with this change.
    if (!owner.holds()) return;
    await shell.refreshMerchantModules();
    await renderModuleCapabilities();
  }

  const changeMerchantCapability = (id: string, isOn: boolean) =>
    change('Updating capability…', 'Could not change capability: {reason}', async ({ post }) => {
      if (!isOn) {
        await post(`/modules/${encodeURIComponent(id)}/disable`, {});
        return;
      }
      const answer = await post('/modules/enable', { modules: [id] });
      // Enabling one module may bring others with it: an answer with two ids in `also_enabled`
      // names both, joined by a comma, and an empty or missing list says nothing.
      const others = isRecord(answer) && Array.isArray(answer.also_enabled) ? answer.also_enabled.map(String) : [];
      const names = others.map((other) => say(shell.moduleName(other))).join(', ');
      if (names) shell.toast(['Also enabled: {names}', { names }]);
    });

  const changeMerchantCapabilityPreset = (type: string, chosen: readonly string[]) =>
    change('Applying business preset…', 'Could not apply preset: {reason}', async ({ post }) => {
      const owner = businessOwner();
      const answer = await post('/onboarding', { business_type: type, modules: chosen }).catch((error: unknown) => {
        // The server may have taken it all the same, and then the business is of another type.
        if (owner.holds()) void shell.callIfThere('learnServerTaxRate');
        // Thrown on so that `change` still tells the reason; swallowed here, the failure would
        // pass for a success.
        throw error;
      });
      // The type is taken from the answer, not from what was asked. Without a known type in it,
      // `S` stays as it was, and `change` still draws the list again.
      if (!owner.holds() || !isRecord(answer) || !isBusinessType(answer.business_type)) return;
      Object.assign(S, { biz: answer.business_type, bizUnsent: false });
      keepSwitches(shell);
      shell.persist();
    });

  Object.assign(ACTIONS, {
    // The button's value is the module's id. Anything but "true" in `data-enable`, even a missing
    // one, switches the module off.
    capability: (id, { dataset }) => changeMerchantCapability(id, dataset.enable === 'true'),
  } satisfies DailyActions);

  return { renderMerchantCapabilities };
}
