/*
 * Turns an instruction to sell, buy, order or bill into a draft for the form and, for sales and
 * purchases, the body that is posted. The preparers settle party, lines and terms before they give
 * up, so that one pass can raise several questions through `preparation`. Lines must be read
 * before the terms, because settling a price may clear the command's total, which the terms then
 * take as the stated one. A sale is priced directly, a purchase by rehearsing its posting, and
 * both are compared with what the person said.
 */
import { serviceTaxCode, taxRulesOn } from '../../../packages/accounting-core/tax-review.ts';
import { priceSale } from '../../../packages/database/posting/sale-pricing.ts';
import { exponentOf } from '../../../packages/shared/currency.ts';
import { percentUnits } from '../../../packages/shared/exact-text.ts';
import type { CommandLine } from '../../../public/shared/instructions/command.ts';
import type { CommandDrafts } from '../../../public/shared/instructions/drafts.ts';
import { priceOfOne } from '../../../public/shared/instructions/goods-lines.ts';
import type { Operation } from '../../../public/shared/instructions/workflows.ts';
import { refusalOf } from '../../http/errors.ts';
import { readBody } from '../../http/read.ts';
import type { ReadCall } from '../../http/route.ts';
import { majorText, minorOf } from '../amounts.ts';
import { findMaster } from '../masters.ts';
import { NEEDS_CUSTOMER, saleBody, saleFromBody } from '../sales/sale-body.ts';
import { usualPurchaseCode } from '../tax/claimed-tax.ts';
import { isUnregistered } from '../tax/tax-locations.ts';
import { NOT_REGISTERED, taxRates } from '../tax/tax-rates.ts';
import type { Named } from './names.ts';
import { figureIn, type Posting, type Preparation, type Preparer, type Proposal } from './preparation.ts';
import { findParty, findSource, type Item, itemsOf, type Source, saidSource, wayOf } from './records.ts';

/** Goods and work that are sold, bought or ordered, and the papers that are written for them. */
export const TRADE = {
  'sale.create': { request: () => ['POST', '/sales'], prepare: sale },
  'service.create': { request: () => ['POST', '/sales'], prepare: sale },
  'purchase.create': { request: () => ['POST', '/purchases'], prepare: purchase },
  'service.purchase': { request: () => ['POST', '/purchases'], prepare: purchase },
  'purchase.order': { request: () => ['POST', '/purchase-orders'], prepare: order },
  'invoice.create': { request: () => ['POST', '/invoices'], prepare: paper('customer') },
  'bill.create': { request: () => ['POST', '/bills'], prepare: paper('supplier') },
} satisfies Partial<Record<Operation, Preparer>>;

const NO_WAY = 'Say whether it was paid in cash or by bank, or is on credit.';

const PAID_MORE =
  'More was paid than this sale comes to. Write only what was for this sale. If the rest pays an old debt, enter it as a receipt of its own.';

/** Who pays at once needn't be known. */
const WALK_IN: Named = { id: 'walk_in', name: 'Walk-in customer' };

