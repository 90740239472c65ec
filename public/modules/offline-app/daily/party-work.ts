import { fieldId } from '../../../services/forms/shell-form-runtime.ts';
import { sellTo } from '../../../shared/counter-state.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { plainDigits, searchDigits } from '../../../shared/search-text.ts';
import type { Party } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import type { DailyAction, DailyActions } from './daily-actions.ts';

/** What is begun from a customer or supplier: a sale, a purchase, a telephone call. */
export interface PartyWorkFunctions {
  dailyDialable(phone: string | undefined): boolean;
  /** Begins once the server knows whom the work is for, who may have been saved a moment ago. Says `refusal` where it can't. */
  onceSent(party: Party, begin: () => void, refusal: string): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends PartyWorkFunctions {}
}

const NUMBER = /^\+?[\d\s().-]{6,30}$/;
const MIN_DIGITS = 6;

export function installPartyWork(shell: Shell): PartyWorkFunctions {
  const { $, S, COUNTER_STATE: bill, HAND_OFF_STATE, DAILY_ACTIONS_STATE: ACTIONS } = shell;
  const handOver = (id: string) => ({ id, generation: shell.tenantGeneration() });

  function dailyDialable(phone = ''): boolean {
    return NUMBER.test(plainDigits(phone).trim()) && searchDigits(phone).length >= MIN_DIGITS;
  }

  function onceSent(party: Party, begin: () => void, refusal: string): void {
    if (!shell.isOnItsWay(party)) {
      shell.toast(refusal);
      return;
    }
    const isHere = shell.captureWriteView();
    void shell.sendFirst(party).then(() => {
      if (!isHere()) return;
      if (isOnServer(party)) begin();
      else shell.toast(refusal);
    });
  }

  /** A shop with a till sells there, on account; everybody else writes an invoice. */
  function openDailyCustomerSale(key: string) {
    const { party, isSupplier } = shell.dailyParty(key) ?? {};
    if (!party || isSupplier) return shell.toast('Select a customer before creating a sale');
    if (S.biz === 'retail' && shell.merchantHasModule('pos')) {
      // Until the last sale is confirmed its bill stays as it was paid.
      if (!bill.saleReview) ringUpFor(party.c);
      return shell.go('pos');
    }
    if (!isOnServer(party)) {
      return onceSent(party, () => openDailyCustomerSale(key), 'This customer isn’t uploaded yet. Sync first');
    }
    HAND_OFF_STATE.pendingSaleCustomer = handOver(party.uid);
    shell.go('salesnew');
    shell.applyPendingSaleCustomer();
  }

  /** What lies on the counter for somebody else, known or not, waits until he pays it himself. */
  function ringUpFor(customer: string): void {
    const isAnothers = () => bill.cart.length > 0 && (bill.cmode === 'walkin' || bill.cust !== customer);
    if (isAnothers()) shell.holdBill();
    if (!isAnothers()) sellTo(bill, customer);
  }

  function openDailySupplierOrder(key: string) {
    const { party, isSupplier } = shell.dailyParty(key) ?? {};
    if (!party || !isSupplier) return shell.toast('Select a supplier before creating a purchase');
    if (!shell.dailyMayCreate('purchase') || !shell.moduleIsEnabled('purchasing')) {
      return shell.toast('Purchasing is unavailable for this business');
    }
    if (shell.callIfThere('openInstead', 'quickpurchase')) return receiveFrom(party);
    if (!isOnServer(party)) {
      return onceSent(party, () => openDailySupplierOrder(key), 'This supplier isn’t uploaded yet. Sync first');
    }
    if (!S.online || !globalThis.ZarlenUploader?.isAuthenticated()) {
      return shell.toast('Connect and sign in to create a purchase');
    }
    HAND_OFF_STATE.pendingSupplierPurchase = handOver(party.uid);
    shell.forgetMountedModules('purchases');
    shell.go('purchases');
  }

  /** Chooses the supplier in the form for goods that come in, which is open. */
  function receiveFrom({ c: code }: Party): void {
    const supplier = $<HTMLSelectElement>(`#${fieldId('supplier')}`);
    if (!supplier) return;
    supplier.value = code;
    supplier.dispatchEvent(new Event('change', { bubbles: true }));
  }

  function dailyCallParty(key: string) {
    const { party } = shell.dailyParty(key) ?? {};
    if (!party) return shell.toast('Select a party to call');
    const phone = party.p?.trim() ?? '';
    if (!dailyDialable(phone)) return shell.toast('No valid phone number for this party');
    location.assign(`tel:${phone.startsWith('+') ? '+' : ''}${searchDigits(phone)}`);
  }

  const openSupplierBills: DailyAction = (key, button) => {
    shell.openParty(key);
    ACTIONS.documents?.('documents', button);
    $('#dailyPartyDocuments')?.scrollIntoView();
  };

  Object.assign(ACTIONS, {
    'supplier-bills': openSupplierBills,
    'sale-party': openDailyCustomerSale,
    'supplier-order': openDailySupplierOrder,
    call: dailyCallParty,
  } satisfies DailyActions);

  return { dailyDialable, onceSent };
}
