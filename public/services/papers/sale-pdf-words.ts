import { type Phrase, say } from '../../core/phrases.ts';

export type SaleWords = ReturnType<typeof saleWords>;

/** What the PDF of a sale says besides the sale's own texts, in the person's language. */
export const saleWords = () => ({
  number: say('No.'),
  date: say('Date'),
  customer: withoutColon('Customer:'),
  billTo: say('Bill to'),
  currency: say('Amounts in'),
  item: say('Item'),
  quantity: say('Qty'),
  rate: say('Rate'),
  amount: say('Amount'),
  stacked: say('Item · Qty x Rate'),
  taxStatus: say('Tax status:'),
  total: say('Total'),
  payment: withoutColon('Payment:'),
});

/** Printed papers have a colon behind some words, and are translated with it. */
export const withoutColon = (label: Phrase) => say(label).replace(/:$/, '');
