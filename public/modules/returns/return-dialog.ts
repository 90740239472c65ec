import { type Choice, choicesOf, recordChoice } from '../../components/choices.ts';
import { wordOptions } from '../../components/filters.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import type { Dialog, Place } from '../../components/page.ts';
import { element } from '../../core/element.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say, tell } from '../../core/phrases.ts';
import { debounce, fmt, html, isAway, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, isList } from '../../services/answers/answer-reading.ts';
import {
  confirmReturn,
  type ReturnType as Kind,
  type ReturnSource,
  readReturnSource,
  returnQuantity,
  returnRequest,
} from '../../services/answers/return-values.ts';
import { commandReviewTransport } from '../../services/api.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { quantityTotal } from '../../services/pos-cart-values.ts';
import { pagedList } from '../../services/response-validators.ts';
import { CAN_BE_ASKED } from '../../services/reviews/count-question.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { type FormDraft, keepForm } from '../../services/reviews/kept-form.ts';
import type { Transport } from '../../shared/http-client.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { calledSale } from '../../shared/receipt-number.ts';
import { REASONS } from './return-reasons.ts';
import { followReason, refundMarkup, refundSources, sellableMarkup } from './return-terms.ts';

/** What an instruction to take goods back came to, or the document that the person has on the screen. */
export interface ReturnDraft {
  /** Its party, where nothing was interpreted and so nothing has to be reviewed. The party may be archived by now. */
  readonly chosen?: Choice | 'nobody';
  readonly command_review_id?: string | null;
  readonly type: Kind;
  readonly source_id: string;
  /** The number of the sale or purchase, as the instruction named it. */
  readonly source_reference: string;
  /** Absent for a sale to nobody known. */
  readonly party_id?: string | null;
  readonly currency: string;
  readonly date: string;
  readonly items: readonly Line[];
  readonly paid_into?: string | undefined;
  /** Where the goods lie that go back, if that is known: a lot may have gone to a branch. */
  readonly warehouse_id?: string;
}

interface Line {
  product_id: string;
  name: string;
  /** As typed. What stays empty isn't returned. */
  qty: string;
  /** How much of it the document still has. */
  left?: string;
}

/** Nobody takes everything back by not looking. What somebody asked for says how much is `left`. */
const untouched = (items: readonly Line[]): Line[] =>
  items.map((item) => (item.left === undefined ? { ...item, qty: '', left: item.qty } : item));

interface GoodsReturnRequest extends ReviewedRequest {
  readonly lines: readonly Line[];
  /** By which it is sent again: under another review it would be another request. */
  readonly calls: Transport | undefined;
}

/** Where each kind of return finds its documents, and where it goes. */
const KINDS = {
  customer: {
    path: '/returns',
    parties: 'customers',
    documents: '/sales',
    party: 'customer_id',
    number: 'invoice_no',
    day: 'sale_date',
  },
  supplier: {
    path: '/purchase-returns',
    parties: 'suppliers',
    documents: '/purchases',
    party: 'supplier_id',
    number: 'bill_no',
    day: 'purchase_date',
  },
} as const;

/** So many documents are offered at a time; older ones are found by their number. */
const OFFERED = '100';

