import { TAX_CLASSES } from '../../../packages/accounting-core/offline-sales-context.ts';
import { isWayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import type { OperationType } from '../../../packages/database/open-book.ts';
import { exactToNumber, qtyToScaled } from '../../../packages/database/posting/exact-amounts.ts';
import { expenseFromPayload } from '../../../packages/database/posting/expense-from-payload.ts';
import { journalFromPayload } from '../../../packages/database/posting/journal-from-payload.ts';
import { paymentFromPayload } from '../../../packages/database/posting/payment-from-payload.ts';
import { purchaseFromPayload } from '../../../packages/database/posting/purchase-from-payload.ts';
import { ofContacts } from '../../../packages/shared/contact-fields.ts';
import { decodeHlc, encodeHlc, type HlcStamp } from '../../../packages/shared/hlc.ts';
import { ofItemTexts } from '../../../packages/shared/item-fields.ts';
import { mostOf } from '../../../packages/shared/text-lengths.ts';
import { MOST_DAYS_TO_PAY } from '../../../public/shared/days-to-pay.ts';
import { firstLimit } from '../../../public/shared/old-debt.ts';
import { isGivenCode } from '../../../public/shared/own-codes.ts';
import { mayDo } from '../../business/access.ts';
import { needPermission } from '../../business/roles.ts';
import { day, flag, id, list, Misfit, oneOf, optional, readBody, record, text, whole } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, Reader } from '../../http/route.ts';
import { accountTerms, codeOfNew, moveAccount, openAccount, removeAccount } from '../accounts/accounts.ts';
import { accountNamed } from '../accounts/journal.ts';
import {
  correctPartyOpening,
  hasOpeningStock,
  openedWith,
  postOpeningStock,
  postPartyOpening,
  stateOpening,
} from '../accounts/openings.ts';
import { categoryNamed, findCategory } from '../categories.ts';
import { findDocument, type Posted, postExpense, postJournal, postPurchase, postSale } from '../documents.ts';
import { addEmployee, employeeNumbers } from '../employees.ts';
import { stamp } from '../feed.ts';
import { registerAsset } from '../fixed-assets.ts';
import { createMaster, editMaster, type FieldStamps, type Fields, findMaster, type MasterKind } from '../masters.ts';
import { moneySource, needCurrency } from '../money/money-source.ts';
import { postPayment } from '../money/post-payment.ts';
import { freeCode } from '../next-code.ts';
import { createProduct, liveProduct, meantByName, meantBySku } from '../products.ts';
import { pushedPurchaseRules } from '../purchases/pushed-purchase-rules.ts';
import { minor, quantity } from '../read-amounts.ts';
import { needReversible } from '../replacements.ts';
import { postReturn } from '../sales/returns.ts';
import { pushedSale } from '../sales/sale-references.ts';
import { mayDispatch, postChallan } from '../stock/challans.ts';
import { keepCount } from '../stock/counts.ts';
import { isCountedAs, isUncounted, needFirst, soldByName } from '../stock/first-counts.ts';
import { bringIn, takeOut } from '../stock/late-moves.ts';
import { refuseOther } from '../stock/opening-corrections.ts';
import { mainPlace } from '../stock/stock.ts';
import { isMerged, keepAlias } from './aliases.ts';
import type { Outcome } from './push.ts';

/** One pushed change of a kind that has an applier. */
export interface Change {
  readonly id: string;
  readonly type: OperationType;
  readonly payload: Readonly<Record<string, unknown>>;
  readonly hlc: string;
}

/** How the server takes over what devices did to one kind of record. */
export interface Applier {
  /** The screens' route for the same thing: whoever may not use it may not push it either. */
  readonly path: string;
  readonly apply: (call: Call, change: Change) => Outcome;
}

/** A document is made once; afterwards only the server changes it. */
const document = (path: string, post: (call: Call, payload: Change['payload'], hlc: string) => Posted): Applier => ({
  path,
  apply(call, { type, payload, hlc }) {
    if (type !== 'CREATE') refuse(409, 'DOCUMENT_POSTED', 'A posted document is changed on the server, by a reversal.');
    return { duplicate: post(call, payload, doneAt(call, hlc)).replayed };
  },
});

/** Whether money came before it was asked for, or after, must not hang on the device's clock. Nothing is done after its arrival. */
function doneAt(call: Call, hlc: string): string {
  const arrival = stamp(call);
  const at = decodeHlc(hlc);
  const own = at ? encodeHlc({ ...at, physical: Math.max(0, at.physical + (call.clockBehind ?? 0)) }) : arrival;
  const isAhead = own > arrival;
  return isAhead ? arrival : own;
}

