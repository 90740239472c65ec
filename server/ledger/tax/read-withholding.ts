import { FILER_STATUSES } from '../../../public/shared/withholding.ts';
import { emptyOr, id, oneOf, record, text } from '../../http/read.ts';
import type { Reader } from '../../http/route.ts';
import { amount } from '../amounts.ts';
import type { Deduction } from './withholding.ts';

/** What the screens say of the tax that is kept back from a payment. The id is that of the certificate. */
export const deduction = {
  id,
  rule_id: id,
  filer_status: oneOf(...FILER_STATUSES),
  tax_number: emptyOr(text(40)),
};

/** Reads a deduction with the tax that the person saw. */
export const withheld = record({ ...deduction, amount });

export const deductionOf = (body: Omit<Sent, 'amount'>): Deduction => ({
  id: body.id,
  ruleId: body.rule_id,
  filerStatus: body.filer_status,
  taxNumber: body.tax_number?.trim() || null,
});

type Sent = typeof withheld extends Reader<infer T> ? T : never;