/** Takes goods back against the sale or purchase from which they came. The server says what they are worth. */
export async function returnModal(place: Place, returned: (id: string) => unknown, draft?: ReturnDraft): Promise<void> {
  const held = heldRecord<GoodsReturnRequest>('goods-return');
  if (!held.intent && (await isAway())) {
    place.toast('This needs a connection: it changes the books or stock.', 'warn');
    return;
  }
  const instruction = draft?.chosen ? undefined : draft;
  const calls = held.intent ? held.intent.calls : instruction && reviewedCalls(instruction);
  const dialog = place.dialog(calls);
  let lines: LineEditor<Line> | undefined;
  const kept = await keepForm<Line>('trade:goods-return', {
    of: instruction?.command_review_id ?? undefined,
    isSent: held.intent !== null,
    lines: () => lines?.all() ?? [],
    isMeant: (begun) => !draft || isSameReturn(begun, draft),
  });
  dialog.assertActive();
  const { before } = kept;
  // What is held is only sent again, also when nothing else can be read.
  const given = held.intent
    ? undefined
    : draft
      ? await readDrafted(dialog, draft)
      : before && (await readBegun(dialog, before));
  const listed = held.intent ? [] : await choicesOf(dialog, KINDS[given?.type ?? 'customer'].parties);
  const { chosen = 'nobody' } = given ?? {};
  const isListed = chosen === 'nobody' || listed.some(({ id }) => id === chosen.id);
  const parties = isListed ? listed : [...listed, chosen];
  if (given?.party_id && !parties.some(({ id }) => id === given.party_id)) {
    throw new Error('The original party is unavailable.');
  }
  const sources = held.intent ? [] : await refundSources(dialog);
  const isKept = held.intent !== null;
  let isTakenBack = false;

  openHeldForm<GoodsReturnRequest>(dialog, held, {
    title: 'Process Return',
    fields: fieldsMarkup(parties, refundMarkup(sources, given?.paid_into), given, draft?.chosen !== undefined),
    note: html`<p class="muted">${inMarkup(VALUE)}</p>`,
    draft: kept,
    texts: {
      send: 'Complete Return',
      retry: 'Retry same return',
      offline: 'Reconnect before saving to the book.',
      held: 'Retry keeps the same return. Review the returns list before adding another.',
      unconfirmed: 'Return confirmation is incomplete; retry the same return.',
    },
    // The lists of a kept return were never read.
    endsWithRefusal: isKept,
    ready(form) {
      const goods = part(form, '[data-goods]');
      const show = (items: readonly Line[]) => {
        lines = items.length > 0 ? goodsEditor(goods, items) : undefined;
        if (!lines) tell(goods, 'Choose the original document to load its goods.');
      };
      const items = (given?.chosen ? untouched(given.items) : given?.items) ?? [];
      show(held.intent?.lines ?? countedLines(items, before?.lines));
      followReason(form);
      form.addEventListener('change', () => followReason(form));
      const showSource = (source?: ReturnSource) => {
        part(form, '[data-refund]').innerHTML = refundMarkup(sources, source?.paid_into);
        part<HTMLInputElement>(form, '[name="warehouse_id"]').value = '';
        show(untouched(source?.items ?? []));
      };
      if (!isKept) serveChoices(dialog, form, showSource, given);
    },
    request(fields) {
      const typed = (name: string) => String(fields.get(name) ?? '');
      const type = typed('type') === 'supplier' ? 'supplier' : 'customer';
      const body = returnRequest({
        id: newDocumentId(),
        type,
        sourceId: typed('source_id'),
        date: typed('return_date'),
        reason: typed('reason'),
        items: (lines?.all() ?? []).filter(isReturned),
        cash_account_id: typed('cash_account_id'),
        is_spoilt: typed('sellable') === 'no',
        warehouse_id: typed('warehouse_id'),
      });
      return { path: KINDS[type].path, body: { ...body, ...CAN_BE_ASKED }, lines: lines?.all() ?? [], calls };
    },
    ...(instruction &&
      !isKept && {
        question: ({ body }: GoodsReturnRequest) =>
          questionOf(
            instruction,
            sources.find(({ id }) => id === body.cash_account_id),
          ),
      }),
    accepts: (answer, { body }) =>
      confirmReturn(answer, String(body.id), summaryCurrency() ?? '', String(body.return_date)).return_no !== '',
    async verify(_answer, { path, body, uncertain }) {
      // The server repeats its first answer also for one that was taken back since.
      const saved = uncertain ? await dialog.get(`${path}/${body.id}`).catch(() => undefined) : undefined;
      isTakenBack = fieldsOf(saved).status === 'void';
      return true;
    },
    saved: (answer, { body }) => ({
      notice: isTakenBack ? [TAKEN_BACK, { number: String(fieldsOf(answer).return_no) }] : 'Return completed',
      after: () => returned(String(body.id)),
    }),
  });
}

/** Sends goods back to whom they were bought from: so many of one product, as far as they can go. */
export async function returnToSupplier(
  place: Place,
  returned: (id: string) => unknown,
  { purchaseId, productId, placeId, qty }: Readonly<Record<'purchaseId' | 'productId' | 'placeId' | 'qty', string>>,
): Promise<void> {
  const purchase = fieldsOf(await place.get(`/purchases/${purchaseId}`));
  const { supplier_id, supplier_name } = purchase;
  const party_id = supplier_id ? String(supplier_id) : null;
  const { items, ...source } = readReturnSource(
    { ...purchase, items: joinLines(purchase.items) },
    { id: purchaseId, type: 'supplier', partyId: party_id ?? '' },
  );
  const asked = items
    .filter((item) => item.product_id === productId)
    .map((item) => ({ ...item, qty: Number(qty) < Number(item.qty) ? qty : item.qty, left: item.qty }));
  await returnModal(place, returned, {
    type: 'supplier',
    source_id: purchaseId,
    source_reference: source.reference,
    party_id,
    currency: source.currency,
    date: fiscalToday(),
    items: asked,
    warehouse_id: placeId,
    chosen: party_id ? { id: party_id, name: String(supplier_name) } : 'nobody',
  });
}

