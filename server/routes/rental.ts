/*
 * Reads requests about hired assets, contracts and deposits into checked records and hands them to
 * the rental ledger. Creating an asset or a contract follows one path: take the sender's id or
 * make one, write only if askedBefore doesn't know the request, then read the record back for the
 * answer. Deposits and charges are sent as amounts and go through priceOf before the ledger gets
 * them. Moving or reversing a deposit needs a permission besides, which is asked for first.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { needPermission } from '../business/roles.ts';
import { day, id, list, oneOf, optional, record, text, whole } from '../http/read.ts';
import { type Call, defineRoutes, get, post } from '../http/route.ts';
import { amount, priceOf } from '../ledger/amounts.ts';
import { addCustomerOf, newCustomer } from '../ledger/new-customer.ts';
import { ASSETS, addAsset, archiveAsset, findAsset, readAvailability, tellAsset } from '../ledger/rental/assets.ts';
import { CONTRACTS } from '../ledger/rental/contract-rows.ts';
import { addContract, billCharge, readContract, setCustody } from '../ledger/rental/contracts.ts';
import { moveDeposit, reverseDeposit } from '../ledger/rental/deposits.ts';
import { rentalMigration } from '../ledger/rental/migration.ts';
import { BILL } from '../ledger/sales/billing.ts';
import { askedBefore } from '../ledger/versions.ts';

/** Equipment and property that is hired out, the agreements about it, their invoices and deposits. */

const expected_version = whole({ min: 1 });
const reason = text(1000, { min: 1 });

const asset = record({
  id: optional(id),
  kind: oneOf('equipment', 'property'),
  identity: text(200, { min: 1 }),
  description: text(1000, { min: 1 }),
});

/**
 * A contract needs at least one charge and may have 200. Each charge has dates of its own, and
 * this reader doesn't compare them with start_date and end_date.
 */
const contract = record({
  id: optional(id),
  title: text(200, { min: 1 }),
  asset_id: id,
  customer_id: id,
  new_customer: newCustomer,
  service_id: id,
  start_date: day,
  end_date: day,
  deposit_amount: amount,
  charges: list(record({ from_date: day, to_date: day, amount }), { min: 1, max: 200 }),
});

const custody = record({
  expected_version,
  reason,
  status: oneOf('checked_out', 'returned', 'closed', 'cancelled'),
  event_date: optional(day),
});

/**
 * Unlike an asset or a contract, a deposit movement must bring its own id, since nothing here
 * makes one for it.
 */
const deposit = record({
  id,
  expected_version,
  reason,
  amount,
  kind: oneOf('receipt', 'refund'),
  movement_date: day,
  cash_account_id: id,
  liability_account_id: id,
});

export const migrations = [rentalMigration];

export default defineRoutes(
  get('/rentals', { query: ASSETS.query }, (call) => ASSETS.list(call, call.query)),
  get('/rentals/:id', { query: record({ from: optional(day), to: optional(day) }) }, (call) =>
    readAvailability(call, call.params.id, call.query),
  ),
  post('/rentals', { body: asset }, (call) => {
    const { id: assetId = uuidv7(), ...terms } = call.body;
    // A request that is already known skips the write but still gets the asset as its answer, so
    // it can be sent again under the same id.
    if (!askedBefore(call, assetId, call.body)) addAsset(call, assetId, terms);
    return tellAsset(findAsset(call, assetId));
  }),
  post('/rentals/:id/archive', { body: record({ expected_version, reason }) }, (call) =>
    archiveAsset(call, call.params.id, call.body),
  ),

  get('/contracts', { query: CONTRACTS.query }, (call) => CONTRACTS.list(call, call.query)),
  get('/contracts/:id', (call) => readContract(call, call.params.id)),
  post('/contracts', { body: contract }, (call) => {
    const { id: contractId = uuidv7(), deposit_amount, charges, new_customer, ...terms } = call.body;
    if (!askedBefore(call, contractId, call.body)) {
      // The customer comes before the contract that names them. new_customer is used up here: it
      // was taken out of terms and doesn't reach addContract.
      addCustomerOf(call, { ...terms, new_customer });
      // The ledger gets minor units under other names: deposit_amount becomes deposit_minor, and a
      // charge of from_date, to_date and amount becomes from_date, to_date and net_minor.
      addContract(call, contractId, {
        ...terms,
        deposit_minor: priceOf(call, deposit_amount),
        charges: charges.map(({ amount: net, ...period }) => ({ ...period, net_minor: priceOf(call, net) })),
      });
    }
    return readContract(call, contractId);
  }),
  post('/contracts/:id/status', { body: custody }, (call) => setCustody(call, call.params.id, call.body)),
  post('/contracts/:id/bill', { body: record({ expected_version, charge_id: id, ...BILL }) }, (call) =>
    billCharge(call, call.params.id, call.body),
  ),

  post('/contracts/:id/deposits', { body: deposit }, (call) => {
    // The result isn't used, so a refusal has to come as an exception. It stands first so that
    // nothing is converted or moved before it.
    needAccounts(call);
    const { amount: moved, ...terms } = call.body;
    return moveDeposit(call, call.params.id, { ...terms, amountMinor: priceOf(call, moved) });
  }),
  post(
    '/contracts/:id/deposits/:movement/reverse',
    { body: record({ id, expected_version, reason, expected_reversal_date: day }) },
    (call) => {
      needAccounts(call);
      return reverseDeposit(call, call.params.id, call.params.movement, call.body);
    },
  ),
);

/**
 * Declared below the routes that use it, which works because their handlers run only on a request,
 * after the whole module has loaded.
 */
const needAccounts = ({ role }: Call) =>
  needPermission(role, 'account.manage', 'Your role may not move deposits between accounts.');
