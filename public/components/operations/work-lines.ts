import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { moneyString } from '../../services/exact-input.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import { pageMoney } from '../../shared/money.ts';

/** What every line of work for a customer has. The discount is off the whole line. */
export interface PricedWork {
  quantity: string;
  unit_price: string;
  discount: string;
}

/** What a line comes to before tax, in minor units. Fails until all of it is entered. */
export function workNet({ quantity, unit_price, discount }: PricedWork): bigint {
  const money = pageMoney();
  const minor = (amount: string) => money.toMinorExact(moneyString(amount));
  return money.timesQtyExact(minor(unit_price), saleQuantity(quantity)) - minor(discount);
}

/** Nothing for what is priced by a quote: somebody has to enter it. */
export function servicePrice(service: unknown): string {
  const { pricing_model: model, hourly_rate_exact: hourly, price_exact: price } = fieldsOf(service);
  if (model === 'quote') return '';
  return String((model === 'hourly' ? hourly : price) ?? '');
}
