/*
 * Opens the form for a new workshop work order, or for one that replaces an order that is over,
 * and hands its request body to the reviewed operation form. The starting lines come from a body
 * already sent, a kept draft or the replaced order, and permissions are checked before any list is
 * loaded. The lists of choices are shared and grow: looked-up parts and found or added assets are
 * pushed into them, and the summary takes its names from there. The two line editors exist only
 * once the form is ready; the preview, the body and the draft read their lines from them.
 */
import { actionButton, serveActions } from '../../components/actions.ts';
import { type Choice, choicesOf, chooseAdded, findAmong, offered, recordChoice } from '../../components/choices.ts';
import type { LineEditor } from '../../components/line-editor.ts';
import {
  type ChangeEnds,
  heldBody,
  keepOperation,
  namesIn,
  operationField,
  reviewedOperationForm,
} from '../../components/operations/operation-form.ts';
import { servicePrice } from '../../components/operations/work-lines.ts';
import type { Dialog, Page } from '../../components/page.ts';
import type { Permits } from '../../components/permissions.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase, tell } from '../../core/phrases.ts';
import { fmt, html, isOffline, safeHtml } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { type FindChoices, offerChoices } from '../../services/dialogs/narrow-choices.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import { tradesIn } from '../../services/session/enabled-modules.ts';
import { pageMoney } from '../../shared/money.ts';
import { readStaff } from '../calendar/booking-row.ts';
import { assetEditor } from './asset-editor.ts';
import { assetChoice, assetChoices, readAsset, type WorkOrder } from './rows.ts';
import { EMPTY, editLines, LABOUR, lineAgain, linesField, netOf, type OrderLine, PARTS } from './work-order-lines.ts';

/**
 * Quantity and amounts travel as decimal text, so no floating-point rounding touches them on the
 * way.
 */
type SentLine = { readonly quantity: string; readonly unit_price: string; readonly discount: string };
type Part = SentLine & { readonly product_id: string };
type Labour = SentLine & { readonly service_id: string };

type WorkOrderBody = {
  /**
   * The work order always names an asset; the technician is left out when nobody is chosen.
   */
  readonly asset_id: string;
  readonly title: string;
  readonly staff_id?: string;
  readonly parts: readonly Part[];
  readonly labour: readonly Labour[];
  /**
   * Sent together with the reason, and only when an order is replaced.
   */
  readonly replaces_card_id?: string;
  readonly correction_reason?: string;
};

/**
 * With nothing given the form starts a new order. A replaced order also supplies the asset, unless
 * the caller names another.
 */
interface Beginning extends Pick<ChangeEnds, 'kept'> {
  readonly assetId?: string;
  /** An order that is over, and whose work is done or billed by other terms. */
  readonly replaced?: WorkOrder;
}

