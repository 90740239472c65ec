/*
 * Builds the form for a production order from three answers fetched together: the bills, the count
 * of orders and the places. With an instruction, its bill, product and place must still be there
 * before the form opens, and they are proposed; without one, the first active bill and today's
 * date are. The body is put together from the typed fields through bindProductionCommand.
 */
import { type Choice, recordChoice } from '../../components/choices.ts';
import type { Page } from '../../components/page.ts';
import { inMarkup } from '../../core/phrases.ts';
import { checked } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { isPositiveDecimal } from '../../services/exact-input.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { followDay } from '../../services/forms/date-fields.ts';
import { locationFieldRows } from '../../services/location-field.ts';
import { productionInputQuantity } from '../../services/manufacturing-values.ts';
import { validators } from '../../services/response-validators.ts';
import { activeBoms } from './bom-row.ts';
import { bindProductionCommand, type ProductionCommandDraft, productionCurrency } from './production-form.ts';

/** Plans an order: what is to be made, how much of it, where and until when. Nothing moves by that. */
export async function newOrder(
  page: Page,
  changed: () => unknown,
  instruction?: ProductionCommandDraft,
): Promise<void> {
  const [given, counted, places] = await Promise.all([
    page.get('/boms'),
    page.get('/production-orders?page=1&pageSize=1'),
    page.get(instruction ? '/warehouses' : '/locations'),
  ]);
  const boms = activeBoms(given);
  // One row per page is asked for because the total alone matters. It leads to the proposed order
  // number: 7 orders give MO-0008, and 12000 give MO-12001, as padding does not shorten.
  const { total } = validators.paginated(counted, 'GET /production-orders');
  const locations = validators.array(places, 'GET /warehouses').map(fieldsOf) as Choice[];
  // Also read without an instruction; its fields are then undefined, so the quantity starts empty
  // and both days at today.
  const draft = fieldsOf(instruction);
  // The bill must be active and still make the product in the draft, not merely exist under that
  // id.
  const isThere =
    boms.some(({ id, product_id }) => id === draft.bom_id && product_id === draft.product_id) &&
    locations.some(({ id }) => id === draft.warehouse_id);
  if (instruction && !isThere) throw new Error('Reviewed BOM or location is no longer available.');

  // With no active bill and no instruction the saved id is undefined, so no bill is proposed.
  const bom = recordChoice('bom_id', 'Make (by its BOM)', boms, {
    none: 'Choose a product',
    isRequired: true,
    saved: { id: instruction ? String(draft.bom_id) : boms[0]?.id },
    textOf: ({ name, code }) => `${name} — ${code}`,
  });
  // An instruction's warehouse_id is looked for among the /warehouses; otherwise locationFieldRows
  // makes the field from /locations. Both are named warehouse_id, so bodyOf reads them alike.
  const place = instruction
    ? recordChoice('warehouse_id', 'Make at', locations, {
        none: 'Choose a location',
        isRequired: true,
        saved: { id: String(draft.warehouse_id) },
        textOf: ({ name, code }) => `${name} · ${code}`,
      })
    : locationFieldRows('make-at', 'Make at', places, { name: 'warehouse_id' });
  const day = (value: unknown) => String(value ?? fiscalToday());
  await bindProductionCommand(page, {
    path: '/production-orders',
    title: 'New production order',
    send: 'Create order',
    summary: 'Plan production without moving stock or posting WIP',
    fields: html`${safeHtml(bom)}
      <label class="f">${inMarkup('Order number')}<input name="order_no" required maxlength="40" autocomplete="off" dir="ltr" value="MO-${String(total + 1).padStart(4, '0')}"></label>
      ${safeHtml(place)}
      <label class="f">${inMarkup('Quantity to make')}<input name="planned_qty" required inputmode="decimal" autocomplete="off" dir="ltr" value="${String(draft.planned_qty ?? '')}" autofocus></label>
      <div class="grid2">
        <label class="f">${inMarkup('Start')}<input type="date" name="planned_start" required value="${day(draft.planned_start)}"></label>
        <label class="f">${inMarkup('Finish by')}<input type="date" name="planned_end" required value="${day(draft.planned_end)}"></label>
      </div>`,
    ready: (form) => followDay(form, ['planned_start', 'planned_end']),
    // The product is not a field of its own here; it is taken from the chosen bill, so that the
    // two belong together.
    bodyOf(typed) {
      const currency = productionCurrency();
      const quantity = typed('planned_qty');
      // A blank place is left out of the body and not sent as an empty text.
      const location = typed('warehouse_id');
      return {
        order_no: typed('order_no'),
        product_id: boms.find(({ id }) => id === typed('bom_id'))?.product_id,
        bom_id: typed('bom_id'),
        ...(location && { warehouse_id: location }),
        planned_qty: checked('planned_qty', () => {
          // Zero is refused here in plain words before the quantity is converted.
          if (!isPositiveDecimal(quantity)) throw new Error('Enter a quantity above zero');
          return productionInputQuantity(quantity, 4);
        }),
        planned_start: typed('planned_start'),
        planned_end: typed('planned_end'),
        currency,
      };
    },
    saved: () => 'Production order created',
    instruction,
    changed,
  });
}
