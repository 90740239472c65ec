import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { isWayToPay, type WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import type { Command } from '../../../public/shared/instructions/command.ts';
import type { KnownNames } from '../../../public/shared/instructions/known-names.ts';
import type { ReviewEntity } from '../../../public/shared/instructions/review.ts';
import { usualExpense } from '../../../public/shared/instructions/usual-expenses.ts';
import { mayRead } from '../../business/access.ts';
import { majorText, minorOf } from '../amounts.ts';
import { listEmployees } from '../employees.ts';
import { type MoneyAccount, moneyAccounts } from '../money/bank-accounts.ts';
import { liveParties, type PartyType, partyBalances } from '../parties.ts';
import { SERVICES } from '../services.ts';
import { type Found, findNamed, type Named } from './names.ts';
import type { Preparation } from './preparation.ts';

// The records that instructions name, as they are looked for and offered.

const text = (value: unknown) => (value === null || value === undefined ? null : String(value));

/** Who has nothing else is told from a namesake by what is owed. */
export function partiesOf({ call }: Pick<Preparation, 'call'>, type: PartyType): Named[] {
  if (!mayRead(call, `/${type}s/-`)) return [];
  const balances = partyBalances(call, type);
  const owed = (id: string) => (balances.get(id) ? majorText(call, String(balances.get(id))) : null);
  return liveParties(call, type).map(({ id, display_name, phone, email, address }) => ({
    id: String(id),
    name: String(display_name),
    secondary: text(phone) || text(email) || text(address) || owed(String(id)),
    codes: [phone],
  }));
}

/** The customers or suppliers who may be called so. */
export const partiesCalled = (call: Preparation['call'], type: PartyType, said?: string | null): readonly Named[] =>
  findNamed(said ?? '', partiesOf({ call }, type)).likely;

export const isPartyCalled = (call: Preparation['call'], said?: string | null): boolean =>
  (['supplier', 'customer'] as const).some((type) => partiesCalled(call, type, said).length > 0);

/** Who works here, for those who may see it. */
export const staffOf = ({ call }: Pick<Preparation, 'call'>): Named[] =>
  mayRead(call, '/employees')
    ? listEmployees(call)
        .filter(({ status }) => status === 'active')
        .map(staffRow)
    : [];

export const staffRow = ({ id, name, employee_no, job_title }: Readonly<Record<string, unknown>>): Named => ({
  id: String(id),
  name: String(name),
  secondary: text(job_title) || text(employee_no),
  // "The driver" is known as well, and so is "driver Aslam".
  codes: [employee_no, ...(job_title ? [job_title, `${job_title} ${name}`] : [])],
});

/** The customer or supplier of a command; `nobody` stands for one who needn't be known. */
export const findParty = (preparation: Preparation, type: PartyType, nobody?: Named): Named | undefined =>
  preparation.find({
    key: 'entity',
    kind: type === 'customer' ? 'Customer' : 'Supplier',
    said: preparation.command.party_name,
    rows: [...(nobody ? [nobody] : []), ...partiesOf(preparation, type)],
    usual: nobody,
    // "Paid Karim": the supplier Karim Traders, or the customer Haji Karim?
    others: () =>
      type === 'customer'
        ? partiesOf(preparation, 'supplier')
        : [...partiesOf(preparation, 'customer'), ...staffOf(preparation)],
  });

/** The customers, suppliers and goods that a text names as they are written. */
export function namesIn(call: Preparation['call'], text: string): KnownNames {
  const said = text.toLowerCase().replace(/\s+/g, ' ');
  const among = (names: readonly unknown[]) => names.map(String).filter((name) => said.includes(name.toLowerCase()));
  const parties = (['customer', 'supplier'] as const).flatMap((type) => partiesOf({ call }, type));
  const products = call.book.all(
    "SELECT name FROM products WHERE tenant_id = ? AND active = 1 AND sync_state <> 'deleted' AND instr(?, lower(name)) > 0",
    [call.tenant.id, said],
  );
  return {
    parties: among(parties.map(({ name }) => name)),
    goods: among(products.map(({ name }) => name)),
    assets: assetsIn(call, said),
  };
}

/** The things on the register of which a text has a word, as long as no goods are called so: those are sold every day. */
function assetsIn(call: Preparation['call'], said: string): string[] {
  const { book, tenant } = call;
  const names = mayRead(call, '/fixed-assets')
    ? book.all("SELECT name FROM fixed_assets WHERE tenant_id = ? AND status = 'active'", [tenant.id])
    : [];
  const words = new Set(said.match(/[\p{L}\p{M}]{2,}/gu));
  const isForSale = (word: string) =>
    book.get(
      "SELECT 1 FROM products WHERE tenant_id = ? AND active = 1 AND sync_state <> 'deleted' AND instr(' ' || lower(name) || ' ', ?) > 0",
      [tenant.id, ` ${word} `],
    ) !== undefined;
  return names
    .map(({ name }) => String(name).toLowerCase())
    .filter((name) => {
      const own = name.split(/\s+/).filter((word) => words.has(word));
      return own.length > 0 && !own.some(isForSale);
    });
}

export type Source = Named & Pick<MoneyAccount, 'method' | 'code' | 'bank' | 'is_usual'>;

/**
 * Where money comes from or goes to: cash, where nothing else was said. With `isPlain` the form names no more than cash or bank,
 * unless the person has named an account.
 */
export function findSource(
  preparation: Preparation,
  key: string,
  said: string | null | undefined,
  method?: WayToPay,
  { isPlain = false, ...about }: { isPlain?: boolean } & Pick<ReviewEntity, 'side' | 'amount'> = {},
): Source | undefined {
  // "From the bank" says which kind, and names none.
  const way = said && isCash(said) ? 'cash' : said && isBank(said) ? 'bank' : method;
  const isNamed = said && !isCash(said) && !isBank(said);
  const accounts = sourcesOf(preparation)
    .filter((one) => !way || one.method === way)
    .filter((one) => isNamed || !isPlain || one.is_usual);
  const usual = usualSource(accounts, way ?? 'cash');
  const terms = { key, kind: 'Cash or bank account', said: isNamed ? said : null, words: said, ...about } as const;
  const source = preparation.find({ ...terms, rows: accounts, usual });
  // Whoever says "cash" has named it.
  if (source && way) preparation.usual.delete(source.id);
  return source;
}

export const isCash = (said: string): boolean => /^(?:cash|cash in hand|naqd|naqad|نقد|کیش)$/i.test(said.trim());
export const isBank = (said: string): boolean => /^(?:(?:my|the) )?(?:bank|bank account)$|^بینک$/i.test(said.trim());

/** The accounts in the business's currency that hold money. */
export const sourcesOf = ({ call }: Pick<Preparation, 'call'>): Source[] =>
  moneyAccounts(call)
    .filter(({ currency }) => currency === call.tenant.currency)
    .map(({ id, code, name, method, bank, is_usual }) => ({
      id,
      code,
      method,
      is_usual,
      bank,
      name: bank?.name ?? name,
      secondary: code,
      codes: [code, name, bank?.institution].filter(Boolean),
    }));

/** The only one, or the main one; of several banks nobody can tell which is meant. */
function usualSource(accounts: readonly Source[], method: WayToPay): Source | undefined {
  const own = accounts.filter((one) => one.method === method);
  const named = own.filter(({ bank }) => bank);
  if (named.length > 1) return method === 'cash' ? own.find(({ code }) => code === AccountCode.Cash) : undefined;
  return named[0] ?? own.find(({ is_usual }) => is_usual) ?? own[0];
}

/** Accounts of the chart that are in use, by their types. */
export const accountsOf = ({ call }: Pick<Preparation, 'call'>, ...types: readonly string[]): Named[] =>
  call.book
    .all(
      "SELECT id, code, name FROM accounts WHERE tenant_id = ? AND active = 1 AND sync_state <> 'deleted' AND (? = '[]' OR type IN (SELECT value FROM json_each(?))) ORDER BY code",
      [call.tenant.id, JSON.stringify(types), JSON.stringify(types)],
    )
    .map(({ id, code, name }) => ({ id: String(id), name: String(name), secondary: String(code), codes: [code] }));

/** The account of an expense: its own, the one under which such things stand, or that of everything else. */
export function findExpenseAccount(
  preparation: Preparation,
  said: string | null | undefined,
  otherwise: string | null = AccountCode.OtherExpenses,
): Named | undefined {
  const rows = accountsOf(preparation, 'Expense');
  const known = said ? usualExpense(said)?.code : undefined;
  const { meant, isWhole }: Partial<Found<Named>> = said ? findNamed(said, rows) : {};
  // A cost that only sounds like an account is another cost: "food" is no "goods".
  const code = known ?? otherwise;
  const isCalled = meant !== undefined || !code || (!known && isWhole !== undefined);
  const usual = said ? rows.find(({ secondary }) => secondary === code) : undefined;
  return preparation.find({
    key: 'line:0',
    kind: 'Expense account',
    said: isCalled ? said : null,
    rows,
    usual,
    words: said,
  });
}

/** How something is paid, as far as it was said. */
export const wayOf = ({ payment_method: way, settlement }: Command): WayToPay | undefined =>
  isWayToPay(way) ? way : settlement?.method;

export const saidSource = ({ settlement }: Command): string | null | undefined => settlement?.source_name;

/** What can be sold or bought. */
export interface Item extends Named {
  readonly kind: 'product' | 'service';
  /** The price in minor units; zero where it is quoted for each job. */
  readonly price: number;
  readonly cost: number;
  readonly isCounted: boolean;
}

type ProductRow = [string, string, string | null, string | null, number, number, number];

/** The goods and the work of the business, as far as the person sees them. */
export function itemsOf({ call }: Preparation): Item[] {
  const { book, tenant } = call;
  // As one text, which the library hands over three times as quickly as the rows.
  const sql = `SELECT json_group_array(json_array(p.id, p.name, p.sku, p.barcode, p.selling_price_minor,
      COALESCE(NULLIF(c.cached_unit_cost, 0), p.cost_price_minor), p.track_stock)) AS rows
    FROM products p LEFT JOIN product_cost_cache c ON c.product_id = p.id
    WHERE p.tenant_id = ? AND p.active = 1 AND p.sync_state <> 'deleted'`;
  const products: ProductRow[] = mayRead(call, '/products') ? JSON.parse(String(book.get(sql, [tenant.id])?.rows)) : [];
  const services = mayRead(call, '/services') ? SERVICES.rows(call) : [];
  return [
    ...products.map(([id, name, sku, barcode, price, cost, isCounted]): Item => {
      const codes = barcode ? [sku, barcode] : [sku];
      return { kind: 'product', id, name, secondary: sku, codes, price, cost, isCounted: isCounted === 1 };
    }),
    ...services.map(({ id, name, code, price, pricing_model: model }): Item => {
      const fixed = model === 'quote' ? 0 : minorOf(call, price);
      const codes = { secondary: text(code) ?? 'Service', codes: [code] };
      return { kind: 'service', id, name, ...codes, price: fixed, cost: 0, isCounted: false };
    }),
  ];
}

/** Where stock lies, the main place first. */
export const placesOf = ({ call }: Preparation): Named[] =>
  call.book
    .all(
      "SELECT id, name, code FROM warehouses WHERE tenant_id = ? AND active = 1 AND sync_state <> 'deleted' ORDER BY is_default DESC, code",
      [call.tenant.id],
    )
    .map(({ id, name, code }) => ({ id: String(id), name: String(name), secondary: text(code), codes: [code] }));
