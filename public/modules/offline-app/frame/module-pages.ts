import { isRecord } from '../../../../packages/shared/record.ts';
import { element } from '../../../core/element.ts';
import { personsActs } from '../../../core/persons-place.ts';
import { renewKept } from '../../../services/session/offline-identity.ts';
import { listen, send } from '../../../shared/events.ts';
import type { ModulePage } from '../../../shared/module-page.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { MODULE_PAGES, PAGES, type PageId, pageOf } from '../../../shared/pages.ts';
import { publish } from '../../../shared/publish.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import { ownedKeys } from '../../../shared/storage-keys.ts';
import type { Shell } from '../context.ts';

/** The screens of the book server inside the shell, and the modules that switch them on. */
export interface ModulePageFunctions {
  installModulePages(): void;
  /** Shows what these modules offer. Null: nobody knows, so everything. */
  applyModuleVisibility(modules: readonly string[] | null): void;
  refreshMerchantModules(): Promise<void>;
  /** Whoever has a customer before them stays at the till, also when its module is turned off. */
  finishesBill(): boolean;
  moduleGateText(configured: ModulePage | null, id: string, moduleId: string): string;
  /** Says on a page why it stands there in the place of another. */
  showModuleGate(id: string, gate: { text: string; module: string }): void;
  /** Call it once modules are drawn: whoever came for one that is off sees it, and nothing moves once they have touched the page. */
  leadToModule(): void;
  moduleIsEnabled(moduleId: string | undefined): boolean;
  /** As `moduleIsEnabled`; as long as nobody knows, the type of business decides about counter and stock. */
  merchantHasModule(moduleId: string): boolean;
  moduleName(moduleId: string): string;
  modulePage(id: string): ModulePage | null;
}

declare module '../context.ts' {
  interface ShellFunctions extends ModulePageFunctions {}
}

/** What the server says of a module. */
interface ModuleInfo {
  name: string;
  enabled: boolean;
  can_enable: boolean;
  /** Why it can't be switched on. */
  enable_reason: string;
}

/** Whoever goes back and forth between two windows asks no more often. */
const ASK_AGAIN_MS = 30_000;
const CHOSEN_IN_SETTINGS = 'The business type in Settings decides what there is.';

const modulePages = new Map(MODULE_PAGES.map((page) => [page.id, page]));

/** The module without which a page doesn't open. */
function neededFor(id: string): string | undefined {
  const page = pageOf(id);
  return page?.offersModule ? undefined : page?.module;
}

/** The pages whose buttons go with their module, wherever they stand. */
const GO_WITH_MODULE = ['payroll', 'pos', 'stock', 'lowstock', 'stockadj', 'assets', 'assetsregister'] as const;
const PAGE_MODULES: Readonly<Partial<Record<string, string>>> = Object.fromEntries(
  GO_WITH_MODULE.map((id: PageId) => [id, PAGES[id].module]),
);