/** Estimates work on a customer's asset. These terms stay as they are saved. */
export async function workEditor(
  page: Page,
  may: Permits,
  saved: () => unknown,
  { replaced, assetId = replaced?.asset_id, kept }: Beginning = {},
): Promise<void> {
  const dialog = page.dialog();
  // Each replaced order has its own key, so an order with the id w1 uses workshop-create:w1 and
  // its held body is not taken for that of a new order.
  const key = replaced ? `workshop-create:${replaced.id}` : 'workshop-create';
  const held = heldBody<WorkOrderBody>(key);
  const path = '/job-cards';
  // Both are assigned in `ready`. The callback below reads them when it is called, so it must not
  // run before the form is ready.
  let labour: LineEditor<OrderLine>;
  let parts: LineEditor<OrderLine>;
  const draft = await keepOperation<KeptLine>({ key, path, of: assetId && `${key}:${assetId}` }, () => [
    ...labour.all().map((line) => ({ ...line, isLabour: true })),
    ...parts.all().map((line) => ({ ...line, isLabour: false })),
  ]);
  // Kept lines that the role may not see are dropped here, before the permission checks. Lines of
  // a held body or of a replaced order are not filtered, so those checks refuse them instead.
  const mayKeep = ({ isLabour }: KeptLine) => may(isLabour ? 'service.view' : 'inventory.view');
  const first = firstLines(held, draft.before?.lines.filter(mayKeep), replaced);
  // Its lines would be lost without a word.
  needPermission(may, 'inventory.view', first.parts.length > 0);
  needPermission(may, 'service.view', first.labour.length > 0);
  // A list that the role may not see, or whose module is off, is empty rather than an error. The
  // products are copied because `findPart` adds to them. Without the right to manage staff, only
  // the technician of the replaced order is offered.
  const [services, products, staff, assets] = await Promise.all([
    may('service.view') && tradesIn('services') ? choicesOf(dialog, 'services') : [],
    may('inventory.view') && tradesIn('inventory') ? choicesOf(dialog, 'products').then((all) => [...all]) : [],
    may('staff.manage') ? dialog.get('/staff').then(readStaff) : technicianOf(replaced),
    dialog.get('/vehicles?limit=50').then(assetChoices),
  ]);
  // Starting lines count too: an order with old lines can still be replaced when both lists are
  // empty.
  const hasNothing = services.length + products.length + first.parts.length + first.labour.length === 0;
  if (hasNothing) throw new Error('Create an actual service or stocked part first.');
  // Runs before the form is built, so that the part lines find their products in the list. A kept
  // line may have no item yet and is skipped.
  await Promise.all(first.parts.map(({ item }) => item && findPart(dialog, item, products)));
  const typed = draft.before?.fields.find(({ name }) => name === 'asset_id')?.value;
  // The asset of a held body comes first, then the one chosen in the draft. An empty choice in
  // either falls through to the asset that the caller gave, which `??` alone would not do.
  const asset = await findAsset(dialog, (held?.asset_id ?? typed) || assetId, assets);
  const list = recordChoice('asset_id', 'Customer asset', assets, {
    none: 'Choose customer asset',
    isRequired: true,
    saved: { id: asset },
  });
  // What is added without a connection can be chosen once the server has it.
  const addsAsset = may('asset.manage', 'customer.view') && !isOffline();
  const addAsset = addsAsset ? actionButton('new-asset', 'Add customer asset', { icon: 'plus' }) : '';
  const currency = summaryCurrency() ?? '';

  return reviewedOperationForm<WorkOrderBody>(dialog, {
    title: replaced ? 'Replace workshop work order' : 'New workshop work order',
    key,
    path,
    draft,
    fields: html`<div class="grid2">
        <div class="field-row field-row--wraps">${safeHtml(list + addAsset)}</div>
        ${safeHtml(operationField('Work order title', html`<input name="title" required maxlength="200" dir="auto" autocomplete="off" value="${replaced?.title ?? ''}">`))}
        ${safeHtml(recordChoice('staff_id', 'Technician', staff, { none: 'Unassigned', saved: { id: replaced?.staff_id, name: replaced?.staff_name } }))}
      </div>
      ${safeHtml(linesField(LABOUR, services.length === 0))}
      ${safeHtml(linesField(PARTS, products.length === 0))}
      <p><output data-net></output></p>`,
    ...(replaced && { reason: { label: 'Correction reason', refusal: 'Give a reason' } }),
    note: html`<p class="note">${inMarkup('Save an estimate. Approval and completion do not post. Parts are issued only when a separately reviewed invoice posts. No reservation, WIP or warranty charge is calculated.')}</p>`,
    ready(form) {
      const field = part<HTMLSelectElement>(form, '[name="asset_id"]');
      offerChoices(field, offered(assets), findAssets(dialog, assets));
      serveActions(dialog, form, {
        'new-asset': () => assetEditor(dialog, (answer) => chooseAdded(field, assets, assetChoice(readAsset(answer)))),
      });
      // The starting lines go in here, after the markup of both line fields stands in the form.
      labour = editLines(form, LABOUR, first.labour, { items: services, priceOf: servicePrice });
      parts = editLines(form, PARTS, first.parts, {
        items: products,
        find: findAmong(dialog, 'products', products),
        priceOf: (product) => String(product?.selling_price_exact ?? ''),
      });
      // A form without lines begins with one empty line, of labour if there are services and
      // otherwise of parts. The focus stays where it is.
      if (first.labour.length + first.parts.length === 0) {
        (services.length > 0 ? labour : parts).add(EMPTY, { keepsFocus: true });
      }
    },
    preview(form) {
      // Unfinished lines count as zero, so the total can be shown while somebody types: nets of
      // 5000, an unfinished line and 2500 give 7500 in minor units.
      const net = [...labour.all(), ...parts.all()].reduce((sum, line) => sum + netOf(line), 0n);
      tell(part(form, '[data-net]'), ['Order net {amount}', { amount: fmt.money(pageMoney().format(net)) }]);
      return true;
    },
    body(typed, reason) {
      const technician = String(typed.get('staff_id') ?? '');
      // Both editors must pass their checks before their lines are read, because `netOf` hides a
      // bad amount and `sentLine` passes price and discount on as typed.
      labour.check();
      parts.check();
      const body = {
        asset_id: String(typed.get('asset_id')),
        title: String(typed.get('title')).trim(),
        ...(technician && { staff_id: technician }),
        parts: parts.all().map((line) => ({ ...sentLine(line), product_id: line.item })),
        labour: labour.all().map((line) => ({ ...sentLine(line), service_id: line.item })),
        ...(replaced && { replaces_card_id: replaced.id, correction_reason: reason }),
      };
      // The checks look at single lines and find nothing wrong in an empty list, so an order
      // without any line is refused here.
      if (body.parts.length + body.labour.length === 0) throw new Error('Add at least one labour or part line.');
      return body;
    },
    describe: (body) => [
      `${body.title} · ${namesIn(assets)(body.asset_id)}`,
      ...body.labour.map((line) => phraseOf(namesIn(services)(line.service_id), line, currency)),
      ...body.parts.map((line) => phraseOf(namesIn(products)(line.product_id), line, currency)),
      'Save immutable estimate terms. No invoice, payment or stock movement.',
    ],
    saved,
    kept,
  });
}