function sale(preparation: Preparation): Proposal | undefined {
  const { command, date, call } = preparation;
  // On credit or in part something stays owed, and then the walk-in customer isn't offered.
  const isOwed = command.payment_method === 'credit' || command.payment_method === 'split';
  const customer = findParty(preparation, 'customer', isOwed ? undefined : WALK_IN);
  const lines = linesOf(preparation, itemsOf(preparation), ({ price }) => price);
  const terms = commonTerms(preparation);
  needRegistration(preparation);
  // This compares the object itself, so it holds only while `find` hands back the very row that it
  // was given.
  const isUnknown = customer === WALK_IN;
  const parts = receiptsOf(preparation, isUnknown);
  // The check stands this late so that the steps above have all had their chance to ask.
  if (!customer || !lines || !parts || !preparation.isComplete) return undefined;

  const [first] = parts;
  // A plain payment fits the single field `paid`: nothing received, or one receipt into the usual
  // account. Otherwise the draft lists the receipts with their accounts.
  const isPlain = !first || (parts.length === 1 && first.source.is_usual);
  if (isUnknown && parts.length > 1) return preparation.need(NEEDS_CUSTOMER);
  const party_id = isUnknown ? null : customer.id;
  // A percentage that was said holds for the whole sale through `taxOf`. Only without one do the
  // lines get codes of their own.
  const codeOf = terms.tax_percent === null ? usualCodes(preparation, lines) : () => ({});
  // The same body serves for pricing and for posting, so the total shown belongs to what is sent.
  // The receipts are added only for posting, as they depend on that total.
  const body = {
    customer_id: party_id,
    sale_date: date,
    discount: terms.discount ?? '0',
    ...taxOf(terms),
    items: lines.filter(isGoods).map((line) => ({
      product_id: line.product_id,
      qty: line.quantity,
      unit_price: line.unit_price,
      ...codeOf(line),
    })),
    service_items: lines.filter(isWork).map((line) => ({
      service_id: line.service_id,
      qty: line.quantity,
      unit_price: line.unit_price,
      ...codeOf(line),
    })),
  };
  const total = priceOfSale(preparation, body);
  const isStated = compareTotals(preparation, terms.stated_total, total);
  // "30 for 200" is no price that can be written down, and the price list knows another.
  if (!isStated && command.lines.some(({ unit_price }) => !unit_price)) {
    // With 30 pieces at a list price of 8, the lines come to 240 and not to the 200 that was said,
    // so the price is asked for.
    return preparation.need(PRICE_OF_TOTAL);
  }
  // Who buys on a khata may have paid an old debt, too. Anybody else gets the change back.
  const said = parts.reduce((sum, { amount }) => sum + (amount ? minorOf(call, amount) : 0), 0);
  // Of 700 given for a sale of 500, a known customer's surplus is questioned here. A walk-in
  // passes, and the receipt is cut to 500 below.
  if (total && said > minorOf(call, total) && !isUnknown) return preparation.need(PAID_MORE);
  // Whoever pays at once pays all of it, unless they said how much.
  const whole = terms.stated_total ?? total ?? '0';
  // An amount above the total is recorded as the total: 1000 handed over for 850 is a receipt of
  // 850. Where the sale can't be priced, the amount stays as it was said.
  const receipts = parts.map(({ source, amount }) => ({
    amount: total && minorOf(call, amount ?? whole) > minorOf(call, total) ? total : (amount ?? whole),
    cash_account_id: source.id,
    payment_method: source.method,
  }));
  // Added up in minor units, so that fractions of the currency don't gather rounding errors.
  const paid = majorText(
    call,
    receipts.reduce((sum, { amount }) => sum + minorOf(call, amount), 0),
  );
  // With several receipts the first one's method stands for the sale, and with none it is on
  // credit.
  const way = first?.source.method ?? 'credit';
  return {
    draft: {
      ...terms,
      party_id,
      lines,
      payment_method: way,
      ...(isPlain ? { paid } : { payments: receipts }),
    },
    posting: {
      path: '/sales',
      body: { ...body, payment_method: way, amount_received: paid, ...(first && { payment_splits: receipts }) },
    },
    total,
  };
}

/** What the customer pays at once, and into which accounts; nothing for a sale on credit. Without an amount it is all. */
function receiptsOf(
  preparation: Preparation,
  isUnknown: boolean,
): { source: Source; amount: string | null }[] | undefined {
  const { command } = preparation;
  // An empty list means that nothing is received. It must not be confused with undefined, which
  // means that a question is open.
  if (command.payment_method === 'credit') return [];
  const named = command.payments ?? [];
  const way = wayOf(command);
  if (named.length === 0) {
    // Who pays a part chooses the account in the review.
    if (!way && command.payment_method !== 'split') return preparation.need(NO_WAY);
    const source = findSource(preparation, 'payment', saidSource(command), way, { isPlain: isUnknown });
    // Null stands for the whole sum, which `sale` fills in once it knows the total. A figure of
    // '0' is treated the same way.
    const amount = preparation.figure(command.paid);
    return source && [{ source, amount: amount === '0' ? null : amount }];
  }
  // Each payment has its place in its key, so that the choice of account for one isn't taken for
  // that of another.
  const receipts = named.flatMap(({ amount: said, source_name: name, method }, at) => {
    const amount = preparation.amount(said);
    const source = findSource(preparation, `payment:${at}`, name, method, {
      isPlain: isUnknown,
      ...(amount && { amount }),
    });
    return source && amount ? [{ source, amount }] : [];
  });
  // A payment without a settled account or amount was left out above. A shorter list must stop the
  // sale, or less would be recorded than was received.
  return receipts.length === named.length ? receipts : undefined;
}

