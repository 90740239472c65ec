/*
 * Two row importers, one for tax codes and one for dated tax rates. Both look up what the ledger
 * holds for the row and answer 'skipped' if it says the same; otherwise they save through the tax
 * module, record the change for the audit and report the outcome. The stored list is asked for
 * again at each row, not once for the whole import.
 */
import { recordChange } from '../../business/audit.ts';
import { day, flag, oneOf, optional, record, text } from '../../http/read.ts';
import { percent, taxCodeName } from '../tax/read-tax.ts';
import { addTaxRate, saveTaxCode, TAX_TYPES } from '../tax/set-tax-rates.ts';
import { taxCodes, taxRates } from '../tax/tax-rates.ts';
import { rowImport } from './row-import.ts';

const taxCode = record({
  code: taxCodeName,
  name: optional(text(200)),
  tax_type: optional(oneOf(...TAX_TYPES)),
  recoverable: optional(flag),
});

export const importTaxCodes = rowImport(taxCode, (call) => ({ code, name = '', tax_type = 'sales', recoverable }) => {
  const known = taxCodes(call).find((each) => each.code === code);
  // For a code not yet known, the first comparison is undefined against a text, so it fails and
  // the later ones never touch the missing record.
  const isSame = known?.name === name.trim() && known.tax_type === tax_type && known.recoverable === recoverable;
  if (isSame) return 'skipped';
  // The list says nothing of the accounts that the code posts to.
  const account = (id: unknown) => (id ? String(id) : null);
  const { before, after } = saveTaxCode(call, {
    code,
    name,
    tax_type,
    recoverable,
    payable_account_id: account(known?.payable_account_id),
    receivable_account_id: account(known?.receivable_account_id),
  });
  const action = before ? 'update' : 'create';
  recordChange(call, { entity: 'tax_code', id: String(after.id), action, ...(before && { before }), after });
  return before ? 'updated' : 'created';
});

const taxRate = record({
  tax_code: taxCodeName,
  rate_percent: percent,
  mode: optional(oneOf('exclusive', 'inclusive')),
  valid_from: day,
});

export const importTaxRates = rowImport(
  taxRate,
  (call) =>
    ({ tax_code, rate_percent: ppm, mode = 'exclusive', valid_from }) => {
      const rates = taxRates(call).filter((rate) => rate.tax_code === tax_code);
      const known = rates.find((rate) => rate.valid_from === valid_from);
      // The reader's value is compared with rate_ppm without conversion, so both must be in the
      // same unit.
      if (known && Number(known.rate_ppm) === ppm && known.mode === mode) return 'skipped';
      // A known date with another rate or mode comes here too, and is reported as 'created'.
      const rateId = addTaxRate(call, { code: tax_code, ppm, mode, from: valid_from });
      recordChange(call, {
        entity: 'tax_rate',
        id: rateId,
        action: 'create',
        reference: tax_code,
        after: { tax_code, rate_ppm: ppm, mode, valid_from },
      });
      return 'created';
    },
);
