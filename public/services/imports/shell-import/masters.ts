/*
 * Makes import kinds for lists whose rows become requests to the server, with nothing written to
 * the lists on this device. Each list gives master() its path, its template and a reader, and
 * master() wraps them into a kind. Reading a row checks it and builds its request at once; a row
 * that fails ends in a refusal. On the way, read collects the names that would change and match
 * hands them over, so the rows have to be read first.
 */
import type { CsvRow } from '../../files/shell-csv.ts';
import { readDay } from './journal.ts';
import { type ImportGround, type ImportKind, type Rename, readAmount, refuseCell, refuseRow } from './kind.ts';

/**
 * A list that stands on the server only, and whose rows carry nothing over from one to the next. `heldName` tells the name that
 * the record of a row has now, where this device knows it.
 */
function master<Request extends object>(
  path: string,
  terms: Pick<ImportKind, 'file' | 'columns' | 'examples' | 'dates' | 'isNameless'>,
  read: (row: CsvRow, ground: ImportGround) => Request,
  heldName: (request: Request, ground: ImportGround) => string | undefined = () => undefined,
): ImportKind {
  return {
    ...terms,
    path,
    bodyKey: 'rows',
    // Each opened file gets an array of its own, or the renames of an earlier file would be
    // reported again.
    open(ground) {
      const renames: Rename[] = [];
      return {
        read(row) {
          const request = read(row, ground);
          const [from, to] = [heldName(request, ground), nameOf(row)];
          // Names are compared through normName, so a difference that it evens out is no rename.
          // Without a heldName, from is undefined and nothing is collected.
          if (from && ground.normName(from) !== ground.normName(to)) renames.push({ from, to });
          return { needsServer: true, toRequest: () => request };
        },
        match: async () => renames,
      };
    },
  };
}

/**
 * A blank cell is refused, but a written "0" passes, being a string that isn't empty.
 */
const need = (row: CsvRow, column: string): string =>
  row.figure(column) || refuseRow([`row {number}: ${column} is required`, { number: row.number }]);

const nameOf = (row: CsvRow) => row.cell('name');

export const categories = master(
  '/import/categories',
  { file: 'categories.csv', columns: ['name'], examples: [['Grocery'], ['Beverages']] },
  (row) => ({ name: nameOf(row) }),
);

export const dimensions = master(
  '/import/dimensions',
  {
    file: 'dimensions.csv',
    columns: ['type', 'code', 'name'],
    examples: [
      ['department', 'SALES', 'Sales'],
      ['cost_center', 'CC-100', 'Head Office'],
    ],
  },
  (row) => ({ type: need(row, 'type'), code: need(row, 'code'), name: nameOf(row) }),
);

export const services = master(
  '/import/services',
  {
    file: 'services.csv',
    columns: ['name', 'code', 'pricing_model', 'price', 'hourly_rate', 'duration_minutes', 'taxable'],
    examples: [
      ['Delivery', 'SVC-001', 'fixed', '500', '', '30', 'yes'],
      ['Consulting', 'SVC-002', 'hourly', '', '2000', '60', 'no'],
    ],
  },
  (row, ground) => {
    const { number } = row;
    const price = readAmount(ground, row.figure('price'), ['row {number}: price is not a valid amount', { number }]);
    const hourlyRate = readAmount(ground, row.figure('hourly_rate'), [
      'row {number}: hourly_rate is not a valid amount',
      { number },
    ]);
    if (price < 0 || hourlyRate < 0) refuseRow(['row {number}: service prices cannot be negative', { number }]);
    const duration = row.figure('duration_minutes');
    // A duration that is no number, such as "30 min", becomes null and doesn't refuse the row. An
    // hourly rate of zero goes as null too, while a price of zero stays 0. A blank taxable means
    // yes: just no, false and 0 turn it off.
    return {
      name: nameOf(row),
      code: row.cell('code') || null,
      pricing_model: row.cell('pricing_model').toLowerCase() || 'fixed',
      price_minor: price,
      hourly_rate_minor: hourlyRate || null,
      duration_minutes: duration && Number.isFinite(Number(duration)) ? Number(duration) : null,
      taxable: !/^(no|false|0)$/i.test(row.cell('taxable')),
    };
  },
);

export const taxcodes = master(
  '/import/tax-codes',
  {
    file: 'tax-codes.csv',
    columns: ['code', 'name', 'tax_type', 'recoverable'],
    examples: [['GST', 'General Sales Tax', 'sales', 'no']],
    isNameless: true,
  },
  (row) => {
    const code = need(row, 'code');
    // Here a blank means no, the other way round than for taxable in services: recoverable has to
    // be said with yes, true or 1.
    return {
      code,
      name: nameOf(row) || code,
      tax_type: row.cell('tax_type').toLowerCase() || 'sales',
      recoverable: /^(yes|true|1)$/i.test(row.cell('recoverable')),
    };
  },
);

export const taxrates = master(
  '/import/tax-rates',
  {
    file: 'tax-rates.csv',
    columns: ['tax_code', 'rate_percent', 'mode', 'valid_from'],
    examples: [['GST', '17', 'exclusive', '2026-01-01']],
    dates: 'valid_from',
    isNameless: true,
  },
  (row, ground) => {
    const { number } = row;
    const code = need(row, 'tax_code');
    // "17 %" is read as "17", and a blank rate as "0".
    const rate = row.figure('rate_percent').replace(/\s*%$/, '') || '0';
    if (!/^[+-]?\d+(?:\.\d{1,4})?$/.test(rate)) {
      refuseCell(['row {number} rate_percent must have at most four decimals', { number }], rate, 'rate');
    }
    // "17" goes out as the number 17, but "17.5" stays text, so that its decimals arrive as they
    // were written and not as a binary fraction.
    const isWhole = /^[+-]?\d+$/.test(rate) && Number.isSafeInteger(Number(rate));
    return {
      tax_code: code,
      rate_percent: isWhole ? Number(rate) : rate,
      mode: row.cell('mode').toLowerCase() || 'exclusive',
      valid_from: readDay(ground, need(row, 'valid_from'), number),
    };
  },
);

export const bankaccounts = master(
  '/import/bank-accounts',
  {
    file: 'bank-accounts.csv',
    columns: ['account_code', 'name', 'institution'],
    examples: [['1010', 'Cash in Hand', '']],
    isNameless: true,
  },
  (row) => ({
    account_code: need(row, 'account_code'),
    name: nameOf(row) || null,
    institution: row.cell('institution'),
  }),
);

export const employees = master(
  '/import/employees',
  {
    file: 'employees.csv',
    columns: ['name', 'employee_no', 'phone', 'position', 'hire_date'],
    examples: [['Bilal Ahmed', 'EMP-001', '0300-1112222', 'Cashier', '2026-01-01']],
    dates: 'hire_date',
  },
  (row, ground) => {
    // Without a day the request has no hire_date at all, whereas a blank phone or position is sent
    // as null.
    const hired = readDay(ground, row.figure('hire_date'), row.number);
    return {
      name: nameOf(row),
      employee_no: need(row, 'employee_no'),
      phone: row.figure('phone') || null,
      position: row.cell('position') || null,
      ...(hired && { hire_date: hired }),
    };
  },
  // This device may have given the number to somebody else by itself.
  ({ employee_no }, { D }) => D.employees.find(({ c }) => c === employee_no)?.n,
);
