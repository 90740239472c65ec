import { AccountCode } from '../../packages/accounting-core/chart.ts';
import { qtyToScaled } from '../../packages/database/posting/exact-amounts.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { entryNote } from '../../public/shared/entry-notes.ts';
import { checkPolicy } from '../business/access.ts';
import { recordChange } from '../business/audit.ts';
import { day, id, list, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { type Call, defineRoutes, get, LISTS, post, type Reader } from '../http/route.ts';
import { liveAccount } from '../ledger/accounts/accounts.ts';
import { needParty } from '../ledger/accounts/control-parties.ts';
import { accountByCode, accountNamed, postJournalEntry, reversalOf } from '../ledger/accounts/journal.ts';
import { needOpeningRight, needUnopened } from '../ledger/accounts/openings.ts';
import { checkPeriod, confirmDate, openDayFrom } from '../ledger/accounts/periods.ts';
import { openingDay, postedOpenings } from '../ledger/accounts/posted-openings.ts';
import { amount, majorText, minorOf, priceOf } from '../ledger/amounts.ts';
import { type LedgerCall, publishChange } from '../ledger/feed.ts';
import { moneyOpenings, stateMoneyOpenings } from '../ledger/money/money-openings.ts';
import { quantity } from '../ledger/read-amounts.ts';
import { accountSums } from '../ledger/statements/account-sums.ts';
import { keepFirstCount } from '../ledger/stock/first-counts.ts';
import { mainPlace } from '../ledger/stock/stock.ts';
import { moveStock, needPlace, readGoods, worthOf } from '../ledger/stock/stock-moves.ts';
import { askedBefore } from '../ledger/versions.ts';

/** What a business brings into its new book: balances, and the stock that is there with what it had cost. */

const WRITE_JOURNAL = ['accounting.journals.create', 'accounting.journals.post'];

const line = record({
  /** Screens send the id of the account, imports its code, and with it the id that the device has for it. */
  account_id: optional(id),
  account_code: optional(text(20)),
  party_id: optional(id),
  debit: optional(amount),
  credit: optional(amount),
  memo: optional(text(500)),
  items: optional(list(record({ product_id: id, qty: quantity, unit_cost: amount }), { min: 1, max: 2000 })),
});

const opening = record({
  id: optional(id),
  entry_date: optional(day),
  warehouse_id: optional(id),
  reference: optional(text(200)),
  memo: optional(text(2000)),
  lines: list(line, { min: 2, max: 10_000 }),
});

const moneyStated = record({
  id,
  entry_date: optional(day),
  accounts: list(record({ account_id: id, opening: amount, seen: amount }), { min: 1, max: 100 }),
});

export default defineRoutes(
  post('/opening-balances', { bodyLimit: LISTS, body: opening }, (call) => {
    const { id: entryId = uuidv7(), entry_date: date = call.today, reference, memo, lines } = call.body;
    if (askedBefore(call, entryId, { ...call.body, id: entryId })) {
      // Tells the import that the balances were taken back since: then it posts them anew, under another id.
      const taken_back_by = reversalOf(call, entryId);
      return { id: entryId, replayed: true, ...(taken_back_by && { taken_back_by }) };
    }
    confirmDate(call, date);
    checkPeriod(call, date);
    const posted = lines.map((terms) => {
      const account = accountOf(call, terms);
      const { type } = liveAccount(call, account);
      // Otherwise somebody who may enter openings, but no journal entries, could post income and costs here.
      if (type === 'Income' || type === 'Expense') checkPolicy(call.tenant, call.role, WRITE_JOURNAL);
      needParty(call, account, terms.party_id);
      const debit = priceOf(call, terms.debit ?? '0');
      const isStock = account === accountByCode(call, AccountCode.Inventory);
      const credit = priceOf(call, terms.credit ?? '0');
      if (isStock && (stockValue(call, terms) !== debit || credit !== 0)) {
        refuse(422, 'STOCK_VALUE', 'Name the items of the opening stock; their cost must be its value.');
      }
      if (!isStock && terms.items) refuse(422, 'STOCK_VALUE', 'Items stand on the inventory account.');
      return { account, party: terms.party_id, debit, credit, memo: terms.memo };
    });
    refuseRepeated(call, lines);
    bringStock(call, entryId, date);
    postJournalEntry(call, {
      id: entryId,
      date,
      reference: reference?.trim() || 'Opening balance',
      memo,
      source: { type: 'opening_balance', id: entryId },
      lines: posted,
    });
    recordChange(call, { entity: 'journal_entry', id: entryId, action: 'post' });
    return { id: entryId, replayed: false };
  }),

  // What was counted in the drawer and stands on the bank's statement.
  get('/opening-balances/money', (call) => moneyOpenings(call)),

  post('/opening-balances/money', { body: moneyStated }, (call) => {
    const { id: entryId, entry_date: date = moneyOpenings(call).day, accounts } = call.body;
    if (askedBefore(call, entryId, call.body)) return { id: entryId, replayed: true };
    const stated = accounts.map(({ account_id, opening, seen }) => ({
      accountId: account_id,
      wanted: minorOf(call, opening),
      seen: minorOf(call, seen),
    }));
    stateMoneyOpenings(call, stated, date);
    return { id: entryId, replayed: false };
  }),

  // Whoever may add goods or people sees it in the form.
  get('/opening-balances/day', { who: 'session' }, (call) => ({ day: openingDay(call) })),

  get('/opening-balances/equity', (call) => {
    const balance = openingEquity(call);
    const size = balance < 0n ? -balance : balance;
    const side = balance > 0n ? 'credit' : 'debit';
    return {
      balance: majorText(call, String(size)),
      side: balance === 0n ? '' : side,
      capital_account: capitalAccount(call) ?? null,
    };
  }),

  // Once everything is brought in, what balanced it is what the owner has put into the business.
  post('/opening-balances/transfer-to-capital', { body: record({ id }) }, (call) => {
    const { id: entryId } = call.body;
    if (askedBefore(call, entryId, { transfer: AccountCode.OpeningBalanceEquity }))
      return { id: entryId, replayed: true };
    const capital = capitalAccount(call);
    if (!capital)
      refuse(409, 'ACCOUNT_MISSING', [
        'This chart has no {code} Owner Capital account.',
        { code: AccountCode.OwnerCapital },
      ]);
    const balance = openingEquity(call);
    if (balance === 0n) refuse(409, 'NOTHING_TO_MOVE', 'Opening Balance Equity is zero. Nothing to move.');
    const [debited, credited] =
      balance > 0n ? [AccountCode.OpeningBalanceEquity, capital] : [capital, AccountCode.OpeningBalanceEquity];
    const size = balance < 0n ? -balance : balance;
    postJournalEntry(call, {
      id: entryId,
      date: openDayFrom(call, lastOpening(call)),
      memo: entryNote('Opening Balance Equity moved to Owner Capital'),
      lines: [
        { account: debited, debit: size },
        { account: credited, credit: size },
      ],
    });
    recordChange(call, { entity: 'journal_entry', id: entryId, action: 'post' });
    return { id: entryId, replayed: false };
  }),
);

type Line = typeof line extends Reader<infer T> ? T : never;
type OpeningCall = Call & { readonly body: ReturnType<typeof opening> };

/** What balances all that was brought in and wasn't moved yet; above zero where the business owns more than it owes. */
function openingEquity(call: LedgerCall): bigint {
  const sums = accountSums(call, { to: call.today }).find(
    ({ account }) => account.code === AccountCode.OpeningBalanceEquity,
  );
  return sums ? sums.credit - sums.debit : 0n;
}

/** The day of the latest balances that were brought in: the balance sheet of that day has the capital, too. */
const lastOpening = ({ book, tenant, today }: LedgerCall): string =>
  String(
    book.get(
      `SELECT COALESCE(MAX(entry_date), ?2) AS day FROM journal_entries
       WHERE tenant_id = ?1 AND source_type = 'opening_balance' AND entry_date <= ?2`,
      [tenant.id, today],
    )?.day,
  );

function capitalAccount({ book, tenant }: LedgerCall): string | undefined {
  const row = book.get(
    "SELECT id FROM accounts WHERE tenant_id = ? AND code = ? AND type = 'Equity' AND active = 1 AND sync_state <> 'deleted'",
    [tenant.id, AccountCode.OwnerCapital],
  );
  return row && String(row.id);
}

const accountOf = (call: Call, { account_id: id, account_code: code }: Line): string =>
  id && code === undefined ? id : accountNamed(call, { id, code: code ?? '' });

/**
 * Refuses lines that are posted already and names their places, so that a corrected list can be sent again without them. An
 * instruction may also have been prepared before the same was posted.
 */
function refuseRepeated(call: Call, lines: readonly Line[]): void {
  const isInstructed = Boolean(call.headers.commandReviewId);
  if (!isInstructed && !lines.some(({ account_code }) => account_code)) return;
  const openings = postedOpenings(call);
  // Stock comes in by its goods, a few at a time.
  const others = [AccountCode.OpeningBalanceEquity, AccountCode.Inventory].map((code) => accountByCode(call, code));
  const isPosted = (terms: Line) =>
    (terms.account_code
      ? terms.account_code !== AccountCode.OpeningBalanceEquity
      : isInstructed && !others.includes(accountOf(call, terms))) &&
    openings.get(terms.party_id ?? accountOf(call, terms));
  const repeated = lines.flatMap((terms, at) => (isPosted(terms) ? [at] : []));
  if (repeated.length === 0) return;
  refuse(409, 'OPENING_POSTED', 'Some of these opening balances are posted already.', { lines: repeated });
}

const stockValue = (call: Call, { items = [] }: Line): number =>
  items.reduce((total, { qty, unit_cost }) => total + worthOf(minorOf(call, unit_cost), qtyToScaled(qty)), 0);

function bringStock(call: OpeningCall, entryId: string, date: string): void {
  const items = call.body.lines.flatMap((terms) => terms.items ?? []);
  if (items.length === 0) return;
  needOpeningRight(call);
  const placeId = needPlace(call, call.body.warehouse_id ?? mainPlace(call));
  const moves = items.map(({ product_id, qty, unit_cost }) => {
    const { name, isCounted } = readGoods(call, product_id);
    if (!isCounted) refuse(422, 'STOCK_NOT_KEPT', ['No stock is kept of {name}.', { name }]);
    needUnopened(call, product_id);
    const unitCostMinor = priceOf(call, unit_cost);
    const scaled = qtyToScaled(qty);
    if (scaled <= 0n) refuse(422, 'BAD_QTY', 'Opening stock needs a quantity above zero.');
    return { productId: product_id, placeId, qty: scaled, unitCostMinor, valueMinor: worthOf(unitCostMinor, scaled) };
  });
  moveStock(call, { type: 'opening_balance', id: entryId, date, movementType: 'opening_stock' }, moves);
  publishChange(call, 'opening_stock', 'CREATE', entryId);
  for (const { productId, qty, unitCostMinor } of moves) keepFirstCount(call, { productId, qty, unitCostMinor, date });
}