function purchase(preparation: Preparation): Proposal | undefined {
  const { command, date, call } = preparation;
  const supplier = findParty(preparation, 'supplier');
  const buysWork = command.operation === 'service.purchase';
  // An instruction to buy work is matched with services alone; any other purchase may hold goods
  // and services together.
  const items = itemsOf(preparation).filter(({ kind }) => !buysWork || kind === 'service');
  // With a usual price of zero, `linesOf` never falls back on the price list: what the supplier
  // charged has to be said.
  const lines = linesOf(preparation, items, () => 0);
  const terms = commonTerms(preparation);
  // On credit there is no way, hence no source and no first payment.
  const way = command.payment_method === 'credit' ? undefined : wayOf(command);
  const source = way && findSource(preparation, 'payment', saidSource(command), way);
  if (!way && command.payment_method !== 'credit') return preparation.need(NO_WAY);
  if (!supplier || !lines || !preparation.isComplete) return undefined;

  const body = {
    supplier_id: supplier.id,
    purchase_date: date,
    discount: terms.discount ?? '0',
    // What the supplier charged stands on the bill alone: the form asks for it.
    ...(terms.tax_percent === null
      ? { tax_code: 'ZERO', tax_rate_ppm: 0 }
      : taxOf(terms, usualPurchaseCode(call, date))),
    items: lines.filter(isGoods).map(({ product_id, quantity, unit_price }) => ({
      product_id,
      qty: quantity,
      unit_cost: unit_price,
    })),
    service_items: lines.filter(isWork).map(({ service_id, quantity, unit_price }) => ({
      service_id,
      qty: quantity,
      unit_cost: unit_price,
    })),
  };
  // Rehearsed without the payment, whose amount may itself depend on this total.
  const total = totalOf(preparation, { path: '/purchases', body });
  // A difference only brings a warning here. The answer isn't needed, since no line of a purchase
  // takes its price from a list.
  compareTotals(preparation, terms.stated_total, total);
  const part = preparation.figure(command.paid);
  // A part that was named comes first, then the stated total, then the one worked out. A part of
  // '0' counts as none.
  const amount = part && part !== '0' ? part : (terms.stated_total ?? total);
  // Compared in minor units, so that 500 and 500.00 are the same. Where the total is unknown, the
  // payment counts as partial.
  const isWhole = amount && total && minorOf(call, amount) === minorOf(call, total);
  const payment =
    source && amount
      ? {
          amount,
          cash_account_id: source.id,
          payment_method: source.method,
          settlement_mode: isWhole ? ('full' as const) : ('partial' as const),
        }
      : null;
  return {
    draft: {
      ...terms,
      party_id: supplier.id,
      lines,
      initial_payment: payment,
      payment_method: payment?.payment_method ?? 'credit',
    },
    posting: { path: '/purchases', body: { ...body, ...(payment && { initial_payment: payment }) } },
    total,
  };
}

function order(preparation: Preparation): Proposal | undefined {
  const supplier = findParty(preparation, 'supplier');
  // An order falls back on the item's cost, where a sale takes its selling price.
  const lines = linesOf(preparation, itemsOf(preparation), ({ cost }) => cost);
  const terms = commonTerms(preparation);
  refuseMoney(preparation);
  // Nothing is posted until something comes.
  return supplier && lines && { draft: { ...terms, party_id: supplier.id, lines } };
}