/** A record that devices make and never edit: from then on its own screens look after it. */
const onlyNew = (
  kind: MasterKind,
  path: string,
  add: (call: Call, id: string, payload: Change['payload']) => void,
): Applier => ({
  path,
  apply(call, { id, type, payload }) {
    if (type !== 'CREATE')
      refuse(
        409,
        'EDITED_ONLINE',
        'This record can’t be changed without a connection. Go online, open it and change it again.',
      );
    const duplicate = findMaster(call, kind, id) !== undefined;
    if (!duplicate) add(call, id, payload);
    return { duplicate };
  },
});

const note = optional(text(500));
const name = optional(text(mostOf('name'), { min: 1 }));

const MOST_FIELDS = 100;

const stamps: Reader<Readonly<Record<string, HlcStamp>>> = (value) => {
  if (typeof value !== 'object' || value === null) throw new Misfit('must be stamps by field');
  // The book keeps them, and tells them to all devices.
  const given = Object.entries(value).filter(([field]) => /^\w{1,40}$/.test(field));
  if (given.length > MOST_FIELDS) throw new Misfit('must be stamps by field');
  const entries = given.map(([field, at]) => {
    const stamp = decodeHlc(String(at));
    if (!stamp) throw new Misfit('must be a clock stamp', [field]);
    return [field, stamp] as const;
  });
  return Object.fromEntries(entries);
};

const party = record({
  party_type: optional(oneOf('customer', 'supplier')),
  display_name: name,
  ...ofContacts(() => note),
  opening_balance_minor: optional(minor),
  credit_limit_minor: optional(minor),
  payment_terms_days: optional(whole({ max: MOST_DAYS_TO_PAY })),
});

const product = record({
  sku: optional(text(100, { min: 1 })),
  name,
  ...ofItemTexts(() => note),
  selling_price_minor: optional(minor),
  cost_price_minor: optional(minor),
  reorder_level: optional(quantity),
  tax_class: optional(oneOf(...TAX_CLASSES)),
  negative_stock: optional(oneOf('deny', 'allow')),
  /** Devices know categories by their names. */
  category_name: note,
  active: optional(flag),
  field_hlc: optional(stamps),
});

const employee = record({
  employee_no: text(40, { min: 1 }),
  name: text(mostOf('name'), { min: 1 }),
  job_title: optional(text(mostOf('job_title'))),
  hire_date: day,
  base_salary_minor: whole(),
  allowance_minor: whole(),
  deduction_minor: whole(),
});

const asset = record({
  name: text(mostOf('name'), { min: 1 }),
  category: optional(text(120)),
  acquisition_date: day,
  cost_minor: whole(),
  residual_minor: whole(),
  written_down_minor: optional(whole()),
  useful_life_months: whole({ min: 1, max: 1200 }),
});

const openingStock = record({
  id,
  opening_date: optional(day),
  items: list(record({ product_id: id, qty: quantity, unit_cost_minor: minor }), { min: 1, max: 2000 }),
});

const goods = list(record({ product_id: id, qty: quantity }), { min: 1, max: 2000 });

const goodsReturn = record({
  sale_id: id,
  return_date: optional(day),
  reason: note,
  items: goods,
  cash_account_id: optional(id),
  is_spoilt: optional(flag),
});

const dispatch = record({
  dispatch_date: optional(day),
  customer_id: optional(id),
  sale_id: optional(id),
  reason: note,
  items: goods,
});

/**
 * When each field was edited; a device that says nothing of it edited all that it sent, now. Nothing is edited after its
 * arrival: with a clock that runs ahead it would win against whoever corrects it. How far it is ahead shows in the stamp of
 * the upload, and is taken off: an edit that waited for a connection is as old as it was.
 */
function stampsOf(call: Call, { payload, hlc }: Change, fields: Fields): FieldStamps {
  const edited = readBody(record({ field_hlc: optional(stamps) }), payload).field_hlc;
  const arrival = stamp(call);
  const [sent, now] = [decodeHlc(hlc), decodeHlc(arrival)?.physical ?? 0];
  const ahead = Math.max(0, (sent?.physical ?? 0) - now);
  const counted = (at: HlcStamp | null) => {
    const physical = Math.max(0, (at?.physical ?? now) - ahead);
    const own = at && encodeHlc({ ...at, physical });
    // Of what was edited for this upload, the stamps of arrival keep the order.
    const isNew = ahead > 0 && physical >= now;
    return !own || isNew || own > arrival ? arrival : own;
  };
  return edited
    ? Object.fromEntries(Object.entries(edited).map(([field, at]) => [field, counted(at)]))
    : Object.fromEntries(Object.keys(given(fields)).map((field) => [field, counted(sent)]));
}

