import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { insert } from '../../../packages/database/insert.ts';
import { exactMoneyTimesQty, exactToNumber, qtyToScaled } from '../../../packages/database/posting/exact-amounts.ts';
import { magnitude } from '../../../packages/shared/decimal.ts';
import { entryNote } from '../../../public/shared/entry-notes.ts';
import { checkPolicy, ENTER_OPENINGS } from '../../business/access.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { type LedgerCall, publishChange, stamp } from '../feed.ts';
import { needParty } from './control-parties.ts';
import { postJournalEntry } from './journal.ts';
import { datedOpenings, postedOpenings } from './posted-openings.ts';
import { reversalDay } from './reversal-day.ts';

/** What a customer owed, or a supplier was owed, when the book began. A negative amount is the other way round. */
export function postPartyOpening(
  call: Call,
  party: { readonly id: string; readonly type: string; readonly name: string },
  amountMinor: number,
  date = call.today,
): void {
  if (amountMinor === 0) return;
  const isCustomer = party.type === 'customer';
  const control = {
    account: isCustomer ? AccountCode.AccountsReceivable : AccountCode.AccountsPayable,
    party: party.id,
  };
  postOpening(call, party, control, isCustomer ? amountMinor : -amountMinor, date);
}

/** Makes up what is missing where the amount was typed wrongly, on the day of the first one: both belong to one statement. */
export function correctPartyOpening(
  call: Call,
  party: Parameters<typeof postPartyOpening>[1],
  amountMinor: number,
): void {
  const { net = 0, date = call.today } = datedOpenings(call).get(party.id) ?? {};
  postPartyOpening(call, party, amountMinor - (party.type === 'customer' ? net : -net), reversalDay(call, date));
}

type OpenedAccount = Readonly<Record<'id' | 'code' | 'name' | 'type', string>>;

const GROWS_ON_THE_LEFT = ['Asset', 'Expense'];

/** What an account held when the book began, on the side on which its type grows. */
export function postAccountOpening(call: Call, account: OpenedAccount, amountMinor: number, date: string): void {
  if (amountMinor === 0) return;
  needOpenable(account);
  if (amountMinor < 0) refuse(422, 'INVALID_AMOUNT', 'Enter an opening balance of zero or more.');
  const debit = GROWS_ON_THE_LEFT.includes(account.type) ? amountMinor : -amountMinor;
  postOpening(call, account, { account: account.id }, debit, date);
}

/**
 * Brings the opening balance that a list or a device says an account has. False when it is posted already; one that is posted
 * with another amount stays, and is told.
 */
export function stateOpening(
  call: Call,
  account: OpenedAccount,
  opening: number,
  {
    openings = postedOpenings(call),
    date = call.today,
  }: { openings?: ReadonlyMap<string, number>; date?: string | undefined } = {},
): boolean {
  const { id, name, type } = account;
  const debit = GROWS_ON_THE_LEFT.includes(type) ? opening : -opening;
  if (openings.get(id) === debit) return false;
  needOpenable(account);
  if (openings.get(id)) {
    refuse(409, 'OPENING_POSTED', [
      'The opening balance of {name} is posted with another amount. Correct it with a journal entry.',
      { name },
    ]);
  }
  needParty(call, id, undefined);
  postOpening(call, { id, name }, { account: id }, debit, date);
  return true;
}

/** Posts what lay in a till or at a bank when the book began, or what an amount that was typed wrongly lacks. */
export const postMoneyOpening = (call: Call, { id, name }: OpenedAccount, missing: number, date: string): void =>
  postOpening(call, { id, name }, { account: id }, missing, date);

function needOpenable({ code, name, type }: OpenedAccount): void {
  if (code === AccountCode.Inventory)
    refuse(422, 'STOCK_VALUE', 'The value of the stock comes with the opening stock of the items.');
  if (type === 'Income' || type === 'Expense' || code === AccountCode.OpeningBalanceEquity) {
    refuse(422, 'OPENING_TYPE', [
      '{name} has no opening balance: only what a business owns and owes has one.',
      { name },
    ]);
  }
}