type KeptLine = OrderLine & { readonly isLabour: boolean };

/** The lines that were sent and may be saved, or were interrupted, or else those of the order that is replaced. */
function firstLines(
  held: WorkOrderBody | undefined,
  kept: readonly KeptLine[] | undefined,
  replaced: WorkOrder | undefined,
) {
  // A sent body holds ids but no names. The names stay empty and the choices have to supply them.
  if (held) {
    return {
      parts: held.parts.map(({ product_id: item, ...line }) => ({ item, name: '', ...line })),
      labour: held.labour.map(({ service_id: item, ...line }) => ({ item, name: '', ...line })),
    };
  }
  if (kept) {
    // The draft is one flat list. It is split by the flag, which is then taken off, so that the
    // editors get plain order lines in their old order.
    const of = (isLabour: boolean) =>
      kept.filter((line) => line.isLabour === isLabour).map(({ isLabour: _, ...line }) => line);
    return { parts: of(false), labour: of(true) };
  }
  // Without a replaced order the default gives two empty lists.
  const again = (lines: WorkOrder['terms']['parts'] = []) =>
    lines.map((line) => lineAgain(line, replaced?.currency ?? ''));
  return { parts: again(replaced?.terms.parts), labour: again(replaced?.terms.labour) };
}

function needPermission(may: Permits, permission: string, isNeeded: boolean): void {
  if (!isNeeded || may(permission)) return;
  throw new Error(
    permission === 'inventory.view'
      ? 'This work order has parts, and your role may not see the stock ("inventory.view"). Somebody else has to replace it.'
      : 'This work order has labour, and your role may not see the services ("service.view"). Somebody else has to replace it.',
  );
}

/** Who can't choose a technician leaves the one who was chosen before. */
const technicianOf = (replaced: WorkOrder | undefined): Choice[] =>
  replaced?.staff_id ? [{ id: replaced.staff_id, name: replaced.staff_name ?? '—' }] : [];

/** The lists of a large shop end before some of its goods. */
async function findPart(dialog: Dialog, id: string, products: Choice[]): Promise<void> {
  // Only a product missing from the loaded list costs a request.
  if (products.some((product) => product.id === id)) return;
  // What has been deleted keeps the name that the order knows.
  const product = fieldsOf(await dialog.get(`/products/${encodeURIComponent(id)}`).catch(() => undefined));
  // A failed request or an answer without a name adds nothing, and the form opens all the same.
  if (product.name) products.push({ ...product, id, name: String(product.name) });
}

/** The asset that the form begins with, once it stands among the choices. An archived one takes no new work. */
async function findAsset(dialog: Dialog, id: string | undefined, assets: Choice[]): Promise<string | undefined> {
  if (!id) return undefined;
  const known = assets.find((asset) => asset.id === id);
  // Unlike in `findPart`, a failed request is not caught here: it ends the opening of the form.
  const asset = known ?? assetChoice(readAsset(await dialog.get(`/vehicles/${encodeURIComponent(id)}`)));
  // The form still opens after this warning, but with no asset chosen, and the field is required.
  if (!asset.active) {
    dialog.toast('Choose an active customer asset.', 'warn');
    return undefined;
  }
  // Pushed before the form builds its choices, since the id returned here has to stand among them.
  if (!known) assets.push(asset);
  return id;
}

/** A workshop may know thousands of cars. */
const findAssets =
  (dialog: Dialog, known: Choice[]): FindChoices =>
  async (typed) => {
    const found = assetChoices(await dialog.get(`/vehicles?limit=50&q=${encodeURIComponent(typed)}`));
    // Matches join the shared list once per id, so that the summary can name an asset found by
    // searching. Only the matches of this text are offered back.
    known.push(...found.filter(({ id }) => !known.some((one) => one.id === id)));
    return offered(found);
  };

/**
 * Drops the item and its name; the caller adds the id under the field that fits the kind of line.
 */
const sentLine = ({ quantity, unit_price, discount }: OrderLine): SentLine => ({
  quantity: saleQuantity(quantity),
  unit_price,
  discount,
});

/**
 * Two of an item Filter at 10.00 in EUR without discount reads: Filter · 2 × EUR 10.00 · discount
 * 0.
 */
const phraseOf = (name: string, { quantity, unit_price, discount }: SentLine, currency: string): Phrase => [
  '{item} · {quantity} × {price} · discount {discount}',
  { item: name, quantity, price: `${currency} ${unit_price}`, discount },
];
