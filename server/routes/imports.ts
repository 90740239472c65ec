import { isRecord } from '../../packages/shared/record.ts';
import { requestCapabilityKeys } from '../../public/shared/business-capabilities.ts';
import { checkAccess, checkKeys, checkPolicy } from '../business/access.ts';
import { rehearse } from '../business/rehearse.ts';
import { refusalOf } from '../http/errors.ts';
import { flag, list, optional, record, text } from '../http/read.ts';
import { type Call, defineRoutes, LISTS, post, type Reader, Reply } from '../http/route.ts';
import { acceptedAnswer, bindAnswer } from '../http/submissions.ts';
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
import type { RowImport, Taken } from '../ledger/imports/row-import.ts';
import { importStockList } from '../ledger/imports/stock-list.ts';
import { importTaxCodes, importTaxRates } from '../ledger/imports/taxes.ts';
import { settleMoves } from '../ledger/stock/late-costs.ts';

/** Whole lists at once, as a business brings them along from a spreadsheet. */

const MOST_ROWS = 5_000;
/** How long the shop's tills wait at most for a step of a long list. */
const STEP_MS = 250;

const terms = {
  import_id: optional(text(100)),
  /** Takes as many rows as a moment allows, and answers by `taken` how many they were. The others are sent again. */
  in_steps: optional(flag),
  /** Tells what would become of the rows, and leaves nothing of them. */
  check_only: optional(flag),
};

/** Each row stands for itself, and is read by its own kind. */
const row: Reader<unknown> = (value) => value;

/** `as` is the route that does the same for a single record. A list needs the same right. */
const importRoute = (path: string, as: string, kind: RowImport) => {
  const body = record({ ...terms, rows: list(row, { max: MOST_ROWS }) });
  return post(path, { bodyLimit: LISTS, body }, (call) => {
    checkAccess(call.tenant, call.role, 'POST', as, {});
    return once(call, path, call.body.import_id, call.body.rows, () => {
      const { counts, results } = takeRows(call, kind, call.body.rows, as);
      return { ...counts, taken: results.length, results };
    });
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
    {
      bodyLimit: LISTS,
      body: record({ ...terms, products: list(row, { max: MOST_ROWS }) }),
    },
    (call) => {
      // The path alone asks only for the rights to products.
      checkPolicy(call.tenant, call.role, ['data.import.import']);
      return once(call, '/products/bulk-import', call.body.import_id, call.body.products, () => {
        const { counts, results } = takeRows(call, importGoods, call.body.products, '/products');
        const [products, errors] = [true, false].map((isTaken) => results.filter(({ ok }) => ok === isTaken));
        return { ...counts, taken: results.length, errors, products };
      });
    },
  ),
);

/** Goods come from two kinds of lists. Only a list of what lay on the shelves says when that was. */
const importGoods: RowImport = (call) => {
  const [items, stock] = [importItems(call), importStockList(call)];
  return (given) => (isRecord(given) && given.opening_date ? stock(given) : items(given));
};

/** A repeat under the same id, after a lost answer, gets the first answer again. */
function once(call: Call, path: string, key: string | undefined, body: unknown, work: () => object): Reply | object {
  if (!key) return work();
  const submission = { personId: call.session.personId, key, method: 'POST', path, body };
  const known = acceptedAnswer(call.book, submission);
  if (known) return new Reply(known.answer, { headers: { 'content-type': 'application/json' } });
  const answer = work();
  bindAnswer(call.book, submission, { status: 200, answer: JSON.stringify(answer) }, call.now);
  return answer;
}

interface RowResult {
  /** The row's number in the request, from 1. */
  row: number;
  ok: boolean;
  error?: string;
  /** The message with its values apart, for its translation. */
  phrase?: unknown;
  code?: string;
  /** Left out, because the book may have the same already. The person says whether it is a further one. */
  alike?: true;
}

/** Takes the rows one by one: one that is refused leaves nothing behind and stops no other. */
function takeRows(
  call: Call & { readonly body: Readonly<Record<'in_steps' | 'check_only', boolean | undefined>> },
  kind: RowImport,
  rows: readonly unknown[],
  as: string,
) {
  const take = kind(call);
  const until = call.body.in_steps ? performance.now() + STEP_MS : Number.POSITIVE_INFINITY;
  const counts = { imported: 0, created: 0, updated: 0, skipped: 0, rejected: 0 };
  const takeRow = (content: unknown, number: number): RowResult => {
    try {
      const taken = call.book.transaction((): Taken => {
        const done = take(content);
        if (done === 'updated') checkKeys(call.tenant, call.role, requestCapabilityKeys('PUT', `${as}/:id`));
        settleMoves(call);
        return done;
      });
      counts[taken === 'alike' ? 'skipped' : taken] += 1;
      if (taken === 'created' || taken === 'updated') counts.imported += 1;
      return { row: number, ok: true, ...(taken === 'alike' && { alike: true }) };
    } catch (error) {
      const { status, code, message, details } = refusalOf(error);
      // The server can't write now, so all other rows would fail, too.
      if (status === 503) throw error;
      if (status >= 500) console.error(`Row ${number} of an import failed:`, error);
      counts.rejected += 1;
      return {
        row: number,
        ok: false,
        error: message,
        ...(details.phrase !== undefined && { phrase: details.phrase }),
        code,
      };
    }
  };
  const results: RowResult[] = [];
  const takeAll = () => {
    for (const content of rows) {
      results.push(takeRow(content, results.length + 1));
      if (performance.now() >= until) break;
    }
  };
  if (call.body.check_only) rehearse(call.book, takeAll);
  else takeAll();
  return { counts, results };
}
