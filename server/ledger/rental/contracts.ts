/*
 * Leads a rental agreement from its reservation through hand-over and return to its end, and turns
 * its charges into sales. Each step after the reservation goes through setCustody, which first
 * compares the version, then asks NEXT whether the step is allowed, runs the checks of that step
 * and only then writes. Charges are stored along with the agreement and carry no mark of being
 * billed: saleOf looks for a sale by the id of the charge. Reading, billing and closing all depend
 * on that lookup, so a voided sale opens its charge again for each of them.
 */
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { Agreement } from '../../../public/modules/rental/rows.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { minorOf } from '../amounts.ts';
import { dayText } from '../day-text.ts';
import type { LedgerCall } from '../feed.ts';
import { needListed, owedByCustomer } from '../parties.ts';
import { tell } from '../record.ts';
import { type BillBody, billingsOf, billSource, billTerms } from '../sales/billing.ts';
import { findService } from '../services.ts';
import { needLatest } from '../versions.ts';
import { findAsset, isOut, needFree } from './assets.ts';
import { changeContract, findContract, latestContract } from './contract-rows.ts';
import { depositOf, heldDeposit } from './deposits.ts';

/**
 * Operating hire. The agreement itself posts nothing: each charge becomes a sale once its period is over, and the deposit is the
 * customer's money until it is paid back.
 */
export interface NewContract {
  readonly title: string;
  readonly asset_id: string;
  readonly customer_id: string;
  /**
   * Charges are billed as lines of this service, and it decides whether they are taxed.
   */
  readonly service_id: string;
  readonly start_date: string;
  readonly end_date: string;
  readonly deposit_minor: number;
  /**
   * An empty list is accepted: the agreement then has nothing to bill.
   */
  readonly charges: readonly Charge[];
}

/**
 * Both days belong to the period. The amount is in minor units, before tax.
 */
interface Charge {
  readonly from_date: string;
  readonly to_date: string;
  readonly net_minor: number;
}

/**
 * Periods that begin on the same day keep the order in which they were stored.
 */
const chargesOf = ({ book }: LedgerCall, id: string): SqlRow[] =>
  book.all('SELECT * FROM server_rental_charges WHERE contract_id = ? ORDER BY from_date, rowid', [id]);

/** The sale of a charge that stands: one that was taken back is billed anew. */
const saleOf = (call: LedgerCall, { id }: SqlRow): SqlRow | undefined =>
  billingsOf(call, { kind: 'rental_charge', id: String(id) }).find(({ status }) => status !== 'void');

export function readContract(call: LedgerCall, id: string) {
  const contract = findContract(call, id);
  const charges = chargesOf(call, id);
  return {
    ...tell(contract, 'id version title status status_reason asset_id customer_id customer_name service_id'),
    ...tell(contract, 'start_date end_date checkout_date return_date deposit_minor'),
    currency: call.tenant.currency,
    asset: { id: contract.asset_id, identity: contract.asset_identity },
    taxable: findService(call, String(contract.service_id))?.taxable ?? false,
    deposit: depositOf(call, contract),
    charges: charges.map((charge) => tell(charge, 'id from_date to_date net_minor')),
    billings: charges.flatMap((charge) => {
      // A charge without a standing sale adds no entry, so billings can be shorter than charges.
      // Each entry names its charge, because the positions in the two lists needn't match.
      const sale = saleOf(call, charge);
      return sale ? [{ charge_id: charge.id, sale_id: sale.id, ...tell(sale, 'invoice_no status paid_minor') }] : [];
    }),
  } satisfies ReadAs<Agreement>;
}

/**
 * Everything about the agreement itself is checked before its row is written, then each charge is
 * checked and stored in turn.
 */
