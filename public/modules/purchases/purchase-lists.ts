/*
 * Gathers what the purchase form offers for choice, fetched to suit the way it was started.
 * `readLists` takes a `PurchaseStart` and answers with `Lists`, where a list that the case does
 * not need is empty instead of missing. `expensesOf` then narrows the accounts to the expense
 * accounts, as pairs of id and text.
 */
import { type Choice, choicesOf, offered } from '../../components/choices.ts';
import type { Dialog } from '../../components/page.ts';
import { accountTitle } from '../../services/ledger/account-name.ts';
import { validators } from '../../services/response-validators.ts';
import { tradesIn } from '../../services/session/enabled-modules.ts';
import { type MoneySource, readSource } from '../sales/new-sale/receipts.ts';
import type { PurchaseInstruction } from './instruction.ts';
import { readSupplierTaxes, type SupplierTaxes } from './supplier-tax.ts';

export interface PurchaseStart {
  /** The goods are here: a bill is posted at once. Otherwise they are ordered. */
  readonly isDirect: boolean;
  readonly supplierId?: string | undefined;
  readonly instruction?: PurchaseInstruction | undefined;
  /** The purchase that was entered wrongly. */
  readonly replaces?: string | undefined;
}

/** What the business has to choose from. */
export interface Lists {
  readonly suppliers: Choice[];
  readonly products: Choice[];
  readonly services: readonly Choice[];
  readonly accounts: readonly Choice[];
  readonly locations: unknown;
  readonly sources: readonly MoneySource[];
  readonly taxes: SupplierTaxes;
}

export async function readLists(
  dialog: Dialog,
  { isDirect, instruction }: PurchaseStart,
  taxCodesHere?: Promise<unknown>,
): Promise<Lists> {
  // An instruction for `service.purchase` buys no goods even where the business keeps stock, so
  // neither products nor locations are asked for.
  const buysGoods = tradesIn('inventory') && instruction?.operation !== 'service.purchase';
  // The requests run together and come back by position, so the names on the left must keep the
  // order of the calls. One failure fails the whole.
  const [suppliers, products, services, accounts, taxes, locations, sources] = await Promise.all([
    choicesOf(dialog, 'suppliers'),
    buysGoods ? choicesOf(dialog, 'products') : [],
    tradesIn('services') ? choicesOf(dialog, 'services') : [],
    choicesOf(dialog, 'accounts'),
    readSupplierTaxes(dialog, taxCodesHere),
    isDirect && buysGoods ? dialog.get('/locations') : [],
    instruction?.initial_payment ? dialog.get('/payment-sources') : [],
  ]);
  // Suppliers and products are copied, so that adding to them leaves the arrays from `choicesOf`
  // as they were.
  return {
    services,
    accounts,
    taxes,
    locations,
    suppliers: [...suppliers],
    products: [...products],
    sources: validators.array(sources, 'GET /payment-sources').map(readSource),
  };
}

export const expensesOf = ({ accounts }: Lists) =>
  offered(
    accounts.filter(({ type }) => type === 'Expense'),
    { textOf: accountTitle },
  ).map(([id, text]) => [id, text] as const);