/** An invoice or a bill has words on its lines, and moves no stock. */
function paper(type: 'customer' | 'supplier') {
  return (preparation: Preparation): Proposal | undefined => {
    const { command, date, call } = preparation;
    const party = findParty(preparation, type);
    // Without lines, the memo and the total make up a single one: "repairs" for 5000 becomes one
    // at 5000.
    const stated =
      command.lines.length > 0
        ? command.lines
        : [{ item_name: command.memo, quantity: '1', unit_price: command.total }];
    // A figure that isn't settled leaves an empty field and keeps its line, so the form still
    // shows all that was said.
    const lines = stated.map(({ item_name, quantity, unit_price }) => ({
      description: item_name ?? '',
      quantity: preparation.quantity(quantity ?? '1') ?? '',
      unit_price: preparation.amount(unit_price ?? command.total, 'Say the price of each line.') ?? '',
      ...(command.tax_percent && { tax_percent: preparation.figure(command.tax_percent) ?? '0' }),
    }));
    // The forms have no field for it. Without a word, people would believe that the discount was taken off.
    if (preparation.figure(command.discount)?.match(/[1-9]/)) {
      preparation.need('Take the discount off the prices of the lines, and leave its field empty.');
    }
    refuseMoney(preparation);
    if (type === 'customer') needRegistration(preparation);
    // Only a missing party holds back the draft, and it is checked last so that the other
    // questions have been raised by then.
    if (!party) return undefined;
    const terms = { party_id: party.id, currency: call.tenant.currency, date, lines };
    return type === 'customer'
      ? { draft: { ...terms, customer_name: party.name, notes: command.memo } }
      : { draft: { ...terms, reference: command.reference } };
  };
}

/** Refuses money in an instruction whose form takes none: nobody should believe that it was recorded. */
function refuseMoney(preparation: Preparation): void {
  const { payment_method: way, paid } = preparation.command;
  // The pattern looks for a digit other than zero: '0.00' is no money, while '0.50' is.
  if ((way && way !== 'credit') || preparation.figure(paid)?.match(/[1-9]/)) {
    preparation.need('Leave out what is paid already: record it as a receipt or payment of its own.');
  }
}

function commonTerms(preparation: Preparation) {
  const { command, date, call } = preparation;
  // A part payment needs either an amount or a list of payments; otherwise nothing tells how much
  // stays owed.
  const isOpen = command.payment_method === 'split' && !command.paid && !command.payments?.length;
  if (isOpen) preparation.need('Say how much is paid now, or choose cash, bank or credit.');
  // Credit together with an amount above zero contradicts itself. The question is only noted here,
  // and `sale` and `purchase` stop at `isComplete`.
  if (command.payment_method === 'credit' && preparation.figure(command.paid)?.match(/[1-9]/)) {
    preparation.need('Something is paid already: choose how, or leave its amount empty.');
  }
  return {
    currency: call.tenant.currency,
    date,
    reference: command.reference,
    memo: command.memo,
    discount: preparation.figure(command.discount),
    tax_percent: preparation.figure(command.tax_percent),
    stated_total: command.total ? (preparation.amount(command.total) ?? null) : null,
  };
}

type Line = CommandDrafts['sale']['lines'][number];
const isGoods = (line: Line) => Boolean(line.product_id);
const isWork = (line: Line) => Boolean(line.service_id);

/**
 * Either all lines are settled or none are returned, so no caller can go on with a part of them.
 * `usualPrice` is what a line costs when nobody said a price, and zero means that there is nothing
 * to fall back on.
 */