export function addContract(call: Call, id: string, { charges, ...terms }: NewContract): void {
  const { title, customer_id, service_id, start_date: from, end_date: to } = terms;
  if (from > to) refuse(422, 'BAD_RANGE', 'The agreement must not end before it starts.');
  needListed(call, customer_id, 'customer');
  if (!findService(call, service_id)) refuse(404, 'SERVICE_NOT_FOUND', 'There is no such service.');
  // No agreement is excepted here, since this one has no row yet that could stand in its own way.
  needFree(call, findAsset(call, terms.asset_id), { from, to });
  insert(call.book, 'server_rental_contracts', { id, ...terms });
  for (const charge of charges) {
    // For an agreement from 1 March to 30 April, the periods 1 to 31 March and 1 to 30 April pass,
    // while one that ends on 1 May is refused. Periods are compared with the agreement, not with
    // one another.
    if (charge.from_date > charge.to_date || charge.from_date < from || charge.to_date > to) {
      refuse(422, 'BAD_CHARGE_PERIOD', 'Every charge period lies within the days of the agreement.');
    }
    if (charge.net_minor <= 0) refuse(422, 'INVALID_AMOUNT', 'Enter a charge above zero for every period.');
    // The id matters beyond this table: a sale is tied to its charge by it.
    insert(call.book, 'server_rental_charges', { id: uuidv7(), contract_id: id, ...charge });
  }
  recordChange(call, { entity: 'rental_contract', id, action: 'create', after: { title, from, to } });
}

/** Where an agreement can go from its status. */
const NEXT: Readonly<Record<string, readonly string[]>> = {
  reserved: ['checked_out', 'cancelled'],
  checked_out: ['returned'],
  returned: ['closed', 'cancelled'],
};

/**
 * 'reserved' is missing from the statuses because no step leads back to it. The day is used for
 * leaving and coming back only; closing and cancelling ignore it.
 */
interface Custody {
  readonly expected_version: number;
  readonly status: 'checked_out' | 'returned' | 'closed' | 'cancelled';
  readonly reason: string;
  /** When the asset left or came back. */
  readonly event_date?: string | undefined;
}

export function setCustody(call: Call, id: string, { expected_version: seen, status, reason, event_date }: Custody) {
  const contract = latestContract(call, id, seen);
  // A closed or cancelled agreement has no entry in NEXT, so the lookup gives undefined and each
  // further step is refused.
  if (!NEXT[String(contract.status)]?.includes(status)) {
    refuse(
      409,
      'CONTRACT_STEP',
      'This agreement can’t take that step now. Open it again and choose one of the steps that it offers.',
    );
  }
  // Says which column takes the day of the step. For closing and cancelling there is none, so no
  // day is asked for and the spread below adds nothing.
  const dated: Readonly<Record<string, string>> = { checked_out: 'checkout_date', returned: 'return_date' };
  const field = dated[status];
  if (field) checkHandOver(call, contract, status, event_date);
  if (status === 'closed') needSettled(call, contract);
  changeContract(call, contract, { status, status_reason: reason, ...(field && { [field]: event_date }) }, reason);
  return readContract(call, id);
}

/**
 * A return is only compared with the day of leaving, and may be on that same day. Leaving needs
 * the asset itself, which must be neither out nor promised to others.
 */
function checkHandOver(call: Call, contract: SqlRow, status: string, date: string | undefined): void {
  if (!date || date > call.today) refuse(422, 'BAD_EVENT_DATE', 'Enter the day on which it happened, today or before.');
  if (status === 'returned') {
    if (date >= String(contract.checkout_date)) return;
    refuse(422, 'BAD_EVENT_DATE', ['It was only checked out on {date}.', { date: String(contract.checkout_date) }]);
  }
  const asset = findAsset(call, String(contract.asset_id));
  // The days alone wouldn't show each case. Say this agreement runs from 1 to 5 March and its
  // hand-over is entered late, for 2 March, while another has had the asset since 8 March: the
  // days don't meet, yet the asset can't be out twice.
  if (isOut(call, String(asset.id))) {
    refuse(409, 'RENTAL_ASSET_OUT', ['{name} is still checked out.', { name: String(asset.identity) }]);
  }
  const end = String(contract.end_date);
  // Checks the days that the asset will really be gone. Agreed for 10 to 20 March, it is checked
  // from 8 to 20 March if it left on the 8th, and for the 22nd alone if it left only then. The
  // agreement's own reservation is excepted, or it would block itself.
  needFree(call, asset, { from: date, to: date > end ? date : end }, String(contract.id));
}

/**
 * Returns quietly if the agreement may be closed. Charges come before the deposit, so an unpaid
 * one is reported first.
 */