const EARLIEST = encodeHlc({ physical: 0, logical: 0, node: 'server' });

const given = (fields: Fields): Fields =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== null));

/** Takes over the fields that were edited later than those of the book. */
function merge(call: Call, kind: MasterKind, id: string, change: Change, fields: Fields): Outcome {
  const edited = stampsOf(call, change, fields);
  // What was sent without a stamp changes nothing here, but shows what the device has to be told again.
  const told = Object.entries(fields).filter(([field, value]) => value !== null || Object.hasOwn(edited, field));
  return { duplicate: !editMaster(call, kind, id, Object.fromEntries(told), edited), entityId: id };
}

/** Takes a record out of use. One that never came is gone already. */
const retire = (call: Call, kind: MasterKind, id: string, fields: Fields): Outcome => ({
  duplicate: !findMaster(call, kind, id) || !editMaster(call, kind, id, fields),
});

/** How each kind of operation that devices push is taken over. A family whose records devices make adds its own. */
export const APPLIERS: Readonly<Record<string, Applier>> = {
  account: {
    path: '/accounts',
    apply(call, change) {
      const { id, type, payload } = change;
      if (type === 'DELETE') {
        const isGone = (findMaster(call, 'account', id)?.sync_state ?? 'deleted') === 'deleted';
        if (!isGone) removeAccount(call, id);
        return { duplicate: isGone };
      }
      const { opening_balance_minor: opening = 0, sub_classification: sub, ...terms } = readBody(accountTerms, payload);
      const fields = { ...terms, sub_classification: sub ?? null };
      const edited = stampsOf(call, change, fields);
      const known = findMaster(call, 'account', id);
      if (known && known.sync_state !== 'deleted') {
        // The device may know it by an earlier code, or by the one that it gave it first: that is no edit.
        moveAccount(call, known, {
          ...(edited.code && { code: terms.code }),
          ...(edited.type && { type: terms.type }),
        });
        const outcome = merge(call, 'account', id, change, fields);
        if (opening !== 0) stateOpening(call, { ...terms, id }, opening);
        return outcome;
      }
      const code = codeOfNew(call, terms, opening);
      const opened = openAccount(call, id, { ...terms, code, sub }, edited);
      if (opening !== 0) stateOpening(call, { ...terms, code, id: opened.id }, opening);
      return { duplicate: !opened.isNew, entityId: opened.id };
    },
  },

  party: {
    path: '/parties',
    apply(call, change) {
      const { id, type, payload } = change;
      if (type === 'DELETE') return retire(call, 'party', id, { archived_at: call.now.toISOString() });
      const { party_type, opening_balance_minor = 0, ...terms } = readBody(party, payload);
      const fields = nulls(terms);
      const known = findMaster(call, 'party', id);
      if (known) {
        const outcome = merge(call, 'party', id, change, fields);
        const { opening_balance_minor: at } = stampsOf(call, change, fields);
        const isMended = at && editMaster(call, 'party', id, { opening_balance_minor }, { opening_balance_minor: at });
        if (!isMended) return outcome;
        const { party_type, display_name } = known;
        correctPartyOpening(call, { id, type: String(party_type), name: String(display_name) }, opening_balance_minor);
        return { entityId: id };
      }
      if (!party_type || !terms.display_name) {
        refuse(422, 'PARTY_INCOMPLETE', 'A new customer or supplier needs its kind and a name.');
      }
      // Nobody is refused here for being much like another: the device has asked about that, and they may have bought there since.
      const { currency } = call.tenant;
      const limit = party_type === 'customer' && {
        credit_limit_minor: firstLimit(
          opening_balance_minor,
          mayDo(call, 'parties.customers.edit') ? terms.credit_limit_minor : undefined,
        ),
      };
      const entered = { ...fields, ...limit, party_type, currency, opening_balance_minor };
      // Whoever edits them has seen them, whatever their clock says: also before the server's answer is there.
      const first = Object.fromEntries(Object.keys(entered).map((field) => [field, EARLIEST]));
      createMaster(call, 'party', id, entered, first);
      postPartyOpening(call, { id, type: party_type, name: terms.display_name }, opening_balance_minor);
      return {};
    },
  },

  product: {
    path: '/products',
    apply(call, change) {
      const { id, type, payload } = change;
      if (type === 'DELETE') return retire(call, 'product', id, { active: 0 });
      const { active, reorder_level, category_name, field_hlc: edited, ...terms } = readBody(product, payload);
      // With the edit of a price comes the category as the device knows it, which may have another name by now.
      const own = findMaster(call, 'product', id);
      const isMoved = !edited || Object.hasOwn(edited, 'category_id') || !own;
      const categoryOf = isMoved ? categoryNamed : findCategory;
      const fields = {
        ...nulls(terms),
        category_id: category_name ? categoryOf(call, category_name) : null,
        active: active === undefined ? null : Number(active),
        reorder_level:
          reorder_level === undefined ? null : exactToNumber(qtyToScaled(reorder_level), 'A reorder level'),
      };
      const isWhole = Boolean(terms.sku && terms.name);
      if (own && (own.sync_state !== 'deleted' || !isWhole)) return merge(call, 'product', id, change, fields);
      if (!terms.sku || !terms.name) refuse(422, 'PRODUCT_INCOMPLETE', 'A new product needs a code (SKU) and a name.');
      // A till that had only a name and a price for it changes nothing of what is known, but that it sells uncounted.
      const same = terms.negative_stock === 'allow' && !own && meantByName(call, terms.name, terms.barcode);
      if (same) {
        keepAlias(call, id, String(same.id));
        editMaster(call, 'product', String(same.id), { negative_stock: 'allow' });
        return { entityId: String(same.id) };
      }
      const { known: twin, sku } = meantBySku(call, terms.sku, terms.name);
      // Another device made the same product.
      if (twin) {
        keepAlias(call, id, String(twin.id));
        return merge(call, 'product', String(twin.id), change, fields);
      }
      // Another till has sold it by its name alone while this device had no connection.
      const typed = isGivenCode(terms.sku) ? undefined : terms.sku;
      const sold = own ? undefined : soldByName(call)({ name: terms.name, sku: typed, barcode: terms.barcode });
      if (sold && (sold.knownBy || isUncounted(call, sold.id))) {
        keepAlias(call, id, sold.id);
        if (sold.barcode) editMaster(call, 'product', sold.id, { barcode: sold.barcode });
        return merge(call, 'product', sold.id, change, fields);
      }
      if (own) {
        // It was removed, and comes back with a list or a later edit: its code had been given free.
        const outcome = merge(call, 'product', id, change, fields);
        if (!outcome.duplicate) editMaster(call, 'product', id, { sku });
        return outcome;
      }
      createProduct(call, id, { ...given(fields), sku }, stampsOf(call, change, fields));
      return {};
    },
  },

  employee: onlyNew('employee', '/employees', (call, id, payload) => {
    const { employee_no, name, job_title, hire_date, ...pay } = readBody(employee, payload);
    addEmployee(call, id, {
      employeeNo: freeCode(employeeNumbers(call), employee_no),
      name,
      jobTitle: job_title,
      hireDate: hire_date,
      pay: { base: pay.base_salary_minor, allowance: pay.allowance_minor, deduction: pay.deduction_minor },
    });
  }),

  fixed_asset: onlyNew('fixed_asset', '/fixed-assets', (call, id, payload) => {
    const { name, category, acquisition_date, ...terms } = readBody(asset, payload);
    registerAsset(call, id, {
      name,
      category,
      acquiredOn: acquisition_date,
      costMinor: terms.cost_minor,
      residualMinor: terms.residual_minor,
      writtenDownMinor: terms.written_down_minor,
      lifeMonths: terms.useful_life_months,
    });
  }),

  opening_stock: document('/opening-stock', (call, payload) => {
    const { id, opening_date: date = call.today, items: counted } = readBody(openingStock, payload);
    // The same list may have come from another device, or by an import, while this waited.
    const items = counted.filter(({ product_id, qty }) => !isCountedAs(call, product_id, qtyToScaled(qty)));
    if (items.length === 0 || hasOpeningStock(call, id)) return { id, replayed: true };
    for (const { product_id } of items) {
      if (openedWith(call, product_id) !== undefined) refuseOther(call, product_id);
      // Two devices made the same product. Whoever counted it on one couldn't know what had been bought on the other.
      if (isMerged(call, product_id)) needFirst(call, product_id, String(liveProduct(call, product_id).name), date);
    }
    postOpeningStock(call, id, {
      date,
      items: items.map((item) => ({ productId: item.product_id, qty: item.qty, unitCostMinor: item.unit_cost_minor })),
    });
    for (const { product_id: productId, qty, unit_cost_minor: unitCostMinor } of items) {
      const counted = { placeId: mainPlace(call), sourceId: id, day: date, qty: qtyToScaled(qty) };
      keepCount(call, { ...counted, productId, unitCostMinor, isMorning: true });
    }
    return { id, replayed: false };
  }),

  sale: document('/sales', (call, payload, hlc) => {
    const sale = pushedSale(call, payload);
    needReversible(call, 'sale', sale.replaces?.id);
    return takeOut(call, sale, hlc, () => postSale(call, sale, { hlc }));
  }),

  payment: document('/payments', (call, payload, hlc) => {
    const { method = 'cash' } = readBody(record({ method: optional(text(20)) }), payload);
    const isPlain = isWayToPay(method);
    // What isn't handed over in cash goes through the bank.
    const terms = paymentFromPayload({ ...payload, method: method === 'cash' ? 'cash' : 'bank' });
    const settled = [...(terms.settledOnDevice?.keys() ?? [])];
    if (settled.length > 0 && settled.every((one) => isRefused(call, one))) {
      refuse(
        409,
        'DOCUMENT_WAITS',
        'This payment settles a sale or purchase that was refused itself. Settle that one first, then try again.',
      );
    }
    return postPayment(call, terms, hlc, isPlain ? undefined : method);
  }),

  purchase: document('/purchases', (call, { tax_minor, ...payload }, hlc) => {
    // The shell says "no tax" by its amount.
    const purchase = purchaseFromPayload(tax_minor === 0 ? { tax_rate_ppm: 0, ...payload } : payload);
    needReversible(call, 'purchase', purchase.replaces?.id);
    const rules = pushedPurchaseRules(call, purchase, payload.client_computed);
    return bringIn(call, purchase, hlc, () => postPurchase(call, purchase, rules, hlc));
  }),

  return: document('/returns', (call, payload, hlc) => {
    needPermission(call.role, 'correction.approve', 'A manager must post this return.');
    const { sale_id, return_date = call.today, reason, items, ...more } = readBody(goodsReturn, payload);
    // The sale may have been posted under a later day than that on which it was made.
    const soldOn = String(findDocument(call, 'sale', sale_id)?.sale_date ?? '');
    const isEarlier = return_date < soldOn;
    return postReturn(call, {
      id: String(payload.id),
      source: { kind: 'sale', id: sale_id },
      date: isEarlier ? soldOn : return_date,
      reason,
      paidFrom: more.cash_account_id ? moneySource(call, { cash_account_id: more.cash_account_id }) : undefined,
      isSpoilt: more.is_spoilt,
      enteredAt: hlc,
      items: items.map((item) => ({ productId: item.product_id, qty: item.qty })),
    });
  }),

  delivery_challan: document('/delivery-challans', (call, payload, hlc) => {
    const { dispatch_date: date = call.today, customer_id, sale_id, reason, items } = readBody(dispatch, payload);
    if (!mayDispatch(call.role, sale_id)) refuse(403, 'FORBIDDEN', 'A manager must post this dispatch.');
    return postChallan(call, {
      id: String(payload.id),
      date,
      customerId: customer_id,
      saleId: sale_id,
      reason,
      enteredAt: hlc,
      items: items.map((item) => ({ productId: item.product_id, qty: item.qty })),
    });
  }),

  expense: document('/expenses', (call, payload, hlc) => postExpense(call, expenseFromPayload(payload), hlc)),

  journal_entry: document('/journal', (call, payload) => {
    const { id, entryDate, reference, memo, currency, lines } = journalFromPayload(payload);
    needCurrency(call, currency ?? undefined);
    return postJournal(call, {
      id: String(id),
      date: entryDate ?? call.today,
      reference: reference ?? undefined,
      memo,
      lines: lines.map((line) => ({
        account: accountNamed(call, { id: line.accountId, code: line.accountCode }),
        debit: line.debitMinor ?? 0,
        credit: line.creditMinor ?? 0,
        party: line.partyId,
        memo: line.memo,
      })),
    });
  }),
};

/**
 * Whether a document waits for somebody's decision. Its money waits with it: it would go to others, and what was paid for these
 * would find them settled.
 */
function isRefused(call: Call, documentId: string): boolean {
  if (findDocument(call, 'sale', documentId) || findDocument(call, 'purchase', documentId)) return false;
  const sql = `SELECT 1 FROM server_conflicts WHERE resolved_at IS NULL AND json_extract(operation, '$.entity_id') = ?`;
  return call.book.get(sql, [documentId]) !== undefined;
}

const nulls = (fields: Readonly<Record<string, string | number | undefined>>): Fields =>
  Object.fromEntries(Object.entries(fields).map(([field, value]) => [field, value ?? null]));