export function installModulePageSection(shell: Shell): ModulePageFunctions {
  const { $, $$, S, platform, callIfThere, syncWord } = shell;
  const { local } = platform.storage;
  let info: Readonly<Record<string, Partial<ModuleInfo>>> = {};
  /** Under which key the information above is kept. */
  let infoKey: string | null = null;
  let askedAt = 0;
  /** The module that is off and that somebody came for, until its row is drawn. */
  let sought: { module: string; hasActed(): boolean } | null = null;

  publish('ZarlenBusinessPageRoutes', Object.fromEntries(MODULE_PAGES.map(({ id, path }) => [id, path])));
  if (globalThis.DodevaVhell) globalThis.DodevaVhell.applyModuleVisibility = applyModuleVisibility;
  listen(platform.page, 'zarlen:capabilities-changed', redrawBusiness);
  // Modules may have been turned on or off on another device.
  listen(platform.page, 'focus', () => {
    if (platform.clock.elapsed() - askedAt >= ASK_AGAIN_MS) void refreshMerchantModules();
  });

  function moduleInfoKey(): string | null {
    const business = globalThis.ZarlenTenantSession?.context()?.tenantId;
    return business ? ownedKeys.moduleInfo(business) : null;
  }

  function loadKeptModuleInfo(): void {
    const key = moduleInfoKey();
    if (key === infoKey) return;
    infoKey = key;
    info = {};
    try {
      const kept: unknown = JSON.parse((key && local.read(key)) || 'null');
      if (isRecord(kept)) info = kept as typeof info;
    } catch {
      // What was kept can't be read. The server will send it again.
    }
  }

  function moduleIsEnabled(moduleId: string | undefined): boolean {
    return !moduleId || (globalThis.__ZARLEN_MODULES__?.includes(moduleId) ?? true);
  }

  function merchantHasModule(moduleId: string): boolean {
    if (globalThis.__ZARLEN_MODULES__) return moduleIsEnabled(moduleId);
    if (moduleId === 'pos') return S.biz === 'retail';
    return moduleId !== 'inventory' || S.biz !== 'service';
  }

  function moduleName(moduleId: string): string {
    const words = moduleId.replaceAll('-', ' ').replace(/\b[a-z]/g, (letter) => letter.toUpperCase());
    return info[moduleId]?.name || words;
  }

  const finishesBill = () => shell.shownPage() === 'pos' && shell.COUNTER_STATE.cart.length > 0;

  function applyModuleVisibility(modules: readonly string[] | null): void {
    const before = JSON.stringify(globalThis.__ZARLEN_MODULES__);
    globalThis.__ZARLEN_MODULES__ = Array.isArray(modules) ? modules.map(String) : null;
    loadKeptModuleInfo();
    for (const entry of $$('[data-go]')) {
      const { go = '' } = entry.dataset;
      // Of the server's screens only the menu's entries go: another button still leads to the reason why one is off.
      const ownModule = entry.closest('#side') && modulePages.get(go)?.module;
      const module = ownModule || PAGE_MODULES[go];
      const isThere = moduleIsEnabled(module) || Boolean(ownModule && pageOf(go)?.offersModule);
      if (module) entry.style.display = isThere ? '' : 'none';
      if (ownModule) writeTag(entry, ownModule);
    }
    for (const note of $$('[data-module-gate]')) {
      const { moduleGate } = note.dataset;
      if (globalThis.__ZARLEN_MODULES__ && moduleIsEnabled(moduleGate)) note.remove();
    }
    const shown = shell.shownPage() ?? '';
    const stays = finishesBill();
    for (const page of $$('.page')) {
      const id = page.id.slice('p-'.length);
      const module = neededFor(id);
      if (module) page.setAttribute('aria-hidden', String(!moduleIsEnabled(module) && !(stays && id === shown)));
    }
    const lacking = neededFor(shown);
    if (lacking && !moduleIsEnabled(lacking) && !stays) {
      shell.go('dashboard', false);
      shell.toast(moduleGateText(modulePages.get(shown) ?? null, shown, lacking));
    }
    if (JSON.stringify(globalThis.__ZARLEN_MODULES__) === before) return;
    redrawBusiness();
    // Whoever hears it asks for the person's rights again.
    send(platform.page, 'zarlen:modules-changed');
  }

  function redrawBusiness(): void {
    if (!(S.authed || S.offlineSession)) return;
    callIfThere('apply');
    callIfThere('renderDailyHome');
    // Of the dashboard, only that part goes by what the business has and the person may do.
    const shown = shell.shownPage() ?? 'dashboard';
    if (shown !== 'dashboard') callIfThere('redrawPage', shown);
  }

  /** How a screen opens, or that it is off; empty until that is known. */
  function writeTag(entry: HTMLElement, module: string): void {
    const tag = $('.mod-tag', entry);
    if (!tag) return;
    tag.dataset.offlineTag ??= tag.textContent.trim();
    const isKnown = Boolean(globalThis.__ZARLEN_MODULES__);
    const isOff = !moduleIsEnabled(module);
    const text = isOff ? 'turned off' : tag.dataset.offlineTag;
    tag.setAttribute('aria-busy', String(!isKnown));
    tag.classList.toggle('mod-tag--off', isOff);
    tag.dataset.i18n = isKnown ? text : '';
    tag.textContent = isKnown ? syncWord(text) : '';
  }

  async function refreshMerchantModules(): Promise<void> {
    const uploader = globalThis.ZarlenUploader;
    if (!S.authed || !S.online || !uploader?.isAuthenticated()) return;
    const owner = businessOwner();
    askedAt = platform.clock.elapsed();
    globalThis.ZarlenBusinessAccess?.refresh().catch(() => {});
    try {
      const rows = await uploader.get('/modules');
      if (!owner.holds()) return;
      if (!Array.isArray(rows)) throw new Error('Invalid capability list');
      const known = rows.filter(isRecord).filter(({ id }) => id);
      infoKey = moduleInfoKey();
      info = Object.fromEntries(known.map((row) => [String(row.id), readInfo(row)]));
      if (infoKey) local.write(infoKey, JSON.stringify(info));
      const modules = known.filter(({ enabled }) => enabled === true).map(({ id }) => String(id));
      renewKept(platform, { modules });
      applyModuleVisibility(modules);
    } catch (error) {
      if (!owner.holds()) return;
      console.warn('[capabilities] unavailable:', reasonOf(error, String(error)));
      if (globalThis.__ZARLEN_MODULES__) applyModuleVisibility(globalThis.__ZARLEN_MODULES__);
    }
  }

  function moduleGateText(configured: ModulePage | null, id: string, moduleId: string): string {
    loadKeptModuleInfo();
    const { can_enable, enable_reason } = info[moduleId] ?? {};
    const way = callIfThere('hasScreen', 'capabilities') ? 'Turn it on in Business capabilities.' : CHOSEN_IN_SETTINGS;
    const reason = (can_enable === false && enable_reason) || way;
    const [page, module, isOff, why] = [
      configured?.label ?? ($(`#p-${id} h1`)?.textContent.trim() || id),
      moduleName(moduleId),
      'this module is off for this business.',
      reason,
    ].map(syncWord);
    return `${page === module ? module : `${page} · ${module}`}: ${isOff} ${why}`;
  }

  function showModuleGate(id: string, { text, module }: { text: string; module: string }): void {
    shell.toast(text);
    const page = $(`#p-${id}`);
    if (!page) return;
    $(':scope > [data-module-gate]', page)?.remove();
    const dismiss = element('button', { type: 'button', class: 'btn', 'data-i18n': 'Dismiss' }, syncWord('Dismiss'));
    const attributes = { class: 'note', role: 'alert', 'data-module-gate': module, 'data-no-i18n': '' };
    const note = element('div', attributes, text, ' ', dismiss);
    dismiss.addEventListener('click', () => note.remove());
    page.prepend(note);
    sought = { module, hasActed: personsActs() };
    leadToModule();
  }

  function leadToModule(): void {
    const row = $$('.page.on [data-capability]').find(({ dataset }) => dataset.capability === sought?.module);
    if (!row) return;
    if (!sought?.hasActed()) row.scrollIntoView({ block: 'center' });
    sought = null;
  }

  const installModulePages = shellForwarder(() => globalThis.DodevaVhellInstallModulePages, shell, {
    MODULE_PAGES,
    applyModuleVisibility,
  });
  installModulePages();

  return {
    installModulePages,
    applyModuleVisibility,
    refreshMerchantModules,
    finishesBill,
    moduleGateText,
    showModuleGate,
    leadToModule,
    moduleIsEnabled,
    merchantHasModule,
    moduleName,
    modulePage(id) {
      const record = id === 'selectedrecord' ? callIfThere('selectedRecord') : null;
      return record ?? modulePages.get(id) ?? null;
    },
  };
}

const readInfo = ({ id, name, enabled, can_enable, enable_reason }: Record<string, unknown>): ModuleInfo => ({
  name: String(name || id),
  enabled: Boolean(enabled),
  can_enable: can_enable !== false,
  enable_reason: String(enable_reason ?? ''),
});
