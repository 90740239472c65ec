/*
 * Builds the form that issues a material to a production order and sends it to the order's
 * material-issue path. The order is read afresh, a component and a quantity are proposed, and
 * bindProductionCommand gets the fields, the request body and the closing message. An instruction
 * sets the proposal to its own component and quantity and leaves out the fields for excess.
 */
import type { Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import { checked } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { productionInputQuantity, remainingProductionQuantity } from '../../services/manufacturing-values.ts';
import { CAN_BE_ASKED } from '../../services/reviews/count-question.ts';
import { costText, type Material, readOrderDetail } from './order-row.ts';
import { bindProductionCommand, type ProductionCommandDraft, productionCurrency } from './production-form.ts';

/** Takes material out of the stock and into the work. More than the bill of materials says needs a reason. */
export async function issueMaterial(
  page: Page,
  id: string,
  changed: () => unknown,
  instruction?: ProductionCommandDraft,
): Promise<void> {
  const path = `/production-orders/${encodeURIComponent(id)}`;
  const { order, materials } = readOrderDetail(await page.get(path), id);
  const leftOf = ({ required, issued }: Material) => remainingProductionQuantity(required, issued);
  // Without an instruction the id sought is undefined and nothing is found, which leaves the
  // proposal to the lines below.
  const meant = materials.find((one) => one.id === instruction?.product_id);
  if (instruction && !meant) throw new Error('Reviewed product is no longer a component of this order.');
  // Goes to the first component that still lacks something: with 10 of 10 issued of one and 4 of
  // 10 of the next, the second is proposed with 6. When nothing is left to issue the first one
  // stands, and an order without materials yields undefined.
  const first = meant ?? materials.find((one) => leftOf(one) !== '0') ?? materials[0];
  const quantity = instruction ? instruction.quantity : first && leftOf(first);

  const options = materials.map((one) => {
    const { name, required, issued } = one;
    const text = say(['{name} — needs {required}, issued {issued}', { name, required, issued }]);
    // Compared as objects, so a single option is marked.
    return html`<option value="${one.id}" dir="auto" data-no-i18n ${safeHtml(one === first ? 'selected' : '')}>${text}</option>`;
  });
  await bindProductionCommand(page, {
    path: `${path}/material-issue`,
    title: ['Issue material to {order}', { order: order.order_no }],
    send: 'Issue',
    summary: 'Issue materials at their recorded stock cost',
    fields: html`${safeHtml(dayField('Issue date', instruction))}
      <label class="f">${inMarkup('Component')}<select name="product_id" required>${safeHtml(options.join(''))}</select></label>
      <label class="f">${inMarkup('Quantity')}<input name="quantity" required inputmode="decimal" autocomplete="off" dir="ltr" value="${quantity}" autofocus></label>
      <p class="muted">${inMarkup("Costed from the component's own stock, as a sale would be.")}</p>
      ${safeHtml(instruction ? '' : EXCESS())}`,
    ready(form) {
      // Choosing another component overwrites the quantity, as the old figure belonged to another
      // material.
      const chosen = part<HTMLSelectElement>(form, '[name="product_id"]');
      chosen.addEventListener('change', () => {
        const material = materials.find((one) => one.id === chosen.value);
        if (material) part<HTMLInputElement>(form, '[name="quantity"]').value = leftOf(material);
      });
    },
    bodyOf(typed) {
      // Spread into the body when the box is ticked. An unticked box is not part of a form's data,
      // and then none of these three fields is sent.
      const excess = {
        allow_over_issue: true,
        variance_treatment: 'wip',
        variance_reason: typed('variance_reason'),
      };
      return {
        product_id: typed('product_id'),
        quantity: checked('quantity', () => productionInputQuantity(typed('quantity'), 4)),
        currency: productionCurrency(),
        ...(typed('excess') && excess),
        issue_date: typed('day'),
        ...CAN_BE_ASKED,
      };
    },
    // The cost is taken from the answer; this form does not work one out.
    saved: ({ total_cost_minor: cost }): Phrase => [
      'Issued, costing {amount}',
      { amount: costText(cost, productionCurrency()) },
    ],
    instruction,
    changed,
  });
}

/** Work is often written down on the morning after. */
export const dayField = (label: string, instruction?: ProductionCommandDraft): string =>
  html`<label class="f">${inMarkup(label)}<input type="date" name="day" required value="${String(instruction ? (instruction.date ?? '') : fiscalToday())}"></label>`;

/**
 * A function and not a ready text, so that its words are looked up when the form is built and not
 * when the module loads.
 */
const EXCESS = () =>
  html`<label class="check"><input type="checkbox" name="excess">${inMarkup('Explicitly book above-BOM consumption to configured WIP')}</label>
    <label class="f">${inMarkup('Material variance reason')}<input name="variance_reason" maxlength="1000" autocomplete="off" dir="auto" placeholder="${say('Required for approved over-consumption')}"></label>`;
