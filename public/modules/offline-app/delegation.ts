import { writeText } from '../../core/write-list.ts';
import type { KeyValueStore } from '../../platform/platform.ts';
import { chooseInterface } from '../../services/frame/shell-workspace/interface-choice.ts';
import type { SearchKind } from '../../services/search/header-search-records.ts';
import { isBusinessType } from '../../services/taxes/shell-learn-server-tax-rate.ts';
import { listen } from '../../shared/events.ts';
import type { InterfaceModeName } from '../../shared/interface-mode.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import type { BusinessSettings, ShellSettings } from '../../shared/shell-records.ts';
import { localKeys } from '../../shared/storage-keys.ts';
import type { Uploader } from '../../shared/uploader.ts';
import { keepSwitches } from './book/kept-switches.ts';
import type { Shell } from './context.ts';
import { formControls } from './form-controls.ts';

/** What a click on the markup's data attributes does, and which pages a type of business has. */
export interface DelegationFunctions {
  /** Redraws what depends on the type of business. */
  apply(): void;
  bizSub(): void;
  /** Sends a type of business that was chosen here, if the server doesn't have it yet. */
  sendBusinessType(): void;
}

declare module './context.ts' {
  interface ShellFunctions extends DelegationFunctions {}
}
declare module '../../shared/shell-records.ts' {
  interface ShellSettings {
    /** The invoice for which the return form opens: "u:" and its server id, or its number. */
    returnInv?: string;
  }
}

/** The settings that a tap turns on and off. */
const SWITCHES = ['grn', 'gdn', 'raw', 'wip', 'fin', 'taxExcl', 'taxZero', 'autoUp', 'autoPull'] as const;
type Switch = (typeof SWITCHES)[number];

/** They belong to the device, not to the business's book. */
const DEVICE_SWITCHES = { autoUp: localKeys.autoUpload, autoPull: localKeys.autoPull } as const;

const BUSINESS_NAMES = { retail: 'Retail', manufacturing: 'Manufacturing', service: 'Service' } as const;

const SENT_LATER = 'The type of business is kept on this device. The server gets it when you are connected again.';
const NOT_CHANGED = 'The server did not change the type of business.';

/** The screens to which the forms of these documents lead. Where one is missing, its work is begun at once. */
const ENTERED_ON: Readonly<Record<string, string>> = { inv: 'salesnew', bill: 'billsserver' };

/** What a page needs of the business, by its id. */
const PAGE_NEEDS = { pos: 'pos', stock: 'stock', grn: 'recv', gdn: 'gdn', wip: 'wip' } as const;