function needSettled(call: LedgerCall, { id, customer_id, return_date }: SqlRow): void {
  // Rent that was paid ahead stays on the customer's account: whoever owes nothing has paid.
  const owesNothing = owedByCustomer(call, String(customer_id)) <= 0n;
  // A customer who owes nothing settles charges that have a sale, but not unbilled ones, as those
  // aren't on the account yet. After a return on 15 March, an unbilled charge from 16 March is
  // dropped, while one from 15 March still has to be billed.
  for (const charge of chargesOf(call, String(id))) {
    const sale = saleOf(call, charge);
    if (sale && (owesNothing || Number(sale.paid_minor) >= Number(sale.total_minor))) continue;
    // Nothing was earned after the return.
    if (!sale && String(charge.from_date) > String(return_date)) continue;
    // To cancel the agreement alone would leave the invoice with the customer.
    if (sale) {
      refuse(409, 'CHARGES_UNPAID', [
        '{invoice} is not paid yet. If it isn’t owed, take that sale back first, then cancel the agreement.',
        { invoice: String(sale.invoice_no) },
      ]);
    }
    // What gets here has no standing sale and began no later than the day of return.
    refuse(409, 'CHARGES_UNPAID', [
      'The charge from {from} to {to} is not paid yet. If it isn’t owed, cancel the agreement instead.',
      { from: String(charge.from_date), to: String(charge.to_date) },
    ]);
  }
  if (heldDeposit(call, String(id)) !== 0) refuse(409, 'DEPOSIT_HELD', 'Refund the deposit first.');
}

interface Bill extends BillBody {
  readonly expected_version: number;
  readonly charge_id: string;
  /**
   * The net amount that the person expects, as text. It is turned into minor units and handed to
   * billSource beside the charge's own net.
   */
  readonly expected_net: string;
}

/** Bills one charge, once its period is over, as a sale on credit. */
export function billCharge(call: Call, id: string, bill: Bill) {
  // The version isn't compared yet: a repeated request may carry an older one and should still
  // reach its invoice. Only a charge without a standing sale goes through checkEarned, which
  // compares it.
  const contract = findContract(call, id);
  const charge = chargesOf(call, id).find((one) => one.id === bill.charge_id);
  // The search covers this agreement's charges only, so the id of a charge from another agreement
  // isn't found either.
  if (!charge) refuse(404, 'CHARGE_NOT_FOUND', 'There is no such charge in this agreement.');
  // Whoever asks again for the same invoice is told of it.
  if (!saleOf(call, charge)) checkEarned(call, contract, charge, bill);
  const [net, service] = [Number(charge.net_minor), findService(call, String(contract.service_id))];
  const period = `${dayText(String(charge.from_date))} – ${dayText(String(charge.to_date))}`;
  const isTaxable = service?.taxable === true;
  // An untaxed charge gives billTerms no amounts at all, and its line is marked the same way
  // through lineTax.
  const { terms, lineTax } = billTerms(call, bill, isTaxable ? [net] : []);
  // The kind and id given here are the pair that saleOf searches by. If they differed, a billed
  // charge would look unbilled. The quantity is one, so the unit price is the whole net of the
  // period.
  const billed = billSource(
    call,
    { kind: 'rental_charge', id: bill.charge_id, name: `${contract.title} · ${period}` },
    {
      ...terms,
      customerId: String(contract.customer_id),
      notes: `${contract.title} · ${contract.asset_identity}`,
      serviceLines: [
        {
          serviceId: String(contract.service_id),
          qty: '1',
          unitPriceMinor: net,
          ...lineTax(isTaxable),
          description: `${service?.name ?? contract.title} · ${period}`,
        },
      ],
    },
    minorOf(call, bill.expected_net),
  );
  return { contract_id: id, charge_id: bill.charge_id, ...billed };
}

function checkEarned({ today }: Call, contract: SqlRow, charge: SqlRow, bill: Bill): void {
  needLatest(contract.title, Number(contract.version), bill.expected_version);
  // The charges of a reserved, closed or cancelled agreement can't be billed for the first time.
  if (!['checked_out', 'returned'].includes(String(contract.status))) {
    refuse(409, 'CONTRACT_STEP', 'Charges are invoiced while the asset is out, or after its return.');
  }
  // The last day itself is enough, but both today and the invoice date must have reached it. For a
  // period that ends on 31 March, an invoice dated 30 March is refused even in April.
  const end = String(charge.to_date);
  if (end <= today && end <= bill.invoice_date) return;
  refuse(409, 'CHARGE_NOT_EARNED', ['This period ends on {date}. Invoice it from that day on.', { date: end }]);
}
