import { randomUUID } from 'node:crypto';
import type { Dice } from '../../fakes/dice.ts';
import { type Answer, RefusedCall } from '../harness.ts';
import { PRICE, type Shop } from './shop.ts';

/** One thing that somebody enters, by the words of the tables below. */
export interface Step {
  readonly no: number;
  readonly kind: string;
  readonly day: string;
  readonly terms: Terms;
}

export type Terms = Readonly<Record<string, string>>;

interface Field {
  /** Nothing where the history has none to choose from. */
  draw(dice: Dice, terms: Terms, before: readonly Step[]): string | undefined;
  /** What is typed in its place. */
  wrong?(right: string): string;
}

const oneOf = (...choices: string[]): Field => ({
  draw: ({ pick }) => pick(choices),
  wrong: (right) => choices.find((choice) => choice !== right) ?? right,
});
const tenfold = (right: string) => String(10 * Number(right));
const amount = (draw: Field['draw']): Field => ({ draw, wrong: tenfold });
const earlier = (kind: string): Field => ({
  draw: ({ pick }, _, before) => {
    const found = before.filter((step) => step.kind === kind);
    return found.length > 0 ? String(pick(found).no) : undefined;
  },
});

export const [ORDER, MATERIAL, MADE] = ['order begun', 'material of an order', 'part of an order made'];

export const FIELDS: Readonly<Record<string, Field>> = {
  goods: {
    ...oneOf('Flour', 'Cake'),
    /** Mostly the same again, as what happens to some goods comes from what happened to them before. */
    draw: ({ below, pick }, _, before) => {
      const last = before.findLast(({ terms }) => terms.goods)?.terms.goods;
      return last && below(3) > 0 ? last : pick(['Flour', 'Flour', 'Tea', 'Tea', 'Cake']);
    },
  },
  qty: amount(({ pick }) => pick(['4', '10', '20'])),
  few: oneOf('1', '2', '3'),
  /** That of each day is another one. */
  cost: amount((_, { goods = '' }, before) => String(PRICE[goods]?.(before.length))),
  /** What somebody says who finds some. */
  said: { draw: (_, { goods = '' }, before) => String(PRICE[goods]?.(before.length)) },
  price: amount(() => '50'),
  money: amount(({ pick }) => pick(['11', '22', '44'])),
  customer: oneOf('Ayesha', 'Bilal'),
  supplier: oneOf('Mills', 'Karim'),
  place: { ...oneOf('Shop', 'Godown'), draw: ({ pick }) => pick(['Shop', 'Shop', 'Godown']) },
  paid: oneOf('later', 'cash', 'bank'),
  by: oneOf('cash', 'bank'),
  as: oneOf('owed', 'paid ahead'),
  employee: oneOf('Imran', 'Sana'),
  asset: oneOf('Oven', 'Mixer'),
  account: oneOf('6200', '6900'),
  state: oneOf('whole', 'spoilt'),
  movement: oneOf('deposit', 'withdrawal', 'charge', 'interest'),
  /** What a count says is there. Who finds all that the books say hasn't seen another slip. */
  seen: { draw: () => 'all', wrong: () => 'nothing' },
  sale: earlier('sale'),
  purchase: earlier('purchase'),
  order: earlier(ORDER),
  planned: oneOf('4', '6'),
};

/** An entry that posts with the shop's clock on its day, and the way back that its page offers. */
interface Kind {
  readonly fields: string;
  /** `replaces` names the wrong one, where that can be said in the same request. */
  post(
    shop: Shop,
    terms: Terms,
    day: string,
    idOf: (no: string | undefined) => string,
    replaces?: object,
  ): Promise<Answer>;
  /** Its path as far as the id. Without it, that of the document below. */
  readonly back: string;
  /** Where it isn't the usual reversal. */
  takeBack?(shop: Shop, id: string): Promise<Answer>;
  /** It can be entered rightly, in one request. */
  readonly isReplaced?: true;
  /** Where these fields are put right by entering the same once more, and nothing is taken back. */
  readonly corrected?: string;
  correct?(shop: Shop, terms: Terms, day: string, id: string): Promise<Answer>;
  /** What is never typed wrongly here. */
  readonly lasting?: true;
}

