import { isRecord } from '../../packages/shared/record.ts';
import { MOST_IMPORTED } from '../../public/shared/csv-records.ts';
import { checkAccess, checkPolicy } from '../business/access.ts';
import { flag, list, optional, record, text } from '../http/read.ts';
import { defineRoutes, LISTS, post, type Reader } from '../http/route.ts';
import { importAccounts } from '../ledger/imports/accounts.ts';
import { importItems } from '../ledger/imports/items.ts';
import { importJournal } from '../ledger/imports/journal.ts';
import {
  importBankAccounts,
  importCategories,
  importDimensions,
  importEmployees,
  importServices,
} from '../ledger/imports/masters.ts';
import { importCustomers, importSuppliers } from '../ledger/imports/parties.ts';
import type { RowImport } from '../ledger/imports/row-import.ts';
import { importStockList } from '../ledger/imports/stock-list.ts';
import { takeList } from '../ledger/imports/take-list.ts';
import { importTaxCodes, importTaxRates } from '../ledger/imports/taxes.ts';

/** Whole lists at once, as a business brings them along from a spreadsheet. */

const terms = {
  import_id: optional(text(100)),
  /** Tells what would become of the rows, and leaves nothing of them. */
  check_only: optional(flag),
};

/** Each row stands for itself, and is read by its own kind. */
const row: Reader<unknown> = (value) => value;

/** `as` is the route that does the same for a single record. A list needs the same right. */
const importRoute = (path: string, as: string, kind: RowImport) => {
  const body = record({ ...terms, rows: list(row, { max: MOST_IMPORTED }) });
  return post(path, { bodyLimit: LISTS, body, ownWrites: true }, (call) => {
    checkAccess(call.tenant, call.role, 'POST', as, {});
    return takeList(call, { path, as, kind, rows: call.body.rows }, (results) => ({ results }));
  });
};

export default defineRoutes(
  importRoute('/import/customers', '/customers', importCustomers),
  importRoute('/import/suppliers', '/suppliers', importSuppliers),
  importRoute('/import/accounts', '/accounts', importAccounts),
  importRoute('/import/journal', '/journal', importJournal),
  importRoute('/import/categories', '/categories', importCategories),
  importRoute('/import/dimensions', '/dimensions', importDimensions),
  importRoute('/import/services', '/services', importServices),
  importRoute('/import/tax-codes', '/tax/codes', importTaxCodes),
  importRoute('/import/tax-rates', '/tax/rates', importTaxRates),
  importRoute('/import/bank-accounts', '/bank-accounts', importBankAccounts),
  importRoute('/import/employees', '/employees', importEmployees),

  post(
    '/products/bulk-import',
    { bodyLimit: LISTS, body: record({ ...terms, products: list(row, { max: MOST_IMPORTED }) }), ownWrites: true },
    (call) => {
      // The path alone asks only for the rights to products.
      checkPolicy(call.tenant, call.role, ['data.import.import']);
      const goods = { path: '/products/bulk-import', as: '/products', kind: importGoods, rows: call.body.products };
      return takeList(call, goods, (results) => ({
        errors: results.filter(({ ok }) => !ok),
        products: results.filter(({ ok }) => ok),
      }));
    },
  ),
);

/** Goods come from two kinds of lists. Only a list of what lay on the shelves says when that was. */
const importGoods: RowImport = (call, met) => {
  const [items, stock] = [importItems(call, met), importStockList(call, met)];
  return (given) => (isRecord(given) && given.opening_date ? stock(given) : items(given));
};