export function installDelegation(shell: Shell): DelegationFunctions {
  const { $, $$, S, platform, callIfThere, tap } = shell;
  const { choose } = formControls(shell);
  const { local } = platform.storage;
  for (const name of ['autoUp', 'autoPull'] as const) S[name] = local.read(DEVICE_SWITCHES[name]) !== 'off';

  // Clicks

  /** Gives true when the search for further attributes goes on. */
  type Act = (element: HTMLElement, value: string, event: Event) => unknown;

  /**
   * The first attribute that is found acts: a button that edits a record lies inside the row that opens its ledger, and one that
   * opens an account's ledger inside the row that edits the account.
   */
  const ACTS: readonly (readonly [attribute: string, act: Act])[] = [
    ['data-close', closeSheet],
    ['data-retry-book', retryBook],
    ['data-sheet', openForm],
    ['data-toggle', (_, name) => turn(name)],
    ['data-coa', (_, filter) => filterChart(filter)],
    ['data-return', startReturn],
    ['data-reverse-doc', reverseDocument],
    ['data-edit', editRecord],
    ['data-led', (_, key) => ticked('openLedger', key)],
    ['data-acc', (_, code) => ticked('openAccountHead', code)],
    ['data-document', openDocument],
    ['data-entry', (_, id) => ticked('openEntry', id)],
    ['data-rep', (_, key) => ticked('renderReport', key)],
    ['data-quick', openForm],
    ['data-go', (_, page) => openPage(page)],
    ['data-interface-choice', (_, mode) => chooseInterface(mode as InterfaceModeName)],
  ];

  document.addEventListener('click', (event) => {
    const { target } = event;
    if (!(target instanceof Element)) return;
    for (const [attribute, act] of ACTS) {
      const element = target.closest<HTMLElement>(`[${attribute}]`);
      if (element && act(element, element.getAttribute(attribute) ?? '', event) !== true) return;
    }
  });

  function ticked(name: 'openAccountHead' | 'openLedger' | 'openEntry' | 'renderReport', value: string): void {
    tap();
    callIfThere(name, value);
  }

  function closeSheet(element: HTMLElement): boolean {
    const sheet = element.closest<HTMLElement>('.sheetwrap');
    if (!sheet || element.closest('.overlay')) return true;
    if (globalThis.ZarlenDismissal) globalThis.ZarlenDismissal.dismiss(sheet);
    else globalThis.DodevaVhellDismissal?.close(sheet);
    return true;
  }

  async function retryBook(): Promise<void> {
    await globalThis.__zarlenBootCanonicalDatabase?.();
    callIfThere('redrawPage', 'reports');
  }

  function openForm(control: HTMLElement, kind: string): void {
    tap();
    const screen = ENTERED_ON[kind];
    if (!screen) {
      callIfThere('openFormFrom', control, kind);
      return;
    }
    shell.closeSheets();
    if (kind === 'inv' && S.biz === 'retail' && shell.mayOpen('pos')) shell.go('pos');
    else if (!callIfThere('openInstead', screen)) callIfThere('openForm', kind);
  }

  function turn(name: string): void {
    const setting = SWITCHES.find((known) => known === name);
    if (!setting) return;
    tap();
    S[setting] = !S[setting];
    if (setting in DEVICE_SWITCHES) keepOnDevice(local, setting as keyof typeof DEVICE_SWITCHES, S[setting]);
    else keepSwitches(shell);
    apply();
    shell.persist();
    // What has waited for it.
    if (setting === 'autoUp' && S.autoUp) callIfThere('autoUpload');
  }

  function filterChart(filter: string): void {
    tap();
    S.coaFilter = filter as ShellSettings['coaFilter'];
    callIfThere('renderCOA');
  }

  function startReturn(element: HTMLElement, number: string, event: Event): void {
    tap();
    stop(event);
    const { returnUid } = element.dataset;
    const invoice = returnUid ? shell.invByUid(returnUid) : shell.invByNo(number);
    if (!invoice) {
      shell.toast('That invoice is no longer here');
      return;
    }
    S.returnInv = invoice.uid ? `u:${invoice.uid}` : invoice.no;
    shell.closeSheets();
    callIfThere('openForm', 'return');
  }

  function reverseDocument(element: HTMLElement, document: string, event: Event): void {
    tap();
    stop(event);
    const [type = '', id = ''] = document.split('/');
    callIfThere('reverseDocument', type, id, element);
  }

  /** The value is the kind of document and its id: "sales/0190…". */
  function openDocument(element: HTMLElement, document: string): void {
    tap();
    const [kind, id = ''] = document.split('/');
    const label = element.textContent.trim();
    void shell.openRecord({ kind: kind as SearchKind, id, label, source: 'online' });
  }

  function editRecord(element: HTMLElement, kind: string, event: Event): void {
    tap();
    stop(event);
    callIfThere('openEditor', kind, element.dataset.code ?? '');
  }

  function openPage(page: string): void {
    if (!S.authed && !S.offlineSession) return;
    tap();
    shell.go(page);
  }

  // The type of business

  for (const radio of $$<HTMLInputElement>('[name="biz"]')) {
    radio.addEventListener('change', () => {
      tap();
      S.biz = radio.value as BusinessSettings['biz'];
      S.bizUnsent = true;
      keepSwitches(shell);
      apply();
      shell.persist();
      if (S.online && globalThis.ZarlenUploader?.isAuthenticated()) sendBusinessType();
      else shell.toast(SENT_LATER);
    });
  }
  // Chosen on an earlier page.
  listen(platform.page, 'zarlen:book-ready', sendBusinessType);

  let isSending = false;
  function sendBusinessType(): void {
    const uploader = globalThis.ZarlenUploader;
    if (isSending || !S.bizUnsent || !S.online || !uploader?.isAuthenticated()) return;
    isSending = true;
    void settleBusinessType(uploader).finally(() => {
      isSending = false;
    });
  }

  /** Which modules a type of business has, the server says. */
  async function settleBusinessType(uploader: Uploader): Promise<void> {
    const owner = businessOwner();
    let type = S.biz;
    let isSaved = await uploader.saveSettings({ business_type: type });
    while (owner.holds() && type !== S.biz) {
      type = S.biz;
      isSaved = await uploader.saveSettings({ business_type: type });
    }
    // Without its word it may have refused, or never heard of it.
    const kept = isSaved ? type : (await uploader.fetchSettings())?.business_type;
    if (!owner.holds() || type !== S.biz) return;
    if (!isBusinessType(kept)) return shell.toast(SENT_LATER);
    S.bizUnsent = false;
    if (kept !== type) {
      S.biz = kept;
      apply();
      shell.toast(NOT_CHANGED);
    }
    keepSwitches(shell);
    shell.persist();
    await callIfThere('refreshMerchantModules');
  }

  function bizSub(): void {
    const tax = callIfThere('taxNameToday') ?? 'GST';
    const taxed = shell.callIfThere('asksForTax') === false ? '' : ` · ${shell.syncWord(tax)} ${S.gst}%`;
    writeText($('#bizSub'), shell.syncWord(BUSINESS_NAMES[S.biz]) + taxed);
  }

  function needs() {
    const stock = shell.merchantHasModule('inventory');
    const isFactory = S.biz === 'manufacturing';
    return {
      pos: shell.merchantHasModule('pos'),
      stock,
      recv: stock && (S.biz === 'retail' || S.grn),
      grn: isFactory && S.grn,
      gdn: stock && S.gdn,
      wip: isFactory && S.wip,
    };
  }

  function apply(): void {
    const has: Readonly<Record<string, boolean>> = needs();
    const isFactory = S.biz === 'manufacturing';
    const show = (selector: string, isShown: boolean) => {
      for (const element of $$(selector)) element.classList.toggle('hide', !isShown);
    };

    const name = $('#bizName');
    if (name) name.textContent = S.tenant;
    bizSub();
    choose('biz', S.biz);
    for (const setting of SWITCHES) showSwitch(setting);
    show('#panelRetail', S.biz === 'retail');
    show('#panelMfg, #panelClasses, .mfg-only', isFactory);
    show('#panelSvc', S.biz === 'service');
    for (const element of $$('[data-need]')) element.classList.toggle('hide', !has[element.dataset.need ?? '']);
    show('#grpInv, #lowStockWrap', has.stock === true);

    const subtitle = $('#stockSub');
    const classes = isFactory
      ? 'Raw Material · Work in Process · Finished Goods'
      : 'What you sell, how much of it is there, and what it cost you';
    if (subtitle) subtitle.textContent = classes;
    callIfThere('dressBottomBar');
    // They write over that line, and offer what the business needs.
    for (const page of ['stock', 'reports']) callIfThere('redrawPage', page);
    globalThis.ZarlenBusinessAccess?.apply();

    const need = PAGE_NEEDS[shell.shownPage() as keyof typeof PAGE_NEEDS];
    if (need && !has[need] && !callIfThere('finishesBill'))
      shell.go(shell.mayOpen('settings') ? 'settings' : 'dashboard', false);
  }

  function showSwitch(setting: Switch): void {
    for (const control of $$(`[data-toggle="${setting}"]`)) {
      control.classList.toggle('on', S[setting]);
      control.setAttribute('aria-checked', String(S[setting]));
    }
  }

  return { apply, bizSub, sendBusinessType };
}

function keepOnDevice(local: KeyValueStore, setting: keyof typeof DEVICE_SWITCHES, isOn: boolean): void {
  if (isOn) local.remove(DEVICE_SWITCHES[setting]);
  else local.write(DEVICE_SWITCHES[setting], 'off');
}

function stop(event: Event): void {
  event.preventDefault();
  event.stopPropagation();
}