const TAKEN_BACK = '{number} was saved before, and has been reversed since. Nothing was saved now.';
const VALUE = 'The money back is worked out from the original bill, with its discounts and tax.';

const reviewedCalls = ({ command_review_id: review, type }: ReturnDraft): Transport =>
  commandReviewTransport(review, { operation: type === 'supplier' ? 'purchase.return' : 'sale.return' });

/** The draft, once its document is still the one that the person saw. */
async function readDrafted(dialog: Dialog, draft: ReturnDraft): Promise<ReturnDraft> {
  const source = await readSource(dialog, draft.type, draft.source_id, draft.party_id ?? '');
  const { reference, currency, items, paid_into } = source;
  if (reference !== draft.source_reference || currency !== draft.currency) {
    throw new Error('This bill has changed meanwhile. Say or write it again.');
  }
  if (!draft.items.every((line) => items.some((item) => item.product_id === line.product_id))) {
    throw new Error('Returned goods no longer match the original document.');
  }
  return { ...draft, paid_into };
}

const enteredFor = ({ fields }: FormDraft<Line>, field: string) => fields.find(({ name }) => name === field);

/** The same goods of the same document: a lot is sent back by itself. */
const isSameReturn = (begun: FormDraft<Line>, { source_id, warehouse_id = '', items }: ReturnDraft) =>
  enteredFor(begun, 'source_id')?.value === source_id &&
  (enteredFor(begun, 'warehouse_id')?.value ?? '') === warehouse_id &&
  begun.lines.every(({ product_id }) => items.some((item) => item.product_id === product_id));

/** What somebody had begun, with its document as it is now. One that has nothing left to return has to be chosen anew. */
async function readBegun(dialog: Dialog, begun: FormDraft<Line>): Promise<ReturnDraft> {
  const type = enteredFor(begun, 'type')?.value === 'supplier' ? 'supplier' : 'customer';
  const { value: party_id = '', label = '' } = enteredFor(begun, 'party_id') ?? {};
  const source_id = enteredFor(begun, 'source_id')?.value ?? '';
  const start = {
    type,
    party_id,
    date: fiscalToday(),
    chosen: party_id ? { id: party_id, name: label } : 'nobody',
  } as const;
  const nothing = { ...start, source_id: '', source_reference: '', currency: '', items: [] };
  if (!source_id) return nothing;
  try {
    const { reference, ...source } = await readSource(dialog, type, source_id, party_id);
    return { ...start, ...source, source_id, source_reference: reference };
  } catch (error) {
    dialog.toast(reasonOf(error), 'warn');
    return nothing;
  }
}

/** What somebody had counted before an interruption, of what can still be returned. */
const countedLines = (items: readonly Line[], counted: readonly Line[] | undefined): readonly Line[] =>
  counted?.length
    ? items.map((item) => ({ ...item, qty: counted.find((line) => line.product_id === item.product_id)?.qty ?? '' }))
    : items;

async function readSource(dialog: Dialog, type: Kind, id: string, partyId: string): Promise<ReturnSource> {
  const answer = await dialog.get(`${KINDS[type].documents}/${encodeURIComponent(id)}`);
  return readReturnSource({ ...fieldsOf(answer), items: joinLines(fieldsOf(answer).items) }, { id, type, partyId });
}

/** A product comes back as one, on however many lines of the bill it stands. */
export function joinLines(items: unknown): unknown {
  if (!isList(items)) return items;
  const products = new Map<unknown, Fields>();
  for (const line of items.map(fieldsOf)) {
    const before = products.get(line.product_id);
    const quantities = [before, line].map((one) => one?.returnable_qty ?? one?.qty_exact ?? one?.qty);
    products.set(line.product_id, before ? { ...line, returnable_qty: quantityTotal(quantities) } : line);
  }
  return [...products.values()];
}

const RECORD = 'Record these returned quantities against {number}? The original prices, tax and cost will be used.';

const questionOf = ({ type, party_id, source_reference: number }: ReturnDraft, source: Choice | undefined) => {
  const way = source?.method === 'cash' ? 'The money goes back in cash.' : 'The money goes back through the bank.';
  const isPaidOut = type === 'customer' && !party_id;
  const impact = isPaidOut ? way : 'This does not record a cash refund.';
  return {
    title: 'Confirm goods return',
    message: `${say([RECORD, { number }])} ${say(impact)}`,
    confirmText: 'Confirm return',
  };
};

