import type { TenderMethod } from '../../../packages/accounting-core/ways-to-pay.ts';
import { isPositiveDecimal, typedNumber } from '../../services/exact-input.ts';
import type { SaleBreakdown } from '../../services/exact-sale-total.ts';
import { addCalendarDays, fiscalToday } from '../../services/fiscal-date.ts';
import { cartChange } from '../../services/pos-cart-values.ts';
import { showBuyer } from '../../services/till/till-parts.ts';
import { DAYS_TO_PAY } from '../../shared/days-to-pay.ts';
import type { BillForm } from './bill-form.ts';
import { type Buyer, createBuyer } from './buyer.ts';
import { daysToPay } from './customers.ts';
import { field, part, type TillPage } from './page.ts';
import type { OpenTicket } from './ticket.ts';

/** What stands on a bill beside its lines: the day, the discount, who buys, and what was paid. */
export interface BillFields {
  readonly date: HTMLInputElement;
  readonly tender: HTMLInputElement;
  readonly buyer: Buyer;
  read(): Omit<OpenTicket, 'cart' | 'tax'>;
  /** Fails while a date is half typed. */
  check(): void;
  write(ticket: OpenTicket): void;
  /** For the next customer; once the form is left, also back to the day and the usual terms. */
  clear(isLeft: boolean): void;
  /** After midnight the date moves on, and the tax with it, unless somebody chose another one. */
  followDay(): void;
  /** For a bill that is taken up later: its own days where somebody chose some. */
  daysToKeep(): Pick<OpenTicket, 'date' | 'dueDate'>;
}

export function createBillFields(page: TillPage, form: BillForm): BillFields {
  const date = field(page, 'date');
  const due = field(page, 'due');
  const discount = field(page, 'discount');
  const tender = field(page, 'tender');
  const customer = part<HTMLSelectElement>(page, '[name="customer"]');
  const buyer = createBuyer(page);
  let today = date.value;
  /** When it is due as was proposed. Another day that somebody has chosen stays. */
  let proposed: string | undefined = due.value;

  const isDueShown = () => !due.closest('[hidden]');

  /** Who isn't known owes nothing; the till asks for a customer before anybody sees the day. */
  const usualDue = () =>
    customer.value || due.defaultValue ? addCalendarDays(date.value, daysToPay(customer) ?? DAYS_TO_PAY) : '';

  function proposeDue(): void {
    // A year is typed digit by digit.
    if (due.value !== proposed || date.value < '1000') return;
    proposed = usualDue();
    due.value = proposed;
  }
  for (const followed of [date, customer])
    for (const type of ['input', 'change']) followed.addEventListener(type, proposeDue);

  function setDay(day: string): void {
    date.value = day;
    date.dispatchEvent(new Event('input', { bubbles: true }));
  }

  function followDay(): void {
    const before = today;
    today = fiscalToday();
    if (date.value === before && before !== today) setDay(today);
  }

  return {
    date,
    tender,
    buyer: {
      ...buyer,
      restore() {
        buyer.restore();
        // A sale that was saved before doesn't tell whether somebody chose its day.
        if (due.value === usualDue()) proposed = due.value;
        proposeDue();
      },
    },
    read: () => ({
      date: date.value,
      // What isn't shown isn't meant.
      dueDate: isDueShown() ? due.value : undefined,
      customerId: buyer.customerId(),
      discount: typedNumber(discount.value),
      method: buyer.method(),
      tender: buyer.method() === 'Credit' ? '0' : typedNumber(tender.value) || '0',
      notes: 'POS',
      ...form.read(),
    }),
    check() {
      // Half a day reads as none, and the sale would be due at no time.
      if (due.validity.badInput && isDueShown()) throw new Error('Enter a valid calendar date.');
    },
    write(ticket) {
      date.value = ticket.date;
      const { dueDate } = ticket;
      // A bill may have lain there for weeks.
      const isChosen = dueDate === '' || (dueDate !== undefined && dueDate >= ticket.date);
      due.value = isChosen ? dueDate : '';
      proposed = isChosen ? undefined : '';
      proposeDue();
      discount.value = ticket.discount;
      tender.value = ticket.tender;
      buyer.payBy(ticket.method);
      buyer.sellAs(ticket.customerId ? 'credit' : 'walkin');
      buyer.expect(ticket.customerId);
      form.show(ticket);
    },
    clear(isLeft) {
      tender.value = '0';
      discount.value = '0';
      if (isLeft || !form.forget) {
        form.forget?.();
        if (date.value !== today) setDay(today);
      }
      followDay();
      form.clear?.();
      buyer.forget();
      proposed = usualDue();
      due.value = proposed;
      buyer.payBy('Cash');
      buyer.sellAs('walkin');
    },
    followDay,
    daysToKeep: () => ({
      date: date.value === today ? fiscalToday() : date.value,
      dueDate: due.value === proposed ? undefined : due.value,
    }),
  };
}

interface HeardBill {
  /** It may change now. */
  isOpen(): boolean;
  /** What it comes to; fails where nobody can say. */
  total(): SaleBreakdown;
  /** Hears whether it is of another day. */
  changed(isOtherDay: boolean): void;
}

/** Takes over what is typed and tapped in the fields while the bill may change. */
export function hearFields(
  { root }: TillPage,
  { date, tender, buyer }: BillFields,
  { isOpen, total, changed }: HeardBill,
): void {
  /** Nothing goes back from a bank: whoever pays there after all, with more typed for cash, pays what it comes to. */
  function giveNoChange(): void {
    try {
      const { total: due, currency } = total();
      const { amount: change } = cartChange(due, typedNumber(tender.value) || '0', currency, date.value);
      if (isPositiveDecimal(change)) tender.value = due;
    } catch {
      // Beside the bill it stands why.
    }
  }

  root.addEventListener('input', ({ target }) => {
    if (!isOpen()) return;
    const isBuyer = target instanceof HTMLSelectElement && target.name === 'customer';
    if (isBuyer && !isPositiveDecimal(typedNumber(tender.value))) buyer.payAsUsual();
    changed(target === date);
  });

  root.addEventListener('click', ({ target }) => {
    const button =
      target instanceof Element ? target.closest<HTMLElement>('[data-method], [data-tender], [data-cmode]') : null;
    if (!button || !isOpen()) return;
    const { method, tender: given, cmode } = button.dataset;
    if (cmode) buyer.sellAs(cmode === 'credit' ? 'credit' : 'walkin');
    if (method) buyer.payBy(method as TenderMethod);
    if (method && method !== 'Cash') giveNoChange();
    if (given) tender.value = given;
    if (buyer.method() === 'Credit') tender.value = '0';
    changed(false);
    if (cmode === 'credit') showBuyer(root.querySelector('[data-buyers]'));
  });
}