const itemOf = ({ ids }: Shop, { goods = '' }: Terms) => ({ product_id: ids[goods] });

export const CLOSED = 'last month closed';
export const OPENING = 'opening stock';
/** Why something is taken back. */
export const MISTAKE = { reason: 'Typed wrongly' };

/** What brings goods at a price of their own. */
export const CAME = /purchase|received|opening/;

/** So many lie there of what a till has sold and nobody has entered. */
export const FOUND_FIRST = 3;

export const KINDS: Readonly<Record<string, Kind>> = {
  [CLOSED]: {
    fields: '',
    back: '',
    lasting: true,
    post: async ({ owner }, _, day) => {
      const periods: Answer[] = await owner.get('/fiscal-periods');
      const ended = periods.filter(
        ({ kind, status, end_date }) => kind === 'month' && status === 'open' && end_date < day,
      );
      for (const { id } of ended.sort((one, other) => one.end_date.localeCompare(other.end_date))) {
        await owner.post(`/fiscal-periods/${id}/close`);
      }
      return { id: day };
    },
  },
  [OPENING]: {
    fields: 'goods qty cost',
    back: '/products',
    corrected: 'qty cost',
    post: async ({ owner, ids }, { goods = '', qty: opening_qty, cost: purchase_price }) => {
      // Another list would be a mended one.
      if ((await owner.get(`/products/${ids[goods]}`)).opening) throw new RefusedCall(409, { code: 'OPENED' });
      const products = [{ sku: goods, name: goods, opening_qty, purchase_price }];
      const { errors } = await owner.post('/products/bulk-import', { products });
      if (errors.length > 0) throw new RefusedCall(409, errors[0]);
      return { id: ids[goods] };
    },
    correct: ({ owner }, { goods: name, qty: opening_qty, cost: opening_cost }, _, id) =>
      owner.put(`/products/${id}`, { name, opening_qty, opening_cost, purchase_price: opening_cost }),
    takeBack: async ({ owner }, id) => {
      const { name } = await owner.get(`/products/${id}`);
      return owner.put(`/products/${id}`, { name, opening_qty: '0' });
    },
  },
  purchase: {
    fields: 'goods qty cost supplier place paid',
    back: '/purchases',
    isReplaced: true,
    post: (shop, terms, purchase_date, _, replaces) => {
      const { qty, cost: unit_cost, supplier = '', place = '', paid } = terms;
      const total = (1.1 * Number(qty) * Number(unit_cost)).toFixed(2);
      return shop.owner.post('/purchases', {
        ...{ purchase_date, supplier_id: shop.ids[supplier], warehouse_id: shop.ids[place], ...replaces },
        items: [{ ...itemOf(shop, terms), qty, unit_cost }],
        ...(paid !== 'later' && { initial_payment: { amount: total, payment_method: paid } }),
      });
    },
    takeBack: ({ owner }, id) => owner.post(`/purchases/${id}/reverse`, { ...MISTAKE, with_payments: true }),
  },
  sale: {
    fields: 'goods few price customer place paid',
    back: '/sales',
    isReplaced: true,
    post: (shop, terms, sale_date, _, replaces) => {
      const { few: qty, price: unit_price, customer = '', place = '', paid } = terms;
      const total = (1.1 * Number(qty) * Number(unit_price)).toFixed(2);
      return shop.owner.post('/sales', {
        ...{ sale_date, customer_id: shop.ids[customer], warehouse_id: shop.ids[place], ...replaces },
        items: [{ ...itemOf(shop, terms), qty, unit_price }],
        ...(paid !== 'later' && { amount_received: total, payment_method: paid }),
      });
    },
    takeBack: ({ owner }, id) => owner.post(`/sales/${id}/reverse`, { ...MISTAKE, with_payments: true }),
  },
  'delivery on order': {
    fields: 'goods few price customer',
    back: '/sales',
    post: async (shop, { few: ordered_qty = '', price: unit_price, customer = '', ...terms }, sale_date) => {
      const items = [{ ...itemOf(shop, terms), ordered_qty, unit_price, tax_percent: '10' }];
      const order = await shop.owner.post('/customer-pos', { customer_id: shop.ids[customer], items });
      const path = `/customer-pos/${order.id}`;
      const sent = [{ line_id: order.items[0].id, ...itemOf(shop, terms), qty: ordered_qty }];
      const challan = await shop.owner.post(`${path}/deliver`, { dispatch_date: sale_date, items: sent });
      const sale = await shop.owner.post(`${path}/invoice`, { sale_date, payment_method: 'Credit', items: sent });
      return { id: `${sale.id} ${challan.id}` };
    },
    takeBack: async ({ owner }, ids) => {
      const [sale, challan] = ids.split(' ');
      await owner.post(`/sales/${sale}/reverse`, { ...MISTAKE, with_payments: true });
      return owner.post(`/delivery-challans/${challan}/reverse`, MISTAKE);
    },
  },
  'order received': {
    fields: 'goods qty cost supplier',
    back: '/purchases',
    takeBack: ({ owner }, id) => owner.post(`/purchases/${id}/reverse`, { ...MISTAKE, with_payments: true }),
    post: async (shop, { qty, cost: unit_cost, supplier = '', ...terms }, purchase_date) => {
      const items = [{ ...itemOf(shop, terms), qty, unit_cost, tax_percent: '10' }];
      const ordered = { supplier_id: shop.ids[supplier], order_date: purchase_date, items };
      const order = await shop.owner.post('/purchase-orders', ordered);
      const [line] = (await shop.owner.get(`/purchase-orders/${order.id}`)).items;
      const receiving = [{ order_line_id: line.id, qty_receiving: qty }];
      return shop.owner.post(`/purchase-orders/${order.id}/receive`, { purchase_date, items: receiving });
    },
  },
  'customer return': {
    fields: 'sale state',
    back: '/returns',
    post: async ({ owner }, { sale, state }, return_date, idOf) => {
      const { items } = await owner.get(`/sales/${idOf(sale)}`);
      const goods = items.map(({ product_id }: Answer) => ({ product_id, qty: '1' }));
      return owner.post('/returns', { sale_id: idOf(sale), return_date, items: goods, is_spoilt: state === 'spoilt' });
    },
  },
  'supplier return': {
    fields: 'purchase few',
    back: '/purchase-returns',
    post: async (shop, { purchase, few = '' }, return_date, idOf) => {
      const { items, warehouse_id } = await shop.owner.get(`/purchases/${idOf(purchase)}`);
      for (const { product_id } of items) await needThere(shop, { product_id, warehouse_id }, few);
      const goods = items.map(({ product_id }: Answer) => ({ product_id, qty: few }));
      return shop.owner.post('/purchase-returns', { purchase_id: idOf(purchase), return_date, items: goods });
    },
  },
  transfer: {
    fields: 'goods few place',
    back: '/stock-transfers',
    isReplaced: true,
    post: async (shop, terms, transfer_date, _, replaces) => {
      const [from, to] = terms.place === 'Shop' ? ['Godown', 'Shop'] : ['Shop', 'Godown'];
      if (!replaces) await needThere(shop, shelfOf(shop, { ...terms, place: from }), terms.few);
      return shop.owner.post('/stock-transfers', {
        ...{ transfer_date, from_warehouse_id: shop.ids[from], to_warehouse_id: shop.ids[to], reason: 'Full' },
        ...replaces,
        items: [{ ...itemOf(shop, terms), qty: terms.few }],
      });
    },
  },
  broken: {
    fields: 'goods few place',
    back: '/stock-adjustments',
    isReplaced: true,
    post: async (shop, terms, day, _, replaces) => {
      if (!replaces) await needThere(shop, shelfOf(shop, terms), terms.few);
      return adjust(shop, terms, day, { qty_delta: `-${terms.few}` }, replaces);
    },
  },
  given: {
    fields: 'goods few place',
    back: '/delivery-challans',
    post: async (shop, terms, dispatch_date) => {
      await needThere(shop, shelfOf(shop, terms), terms.few);
      return shop.owner.post('/delivery-challans', {
        ...{ dispatch_date, warehouse_id: shop.ids[terms.place ?? ''], reason: 'Samples' },
        items: [{ ...itemOf(shop, terms), qty: terms.few }],
      });
    },
  },
  counted: {
    fields: 'goods place seen',
    back: '/stock-adjustments',
    corrected: 'seen',
    post: async (shop, terms, day) => {
      const held = await onHand(shop, shelfOf(shop, terms));
      // What a till sold before anybody had entered it lies there, too.
      const there = terms.lay === undefined ? (held < 0 ? FOUND_FIRST : held) : Number(terms.lay);
      return adjust(shop, terms, day, { counted_qty: terms.seen === 'all' ? String(there) : '0' });
    },
    correct: (shop, terms, day) => adjust(shop, terms, day, { counted_qty: terms.lay }),
    takeBack: ({ owner }, id) => owner.post(`/stock-adjustments/${id}/reverse`, MISTAKE),
  },
  found: {
    fields: 'goods few place said',
    back: '/stock-adjustments',
    isReplaced: true,
    post: (shop, terms, day, _, replaces) => adjust(shop, terms, day, { qty_delta: terms.few }, replaces),
  },
  made: {
    fields: 'few place',
    back: '/production-completions',
    post: async ({ owner, ids }, { few: quantity, place = '' }, day) => {
      const order = await owner.post('/production-orders', {
        ...{ order_no: `MO-${randomUUID()}`, product_id: ids.Cake, bom_id: ids.recipe, warehouse_id: ids[place] },
        ...{ planned_qty: quantity, planned_start: day, planned_end: day },
      });
      const path = `/production-orders/${order.id}`;
      await owner.post(`${path}/release`);
      const flour = { product_id: ids.Flour, quantity: String(2 * Number(quantity)), issue_date: day };
      const { journal_entry_id } = await owner.post(`${path}/material-issue`, flour);
      const { id } = await owner.post(`${path}/complete`, { quantity, completed_date: day });
      return { id: `${id} ${journal_entry_id}` };
    },
    takeBack: async ({ owner }, ids) => {
      const [completion, issue] = ids.split(' ');
      await owner.post(`/production-completions/${completion}/reverse`, MISTAKE);
      return owner.post(`/journal/${issue}/reverse`, MISTAKE);
    },
  },
  [ORDER]: {
    fields: 'planned place',
    back: '',
    lasting: true,
    post: async ({ owner, ids }, { planned: planned_qty, place = '' }, day) => {
      const order = await owner.post('/production-orders', {
        ...{ order_no: `MO-${randomUUID()}`, product_id: ids.Cake, bom_id: ids.recipe, warehouse_id: ids[place] },
        ...{ planned_qty, planned_start: day, planned_end: day },
      });
      return owner.post(`/production-orders/${order.id}/release`);
    },
  },
  [MATERIAL]: {
    fields: 'order few',
    back: '/journal',
    post: async ({ owner, ids }, { order, few }, issue_date, idOf) => {
      const flour = { product_id: ids.Flour, quantity: String(4 * Number(few)), issue_date };
      const { journal_entry_id } = await owner.post(`/production-orders/${idOf(order)}/material-issue`, flour);
      return { id: journal_entry_id };
    },
  },
  'labour on an order': {
    fields: 'order money',
    back: '/journal',
    post: async ({ owner }, { order, money }, entry_date, idOf) => {
      const hour = { minutes: '60', rate_minor: `${money}00`, entry_date };
      const { journal_entry_id } = await owner.post(`/production-orders/${idOf(order)}/labor`, hour);
      return { id: journal_entry_id };
    },
  },
  [MADE]: {
    fields: 'order few',
    back: '/production-completions',
    post: ({ owner }, { order, few: quantity }, completed_date, idOf) =>
      owner.post(`/production-orders/${idOf(order)}/complete`, {
        ...{ quantity, completed_date, zero_cost_reason: 'Its costs come later' },
      }),
  },
  'cost price typed': {
    fields: 'goods cost',
    back: '',
    lasting: true,
    post: ({ owner, ids }, { goods: name = '', cost: purchase_price }) =>
      owner.put(`/products/${ids[name]}`, { name, purchase_price }),
  },
  expense: {
    fields: 'account money by',
    back: '/expenses',
    post: ({ owner }, { account: account_code, money, by: payment_method }, expense_date) =>
      owner.post('/expenses', { expense_date, amount: money, account_code, payment_method }),
  },
  invoice: {
    fields: 'customer money',
    back: '/invoices',
    post: (shop, { customer, money }, day) => bill(shop, '/invoices', customer, money, day, '4000'),
  },
  bill: {
    fields: 'supplier money account',
    back: '/bills',
    post: (shop, { supplier, money, account }, day) => bill(shop, '/bills', supplier, money, day, account),
  },
  'bank movement': {
    fields: 'movement money',
    back: '/cashbook',
    post: ({ owner, ids }, { movement: type, money: amount }, date) =>
      owner.post('/cashbook/transaction', { type, amount, date, bank_account_id: ids.bank }),
  },
  'bank transfer': {
    fields: 'money by',
    back: '/cashbook',
    post: ({ owner, ids }, { money: amount, by = '' }, date) =>
      owner.post('/cashbook/move', { from: ids[by], to: ids.third, amount, transfer_fee: '5', date }),
  },
  'journal entry': {
    fields: 'account money',
    back: '/journal',
    post: ({ owner, ids }, { account = '', money }, entry_date) =>
      owner.post('/journal', {
        entry_date,
        lines: [
          { account_id: ids[account], debit: money },
          { account_id: ids['1000'], credit: money },
        ],
      }),
  },
  receipt: {
    fields: 'customer money by as',
    back: '/payments',
    post: (shop, { customer, as, ...terms }, day) =>
      pay(shop, customer, terms, day, {
        direction: 'receipt',
        ...(as === 'paid ahead' && { accounting_treatment: 'advance' }),
      }),
  },
  payment: {
    fields: 'supplier money by',
    back: '/payments',
    post: (shop, { supplier, ...terms }, day) => pay(shop, supplier, terms, day, { direction: 'disbursement' }),
  },
  'payment of a sale': {
    fields: 'sale money by',
    back: '/payments',
    post: ({ owner }, { sale, money, by: payment_method }, payment_date, idOf) =>
      owner.post(`/sales/${idOf(sale)}/pay`, { amount: money, payment_method, payment_date }),
  },
  'payment of a purchase': {
    fields: 'purchase money by',
    back: '/payments',
    post: ({ owner }, { purchase, money, by: payment_method }, payment_date, idOf) =>
      owner.post(`/purchases/${idOf(purchase)}/pay`, { amount: money, payment_method, payment_date }),
  },
  refund: {
    fields: 'customer money',
    back: '/refunds',
    post: ({ owner, ids }, { customer = '', money }, date) =>
      owner.post(`/customers/${ids[customer]}/refund`, { amount: money, date, reason: 'Paid too much' }),
  },
  'write-off': {
    fields: 'customer money',
    back: '/write-offs',
    post: ({ owner, ids }, { customer = '', money }, date) =>
      owner.post(`/customers/${ids[customer]}/write-off`, { amount: money, date, reason: 'Gone away' }),
  },
  'credit note': {
    fields: 'customer money',
    back: '/credit-notes',
    post: ({ owner, ids }, { customer = '', money }, issued_at) =>
      owner.post('/credit-notes', { party_id: ids[customer], amount: money, issued_at }),
    takeBack: ({ owner }, id) => owner.patch(`/credit-notes/${id}/void`, { reason: 'Typed wrongly' }),
  },
  'advance to Imran': {
    fields: 'money by',
    back: '/payroll/advances',
    post: ({ owner, ids }, { money, by: from_account }, advance_date) => {
      const amount_minor = `${money}00`;
      const lent = { employee_id: ids.Imran, amount_minor, installment_minor: '1000', advance_date, from_account };
      return owner.post('/payroll/advances', lent);
    },
  },
  'advance to somebody': {
    fields: 'employee money by',
    back: '/payroll/advances',
    corrected: 'employee',
    post: ({ owner, ids }, { employee = '', money, by: from_account }, advance_date) => {
      const terms = { amount_minor: `${money}00`, installment_minor: '1000', advance_date, from_account };
      return owner.post('/payroll/advances', { employee_id: ids[employee], ...terms });
    },
    correct: ({ owner, ids }, { employee = '' }, _, id) =>
      owner.post(`/payroll/advances/${id}/reverse`, { for_employee_id: ids[employee] }),
  },
  'asset sold': {
    fields: 'asset money by',
    back: '/journal',
    corrected: 'asset',
    post: async ({ owner, ids }, { asset = '', money: proceeds, by = '' }, disposal_date) => {
      const sold = { disposal_date, proceeds, proceeds_account_id: ids[by] };
      const { entry_id: id } = await owner.post(`/fixed-assets/${ids[asset]}/dispose`, sold);
      return { id };
    },
    correct: ({ owner, ids }, { asset = '' }, _, id) =>
      owner.post(`/journal/${id}/reverse`, { for_asset_id: ids[asset] }),
  },
  wages: {
    fields: '',
    back: '/payroll/runs',
    post: async ({ owner }, _, day) => {
      const month = day.slice(0, 7);
      const period_window = { period_start: `${month}-01`, period_end: `${month}-28`, payment_date: `${month}-28` };
      const { id } = await owner.post('/payroll/runs/calculate', { period_window });
      await owner.post(`/payroll/runs/${id}/approve`);
      return owner.post(`/payroll/runs/${id}/post`);
    },
  },
};