function linesOf(
  preparation: Preparation,
  items: readonly Item[],
  usualPrice: (item: Item) => number,
): readonly Line[] | undefined {
  const { call, command } = preparation;
  const { lines, total } = command;
  if (lines.length === 0) return preparation.need('Add a line with what it is for, its quantity and its price.');
  // An open line keeps its place as undefined, so the questions about the lines after it are
  // raised in the same pass.
  const read = lines.map((line, at): Line | undefined => {
    const item = preparation.find<Item>({
      key: `line:${at}`,
      kind: 'Product or service',
      said: line.item_name,
      rows: items,
    });
    const usual = item ? usualPrice(item) : 0;
    // Serves only to judge what was said, and so is found more freely than `usual`: in a purchase
    // that is zero, and the item's cost or selling price steps in.
    const known = usual || item?.cost || item?.price || 0;
    // The ratio of the stated price to the known one. 90 against 100 gives 0.9 and fits the unit,
    // 1200 gives 12 and doesn't. With no known price the division gives no finite number, which
    // fails the bounds as well.
    const said = Number(figureIn(line.unit_price ?? '')) / Number(majorText(call, known));
    const count = preparation.quantity(line.quantity, item, {
      isPriced: said > 1 / 2 && said < 2,
      // Nobody orders goods for a sum.
      isAlone: command.operation === 'sale.create' && !line.unit_price && !total,
    });
    // Checked after the quantity was read, so that an unknown item doesn't hide a question about
    // its count.
    if (!item) return undefined;
    const stated = count && priceSaid(preparation, line, count, known);
    if (stated === undefined) return undefined;
    // A price that was said wins. Null means that none was, and then the usual price is taken if
    // it is above zero.
    const price = stated ? preparation.amount(stated) : usual > 0 && majorText(call, usual);
    if (!price) return preparation.need(total ? PRICE_OF_TOTAL : 'Say the price of each line.');
    if (!count) return undefined;
    const terms = { quantity: count, unit_price: price };
    // A line bears one of the two ids, and `isGoods` and `isWork` tell the lines apart by it.
    return item.kind === 'service' ? { ...terms, service_id: item.id } : { ...terms, product_id: item.id };
  });
  const whole = read.filter((line) => line !== undefined);
  return whole.length === read.length ? whole : undefined;
}

/** How many times the usual price, or which part of it, may mean another unit or another amount. */
const FAR = 3;
/**
 * Within a quarter on either side, the limits excluded: for 100, that is above 75 and below 125.
 */
const isAbout = (one: number, other: number) => one > other * 0.75 && one < other * 1.25;

/**
 * The price of one, as far as it was said; undefined while it is open. "4 ghee 550 ka" may mean each of them or all: where
 * one costs about as much, the person chooses.
 */
function priceSaid(
  preparation: Preparation,
  line: CommandLine,
  count: string,
  usual: number,
): string | null | undefined {
  const { command, call } = preparation;
  const { total, lines } = command;
  // The total tells a price only where there is one line; among several nobody knows how it is
  // shared out.
  const whole = total && lines.length === 1 ? figureIn(total) : null;
  // A unit price equal to what `priceOfOne` makes of the total is taken as a share of it, and not
  // as a price of its own.
  const isOfAll = whole && line.unit_price === priceOfOne(whole, line.quantity);
  // Shared out anew by `count`, the quantity as it was settled, which may differ from the one
  // written on the line.
  const one = isOfAll ? shareOfAll(call, whole, count) : line.unit_price;
  // With ghee at 540, the 550 in "4 ghee 550 ka" lies between 405 and 675, so it could be the
  // price of one. The person then chooses between 4 at 550 and 4 at 137.5.
  if (isOfAll && one && Number(count) > 1 && isAbout(Number(whole), Number(majorText(call, usual)))) {
    // The price itself serves as the id, so the chosen row can be written straight into the line.
    const rows = [whole, one].map((price) => ({ id: price, name: `${count} × ${price}` }));
    const chosen = preparation.find({ key: 'price', kind: 'Price', said: null, rows });
    if (!chosen) return undefined;
    // From now on it stands in its field.
    Object.assign(line, { unit_price: chosen.id });
    // The choice may make 550 the price of one. Left in place, the old total would then be
    // compared with 2200 and bring a false warning.
    command.total = null;
    return chosen.id;
  }
  const price = figureIn(one ?? '');
  // Without a stated or a usual price the ratio is 1, which brings no warning.
  const ratio = price && usual > 0 ? Number(price) / Number(majorText(call, usual)) : 1;
  // Against a usual 100, this warns at 300 and more, and at a third of 100 and less. The price is
  // kept all the same.
  if (ratio >= FAR || ratio <= 1 / FAR) preparation.warnings.push(FAR_FROM_USUAL);
  return one;
}

const FAR_FROM_USUAL = 'A price is far from the usual one. Check the quantity, the unit and the price.';

