import type { TenderMethod } from '../../../packages/accounting-core/ways-to-pay.ts';
import { showSaleKind } from '../../services/till/till-parts.ts';
import { part, showOnly, type TillPage } from './page.ts';

/** Who buys, and how they pay. */
export interface Buyer {
  /** Who is chosen; while the list of customers is on its way, whoever was chosen when the till was left. */
  customerId(): string;
  method(): TenderMethod;
  payBy(method: TenderMethod): void;
  /** Walk-in or on credit. At the till, only who is a credit customer is asked for, and may owe. */
  sellAs(kind: 'walkin' | 'credit'): void;
  /** Whoever has an account buys on it, everybody else for cash. */
  payAsUsual(): void;
  /** Chooses this customer once the list is there: see `restore`. */
  expect(customerId: string): void;
  /** Call it once the list of customers is there: it chooses the expected one. */
  restore(): void;
  forget(): void;
}

export function createBuyer(page: TillPage): Buyer {
  const { root } = page;
  const customer = part<HTMLSelectElement>(page, '[name="customer"]');
  const kinds = [...root.querySelectorAll<HTMLElement>('[data-cmode]')];
  let method: TenderMethod = 'Cash';
  let expected = '';

  function payBy(chosen: TenderMethod): void {
    method = chosen;
    for (const button of root.querySelectorAll<HTMLElement>('[data-method]')) {
      button.setAttribute('aria-pressed', String(button.dataset.method === chosen));
      button.classList.toggle('on', button.dataset.method === chosen);
    }
    const isCredit = chosen === 'Credit';
    showOnly(page, '[data-credit]', isCredit);
    part(page, '[data-paid]').hidden = isCredit;
  }

  function forget(): void {
    customer.value = expected = '';
  }

  return {
    customerId: () => customer.value || expected,
    method: () => method,
    payBy,
    sellAs(kind) {
      if (kinds.length === 0) return;
      showSaleKind(kinds, kind);
      showOnly(page, '[data-buyers], [data-method="Credit"]', kind === 'credit');
      if (kind === 'credit') return;
      // Whoever isn't asked for can't be the customer.
      forget();
      if (method === 'Credit') payBy('Cash');
    },
    payAsUsual() {
      if (kinds.length > 0) payBy(customer.value ? 'Credit' : 'Cash');
    },
    expect(customerId) {
      expected = customerId;
    },
    restore() {
      if (expected) customer.value = expected;
      expected = '';
    },
    forget,
  };
}