function adjust(shop: Shop, terms: Terms, adjustment_date: string, change: object, more?: object): Promise<Answer> {
  // The page asks what they cost, in case nobody has said so yet.
  const items = [{ ...itemOf(shop, terms), ...change, unit_cost: terms.said }];
  const warehouse_id = shop.ids[terms.place ?? ''];
  return shop.owner.post('/stock-adjustments', { adjustment_date, warehouse_id, reason: 'Looked', items, ...more });
}

function pay({ owner, ids }: Shop, party = '', { money, by }: Terms, payment_date: string, more: object) {
  return owner.post('/payments', { party_id: ids[party], amount: money, payment_method: by, payment_date, ...more });
}

interface Shelf {
  readonly product_id: string | undefined;
  readonly warehouse_id: string | undefined;
}

export const shelfOf = ({ ids }: Shop, { goods = '', place = '' }: Terms): Shelf => ({
  product_id: ids[goods],
  warehouse_id: ids[place],
});

/** Only a till moves goods that nobody has entered. */
async function needThere(shop: Shop, shelf: Shelf, qty: string | undefined): Promise<void> {
  if ((await onHand(shop, shelf)) < Number(qty)) throw new RefusedCall(409, { code: 'INSUFFICIENT_STOCK' });
}

export async function onHand({ owner }: Shop, { product_id, warehouse_id }: Shelf): Promise<number> {
  const held: Answer[] = await owner.get('/stock/by-location');
  return Number(held.find((row) => row.product_id === product_id && row.warehouse_id === warehouse_id)?.qty ?? 0);
}

async function bill({ owner, ids }: Shop, path: string, party = '', unit_price = '', issue_date = '', account = '') {
  const items = [{ description: 'Work', quantity: '1', unit_price, account_id: ids[account] }];
  const { id } = await owner.post(path, { party_id: ids[party], issue_date, items });
  return owner.post(`${path}/${id}/post`);
}