/** Null where it can't be shared out exactly. */
function shareOfAll(call: ReadCall, total: string, count: string): string | null {
  // With two decimals, 550 for 4 gives 13750 minor units, a whole number, and so 137.5 each. 200
  // for 30 gives 666.67 units and has no exact share.
  const one = (Number(total) / Number(count)) * 10 ** exponentOf(call.tenant.currency);
  // The small tolerance forgives the error of floating-point division, which could otherwise make
  // a whole number look broken.
  return Math.abs(one - Math.round(one)) < 1e-6 ? majorText(call, Math.round(one)) : null;
}

function needRegistration(preparation: Preparation): void {
  const { call, date, command } = preparation;
  // Both must hold: no registration on the date of the document, and a percentage above zero. A
  // stated 0 passes.
  if (isUnregistered(call, date) && preparation.figure(command.tax_percent)?.match(/[1-9]/)) {
    preparation.need(NOT_REGISTERED);
  }
}

const PRICE_OF_TOTAL = 'Say the price of each line: the total alone does not tell it.';

/**
 * Without a percentage no tax field is set at all. Otherwise it is scaled by four decimals into
 * parts per million, so that 17 becomes 170000; text that can't be read as a percentage gives 0.
 */
const taxOf = ({ tax_percent: percent }: { readonly tax_percent: string | null }, tax_code = 'STD') =>
  percent === null ? {} : { tax_rate_ppm: Number(percentUnits(percent, 4) ?? 0n), tax_code };

/** The codes under which the form will tax goods and work of which nobody said it; none where all is taxed alike. */
function usualCodes({ call, date }: Preparation, lines: readonly Line[]): (line: Line) => { tax_code?: string } {
  const rates = taxRates(call);
  const work = serviceTaxCode(rates, date) ?? 'STD';
  const codeOf = (line: Line) => {
    if (isWork(line)) return work;
    return findMaster(call, 'product', String(line.product_id))?.tax_class === 'zero' ? 'ZERO' : 'STD';
  };
  // One zero-rated product among ordinary ones makes two codes here, and then each line is given
  // its own.
  const codes = new Set(lines.map(codeOf));
  const isTaxedAlike = codes.size === 1 && codes.has('STD');
  // Each code needs exactly one rule in force on the date. If a single code fails this, no line
  // gets any.
  const areInForce = [...codes].every((code) => taxRulesOn(rates, code, date).length === 1);
  return isTaxedAlike || !areInForce ? () => ({}) : (line) => ({ tax_code: codeOf(line) });
}

/** What a sale comes to with its taxes, whether the goods are there or not; nothing where it can't be priced. */
function priceOfSale({ call }: Preparation, body: object): string | undefined {
  // The body is read by the sale's own reader, so whatever that refuses also ends as an unknown
  // total.
  try {
    return majorText(call, priceSale(saleFromBody(call, readBody(saleBody, body))).totalMinor);
  } catch (error) {
    // Posting it says why.
    if (refusalOf(error).status >= 500) throw error;
    return undefined;
  }
}

/** What it comes to with its taxes; nothing where it can't be posted as it stands. */
function totalOf(preparation: Preparation, posting: Posting): string | undefined {
  // The total is the one in the route's answer. Where the rehearsal brings no answer, it stays
  // undefined.
  const { answer } = preparation.rehearse(posting);
  const { total } = (answer ?? {}) as { total?: unknown };
  return typeof total === 'string' ? total : undefined;
}

/** Whether it comes to what the person said, where they said it. */
function compareTotals({ call, warnings }: Preparation, stated: string | null, total: string | undefined): boolean {
  // Nothing stated counts as agreement, so callers needn't tell the two apart.
  if (!stated || (total && minorOf(call, stated) === minorOf(call, total))) return true;
  const { currency } = call.tenant;
  if (total) {
    warnings.push(`You said ${currency} ${stated}, and the lines come to ${currency} ${total} with tax. Check both.`);
  }
  // Also reached without a total, and then with no warning, as there is nothing to set against the
  // stated sum.
  return false;
}