/** A negative amount stands on the credit side. */
function postOpening(
  call: Call,
  { id, name }: { readonly id: string; readonly name: string },
  own: { readonly account: string; readonly party?: string },
  debitMinor: number,
  date: string,
): void {
  // A business can keep opening balances from a role, whatever they come with.
  checkPolicy(call.tenant, call.role, [ENTER_OPENINGS]);
  const other = { account: AccountCode.OpeningBalanceEquity };
  const [debited, credited] = debitMinor > 0 ? [own, other] : [other, own];
  const size = Math.abs(debitMinor);
  postJournalEntry(call, {
    date,
    reference: entryNote('Opening balance'),
    memo: entryNote('Opening balance of {name}', { name }),
    source: { type: 'opening_balance', id },
    lines: [
      { ...debited, debit: size },
      { ...credited, credit: size },
    ],
  });
}

export interface OpeningStock {
  readonly date: string;
  /** The main location when absent. */
  readonly placeId?: string;
  /**
   * Each lot of a medicine is an opening of its own, and so is what was sold before somebody counted. Less than none is what was bought
   * before.
   */
  readonly isMore?: boolean;
  readonly items: readonly {
    readonly productId: string;
    readonly qty: string | number;
    readonly unitCostMinor: number;
  }[];
}

/** Stock that was there when the book began. A product has one opening; what comes later is an adjustment. */
export function postOpeningStock(call: LedgerCall, id: string, { date, placeId, isMore, items }: OpeningStock): void {
  const { book, tenant } = call;
  const main = book.get('SELECT id FROM warehouses WHERE tenant_id = ? AND is_default = 1', [tenant.id]);
  const warehouse = placeId ?? main?.id;
  if (!warehouse) refuse(409, 'NO_WAREHOUSE', 'Choose a main location for the stock first.');
  const hlc = stamp(call);
  let value = 0n;
  for (const [index, { productId, qty, unitCostMinor }] of items.entries()) {
    const scaled = qtyToScaled(qty);
    if (isMore ? scaled === 0n : scaled <= 0n) refuse(422, 'BAD_QTY', 'Opening stock needs a quantity above zero.');
    if (!isMore) needUnopened(call, productId);
    const cost = exactMoneyTimesQty(unitCostMinor, scaled);
    value += BigInt(cost);
    insert(book, 'stock_movements', {
      // Devices number the same movements alike.
      id: `${id}:${index}`,
      tenant_id: tenant.id,
      product_id: productId,
      warehouse_id: warehouse,
      movement_date: date,
      movement_type: 'opening_stock',
      qty_delta_scaled: exactToNumber(scaled, 'A quantity'),
      unit_cost_minor: unitCostMinor,
      total_cost_minor: cost,
      currency: tenant.currency,
      source_type: 'opening_balance',
      source_id: id,
      hlc,
      sync_state: 'synced',
    });
  }
  publishChange(call, 'opening_stock', 'CREATE', id);
  if (value === 0n) return;
  const [debited, credited] =
    value > 0n
      ? [AccountCode.Inventory, AccountCode.OpeningBalanceEquity]
      : [AccountCode.OpeningBalanceEquity, AccountCode.Inventory];
  postJournalEntry(call, {
    date,
    reference: entryNote('Opening stock'),
    source: { type: 'opening_balance', id },
    lines: [
      { account: debited, debit: magnitude(value) },
      { account: credited, credit: magnitude(value) },
    ],
  });
}

/** A business can keep opening stock from a role, whatever the goods come with: a new item, a list or other balances. */
export const needOpeningRight = ({ tenant, role }: Call): void =>
  checkPolicy(tenant, role, ['inventory.opening.create']);

/** Refuses a second opening of a product. */
export function needUnopened(call: LedgerCall, productId: string): void {
  if (openedWith(call, productId) === undefined) return;
  const name = String(call.book.get('SELECT name FROM products WHERE id = ?', [productId])?.name);
  refuse(409, 'OPENING_STOCK_EXISTS', ['The opening stock of {name} has been posted already.', { name }]);
}

/** How much of a product was there when the book began, in ten-thousandths; nothing where nobody has said it yet. */
export function openedWith({ book, tenant }: LedgerCall, productId: string): bigint | undefined {
  const opened = book.get(
    `SELECT SUM(qty_delta_scaled) AS qty FROM stock_movements
     WHERE tenant_id = ? AND product_id = ? AND movement_type = 'opening_stock' HAVING COUNT(*) > 0`,
    [tenant.id, productId],
  );
  return opened && BigInt(Number(opened.qty));
}

export const hasOpeningStock = ({ book, tenant }: LedgerCall, id: string): boolean =>
  book.get("SELECT 1 FROM stock_movements WHERE tenant_id = ? AND source_type = 'opening_balance' AND source_id = ?", [
    tenant.id,
    id,
  ]) !== undefined;