/** `isOfOne`: the person came from the document, and isn't asked which one it is. */
function fieldsMarkup(parties: readonly Choice[], refund: string, given?: ReturnDraft, isOfOne = false): string {
  const { type = 'customer', source_id: id, source_reference: number, date = fiscalToday() } = given ?? {};
  const kind = (value: Kind, label: string) =>
    html`<label class="check" data-posts="${KINDS[value].path}"><input type="radio" name="type" value="${value}" ${safeHtml(value === type ? 'checked' : '')}>${inMarkup(label)}</label>`;
  const asked = safeHtml(isOfOne ? 'hidden' : '');
  return html`${safeHtml(isOfOne ? html`<p>${inMarkup('From document')} <b data-no-i18n><bdi>${number}</bdi></b></p>` : '')}
    <div class="toolbar" role="radiogroup" aria-label="Kind" ${asked}>
      ${safeHtml(kind('customer', 'Customer return') + kind('supplier', 'Supplier return'))}
    </div>
    <div class="grid2" ${asked}>
      <div data-party>${safeHtml(partyMarkup(parties, given?.party_id))}</div>
      <label class="f">${inMarkup('Find document')}
        <input type="search" data-find autofocus autocomplete="off" dir="auto" placeholder="${say('Bill number, goods or barcode')}"></label>
    </div>
    <label class="f" ${asked}>${inMarkup('From document')}<select name="source_id" required>
      <option value="" data-i18n="${CHOOSE}">${say(CHOOSE)}</option>
      ${safeHtml(id ? html`<option value="${id}" data-number="${number}" data-party="${given?.party_id}" data-no-i18n selected>${number}</option>` : '')}
    </select></label>
    <div class="grid2">
      <label class="f">${inMarkup('Return date')}<input type="date" name="return_date" required value="${date}"></label>
      <label class="f">${inMarkup('Reason')}<select name="reason" ${safeHtml(type === 'customer' ? 'required' : '')}>
        <option value="" data-i18n="Select…">${say('Select…')}</option>${wordOptions(REASONS)}
      </select></label>
    </div>
    <input type="hidden" name="warehouse_id" value="${given?.warehouse_id}">
    ${safeHtml(sellableMarkup())}
    <div data-refund>${safeHtml(refund)}</div>
    <div data-goods></div>
    <p role="status" data-source-status></p>`;
}

const CHOOSE = '— choose the sale or purchase —';

const partyMarkup = (parties: readonly Choice[], id?: string | null) =>
  recordChoice('party_id', 'Party', parties, { none: 'Walk-in / none', saved: { id } });

/** An empty field or a plain zero says that the customer keeps it. */
const isReturned = ({ qty }: Line) => !/^\s*0*\s*$/.test(qty);

function goodsEditor(goods: HTMLElement, items: readonly Line[]): LineEditor<Line> {
  const host = element('div', {});
  goods.replaceChildren(host);
  return lineEditor<Line>(host, {
    columns: [
      { label: 'Product', isText: true, show: ({ name }) => name },
      ...(items.some(({ left }) => left) ? [{ label: 'Can be returned', show: ({ left = '' }: Line) => left }] : []),
      { label: 'Return quantity', field: 'qty', check: (line) => isReturned(line) && returnQuantity(line.qty) },
    ],
    lines: items,
    remove: 'Remove item',
  });
}

