import { isUuid } from '../../../packages/shared/uuid.ts';
import type { Listed } from '../../components/register.ts';
import { fieldsOf, isCount, isList, isOneOf, isText, refuse } from '../../services/answers/answer-reading.ts';
import { amountMinor, financialDate } from '../../services/financial-summary.ts';

/** Money that a customer has paid, or a supplier was paid. */
export interface PartyPaymentRow {
  readonly id: string;
  readonly payment_number: string;
  readonly status: string;
  readonly amount: string;
  readonly currency: string;
  readonly payment_date: string;
  /** Paid ahead, to an account of its own. */
  readonly isAdvance: boolean;
  /** Something of it is left, and can settle what is still open. */
  readonly isPaidAhead: boolean;
  /** Something of it settles a document. */
  readonly isApplied: boolean;
  /** Came about on a document, as when a credit is used there. No money moved. */
  readonly isSettlement: boolean;
  /** The payment from which this was kept back for the tax office. */
  readonly withheldFrom: string | undefined;
}

const isStatus = isOneOf('draft', 'posted', 'pending_approval', 'rejected', 'void');
const INCOMPLETE = 'Current payment history is incomplete.';

export function readPayments(answer: unknown): Listed<PartyPaymentRow> {
  const { rows, total, pageSize } = fieldsOf(answer);
  if (!isList(rows)) return refuse(INCOMPLETE);
  return {
    rows: rows.map(readPayment),
    ...(isCount(total) && { total }),
    ...(isCount(pageSize) && { pageSize }),
  };
}

function readPayment(row: unknown): PartyPaymentRow {
  const { id, payment_number, status, method, amount, currency, payment_date, ...more } = fieldsOf(row);
  const { accounting_treatment, is_paid_ahead, is_applied, withheld_from } = more;
  const day = financialDate(payment_date);
  if (!isUuid(id) || !isText(payment_number) || !isStatus(status) || !isText(method) || !isText(currency) || !day) {
    return refuse(INCOMPLETE);
  }
  if (amountMinor(amount, currency, day) <= 0n) refuse(INCOMPLETE);
  return {
    id,
    payment_number,
    status,
    currency,
    amount: String(amount),
    payment_date: day,
    isAdvance: accounting_treatment === 'advance',
    isPaidAhead: is_paid_ahead === true,
    isApplied: is_applied === true,
    isSettlement: method === 'document settlement',
    withheldFrom: isUuid(withheld_from) ? withheld_from : undefined,
  };
}
