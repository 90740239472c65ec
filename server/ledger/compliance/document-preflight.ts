/*
 * Sets an invoice or bill beside the tax rules that held on its own date, not today's. For each
 * tax code on its lines it tells the percentages charged and the code of the problem that
 * taxReviewProblem finds, if there is one. Problems are reported in the answer rather than
 * refused.
 */
import { taxLocationOn, taxReviewProblem } from '../../../packages/accounting-core/tax-review.ts';
import type { ReadCall } from '../../http/route.ts';
import { majorText } from '../amounts.ts';
import { findMaster } from '../masters.ts';
import { readOwn } from '../own-documents.ts';
import { taxLocations } from '../tax/tax-locations.ts';
import { taxRates } from '../tax/tax-rates.ts';
import type { TradeContent } from '../trade-documents.ts';

/** What an invoice or bill says, beside the rules of the country where the business was taxed on its day. */
export function readPreflight(call: ReadCall, kind: 'invoice' | 'bill', id: string) {
  const { date, partyId, partyName, content, totalMinor, ...document } = readOwn<TradeContent>(call, kind, id);
  const location = taxLocationOn(taxLocations(call), date);
  const rates = taxRates(call);
  const party = partyId ? findMaster(call, 'party', partyId) : undefined;
  // Lines without a tax code drop out here, so they get no entry in the rules.
  const codes = [...new Set(content.lines.map(({ tax_code }) => tax_code).filter(Boolean))];
  const rules = codes.map((code) => {
    // Lines of 20, 20 and 5 percent under one code give 20 and 5, so a code that was charged
    // unevenly shows.
    const charged = content.lines.filter(({ tax_code }) => tax_code === code).map(({ tax_percent }) => tax_percent);
    return {
      tax_code: code,
      charged_percent: [...new Set(charged)],
      problem: taxReviewProblem(taxLocations(call), rates, date, [code])?.code ?? null,
    };
  });
  // A document without tax codes has no rules, and then the location alone decides rules_reviewed.
  return {
    kind,
    id,
    number: document.number,
    status: document.status,
    date,
    currency: document.currency,
    country_code: location?.country_code ?? null,
    registration_status: location?.registration_status ?? null,
    party: { id: partyId, name: partyName, tax_number: party?.tax_number ?? null },
    total: majorText(call, totalMinor),
    tax: majorText(call, content.tax_minor),
    rules,
    rules_reviewed: location !== undefined && rules.every(({ problem }) => problem === null),
  };
}