/** The kind decides about the parties, the party about the documents, and the document about the goods. */
function serveChoices(
  dialog: Dialog,
  form: HTMLFormElement,
  show: (source?: ReturnSource) => void,
  given?: ReturnDraft,
): void {
  const documents = part<HTMLSelectElement>(form, '[name="source_id"]');
  const find = part<HTMLInputElement>(form, '[data-find]');
  const status = part(form, '[data-source-status]');
  const entered = () => new FormData(form);
  const kind = (): Kind => (entered().get('type') === 'supplier' ? 'supplier' : 'customer');
  const party = () => String(entered().get('party_id') ?? '');
  let newest = 0;
  /** The party came with the document that was found, and goes with it. */
  let isFound = false;

  const isOpen = () => dialog.active() && !form.hasAttribute('data-submission-retained');

  /** Only the latest choice counts, however late the answer to an older one comes. */
  async function follow<Answer>(read: () => Promise<Answer>, use: (answer: Answer) => void): Promise<void> {
    newest += 1;
    const own = newest;
    const isWanted = () => own === newest && isOpen();
    status.textContent = '';
    try {
      const answer = await read();
      if (isWanted()) use(answer);
    } catch (error) {
      if (isWanted()) tell(status, reasonOf(error));
    }
  }

  const listDocuments = () => {
    if (isFound) part<HTMLSelectElement>(form, '[name="party_id"]').value = '';
    isFound = false;
    const { documents: path, party: partyField, number, day } = KINDS[kind()];
    const q = find.value.trim();
    // Whoever has the receipt in hand needn't know for whom it was written. And no supplier walks in.
    const isAnybody = party() === '' && (q !== '' || kind() === 'supplier');
    const from = party() ? { [partyField]: party() } : isAnybody ? {} : { unnamed: '1' };
    const read = async (search: Readonly<Record<string, string>>) => {
      const asked = new URLSearchParams({ status: 'posted', ...from, ...search, limit: OFFERED });
      return pagedList(await dialog.get(`${path}?${asked}`), `GET ${path}`, fieldsOf).rows;
    };
    documents.length = 1;
    show();
    return follow(
      async () => {
        const found = await read({ q });
        // No bill was found. A customer who has lost it can still name the goods.
        return q !== '' && found.length === 0 ? read({ goods: q }) : found;
      },
      (rows) => {
        // The device answers with more than it was asked for.
        const isMeant = (row: Fields) => isAnybody || String(row[partyField] ?? '') === party();
        const open = rows.filter((row) => row.status === 'posted' && isMeant(row));
        for (const row of open) {
          const called = calledSale(String(row[number]), row.notes);
          const text = `${called} · ${fmt.date(row[day])} · ${fmt.money(String(row.total))}`;
          const facts = {
            'data-number': String(row[number]),
            'data-party': String(row[partyField] ?? ''),
            'data-name': String(row.customer_name ?? row.supplier_name ?? ''),
          };
          documents.add(element('option', { value: String(row.id), ...facts, 'data-no-i18n': '' }, text));
        }
        if (q !== '' && open.length === 0) tell(status, 'Nothing found.');
        if (q === '' || open.length !== 1) return;
        documents.selectedIndex = 1;
        void readGoods();
      },
    );
  };

  /** Whoever types a bill's number needn't wait for the names: that search goes on by itself. */
  const listParties = async () => {
    const asked = kind();
    const host = part(form, '[data-party]');
    host.innerHTML = partyMarkup([]);
    void listDocuments();
    const parties = await choicesOf(dialog, KINDS[asked].parties).catch((error) => ({ error }));
    if (asked !== kind() || !isOpen()) return;
    if ('error' in parties) return tell(status, reasonOf(parties.error));
    const { value: id = '', text: name = '' } = part<HTMLSelectElement>(host, 'select').selectedOptions[0] ?? {};
    // The document that was found meanwhile may be of somebody who isn't in the list.
    const isListed = id === '' || parties.some((one) => one.id === id);
    host.innerHTML = partyMarkup(isListed ? parties : [...parties, { id, name }], id);
  };

  const readGoods = () => {
    show();
    const { value: id, selectedOptions } = documents;
    const { number, party: partyId = '', name = '' } = selectedOptions[0]?.dataset ?? {};
    return follow(
      async () => (id ? readSource(dialog, kind(), id, partyId) : undefined),
      (source) => {
        if (source && source.reference !== number) {
          throw new Error('Original document reference does not match the selected source');
        }
        if (source && partyId !== party()) {
          const parties = part<HTMLSelectElement>(form, '[name="party_id"]');
          parties.value = partyId;
          // Archived customers aren't in the list, but can still bring something back.
          if (parties.value !== partyId) {
            parties.add(element('option', { value: partyId, selected: '', 'data-no-i18n': '' }, name));
          }
          isFound = true;
        }
        show(source);
      },
    );
  };

  form.addEventListener('change', ({ target }) => {
    const { name } = target as HTMLInputElement;
    if (name === 'type') {
      part<HTMLSelectElement>(form, '[name="reason"]').required = kind() === 'customer';
      documents.length = 1;
      show();
      void listParties();
    }
    if (name === 'party_id') {
      isFound = false;
      void listDocuments();
    }
    if (name === 'source_id') void readGoods();
  });
  find.addEventListener('input', debounce(listDocuments));
  find.addEventListener('keydown', (event) => {
    // A scanner ends its code with Enter, which would send the form.
    if (event.key === 'Enter') event.preventDefault();
  });
  if (!given?.source_id) void listDocuments();
}
