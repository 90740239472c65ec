import { say } from '../../core/phrases.ts';
import { writeText } from '../../core/write-list.ts';
import type { KeyValueStore } from '../../platform/platform.ts';
import { isBusinessType } from '../../services/taxes/shell-learn-server-tax-rate.ts';
import { listen } from '../../shared/events.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import type { BusinessSettings } from '../../shared/shell-records.ts';
import { localKeys } from '../../shared/storage-keys.ts';
import type { Uploader } from '../../shared/uploader.ts';
import { keepSwitches } from './book/kept-switches.ts';
import type { Shell } from './context.ts';
import { formControls } from './form-controls.ts';

/** What kind of business it is, the switches of its work, and so what the shell offers. */
export interface BusinessTypeFunctions {
  /** Redraws what depends on the type of business. */
  apply(): void;
  bizSub(): void;
  /** Turns a setting on or off. A name that is none does nothing. */
  turnSetting(name: string): void;
  /** Sends a type of business that was chosen here, if the server doesn't have it yet. */
  sendBusinessType(): void;
}

declare module './context.ts' {
  interface ShellFunctions extends BusinessTypeFunctions {}
}

/** The settings that a tap turns on and off. */
const SWITCHES = ['grn', 'gdn', 'raw', 'wip', 'fin', 'taxExcl', 'taxZero', 'autoUp', 'autoPull'] as const;
type Switch = (typeof SWITCHES)[number];

/** Switches that belong to the device, not to the business's book. */
const DEVICE_SWITCHES = { autoUp: localKeys.autoUpload, autoPull: localKeys.autoPull } as const;

const BUSINESS_NAMES = { retail: 'Retail', manufacturing: 'Manufacturing', service: 'Service' } as const;

const SENT_LATER = 'The type of business is kept on this device. The server gets it when you are connected again.';
const NOT_CHANGED = 'The server did not change the type of business.';

/** What a page needs of the business, by its id. */
const PAGE_NEEDS = { pos: 'pos', stock: 'stock', grn: 'recv', gdn: 'gdn', wip: 'wip' } as const;

export function installBusinessType(shell: Shell): BusinessTypeFunctions {
  const { $, $$, S, platform, callIfThere, tap } = shell;
  const { choose } = formControls(shell);
  const { local } = platform.storage;
  for (const name of ['autoUp', 'autoPull'] as const) S[name] = local.read(DEVICE_SWITCHES[name]) !== 'off';
  const sendBusinessType = createTypeSender(shell);

  for (const radio of $$<HTMLInputElement>('[name="biz"]')) {
    radio.addEventListener('change', () => {
      tap();
      S.biz = radio.value as BusinessSettings['biz'];
      S.bizUnsent = true;
      keepSwitches(shell);
      apply();
      save();
      if (S.online && globalThis.ZarlenUploader?.isAuthenticated()) sendBusinessType();
      else shell.toast(SENT_LATER);
    });
  }
  // The type may have been chosen on an earlier page, without a connection.
  listen(platform.page, 'zarlen:book-ready', sendBusinessType);

  function bizSub(): void {
    const tax = callIfThere('taxNameToday') ?? 'GST';
    const taxed =
      shell.callIfThere('asksForTax') === false
        ? ''
        : ` · ${say(['{tax} {rate}', { tax: shell.syncWord(tax), rate: `${S.gst}%` }])}`;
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

    callIfThere('dressBottomBar');
    // These pages offer what this type of business needs.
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

  /** At once: the next save may wait for the documents of all years, and a page that is loaded anew before takes the book's switches. */
  function save(): void {
    shell.persist();
    void callIfThere('persistAll', businessOwner().holds);
  }

  function turnSetting(name: string): void {
    const setting = SWITCHES.find((known) => known === name);
    if (!setting) return;
    tap();
    S[setting] = !S[setting];
    if (setting in DEVICE_SWITCHES) keepOnDevice(local, setting as keyof typeof DEVICE_SWITCHES, S[setting]);
    else keepSwitches(shell);
    apply();
    save();
    // Sends what was written while automatic sending was off.
    if (setting === 'autoUp' && S.autoUp) callIfThere('autoUpload');
  }

  return { apply, bizSub, turnSetting, sendBusinessType };
}

/** Tells the server the type that was chosen here, and takes over the one that it keeps instead. */
function createTypeSender(shell: Shell): () => void {
  const { S, callIfThere } = shell;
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
    let type: typeof S.biz;
    let kept: unknown;
    do {
      type = S.biz;
      const isSaved = await uploader.saveSettings({ business_type: type });
      // Without an answer the server may have refused the type, or never heard of it: it is asked which one it has.
      kept = isSaved ? type : (await uploader.fetchSettings())?.business_type;
    } while (owner.holds() && type !== S.biz);
    if (!owner.holds()) return;
    if (!isBusinessType(kept)) return shell.toast(SENT_LATER);
    S.bizUnsent = false;
    if (kept !== type) {
      S.biz = kept;
      shell.apply();
      shell.toast(NOT_CHANGED);
    }
    keepSwitches(shell);
    shell.persist();
    // Not waited for: another type that is chosen meanwhile has to be sent.
    void callIfThere('refreshMerchantModules');
  }

  return sendBusinessType;
}

function keepOnDevice(local: KeyValueStore, setting: keyof typeof DEVICE_SWITCHES, isOn: boolean): void {
  if (isOn) local.remove(DEVICE_SWITCHES[setting]);
  else local.write(DEVICE_SWITCHES[setting], 'off');
}
