import { say } from '../../core/phrases.ts';

export type SaleWords = ReturnType<typeof saleWords>;

/** What the PDF of a sale says besides the sale's own texts, in the person's language. */
export const saleWords = () => ({
  number: say('No.'),
  date: say('Date'),
  due: label('Due'),
  customer: label('Customer'),
  billTo: say('Bill to'),
  currency: say('Amounts in'),
  item: say('Item'),
  quantity: say('Qty'),
  rate: say('Rate'),
  amount: say('Amount'),
  stacked: say('Item · Qty x Rate'),
  taxStatus: say('Tax status:'),
  subtotal: label('Subtotal'),
  beforeTax: label('Subtotal before tax'),
  discount: label('Discount'),
  total: say('Total'),
  payment: label('Payment'),
  paid: label('Paid'),
  change: label('Change'),
  credited: label('Returns and credits'),
  balance: label('Balance due'),
});

/** Printed papers have a colon behind these words, and are translated with it. */
const label = (word: string) => say(`${word}:`).replace(/:$/, '');
