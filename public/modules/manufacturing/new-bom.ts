/*
 * Builds the form for a new bill of materials and sends it to /boms as version 1, active and
 * without operations. Products, a held request and a kept draft are obtained before the form
 * opens, because its fields and lines are filled from them. `ready` then creates the line editor,
 * and `request` reads from it, so it must run later. componentsOf checks the lines and gives them
 * the shape the body needs.
 */
import { type Choice, choicesOf, findAmong, offered, recordChoice } from '../../components/choices.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import type { Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { fieldsOf, sameId } from '../../services/answers/answer-reading.ts';
import { offerChoices } from '../../services/dialogs/narrow-choices.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { isPositiveDecimal } from '../../services/exact-input.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import { issueMethods } from './bom-review.ts';

interface Line {
  component_product_id: string;
  quantity: string;
  scrap_percent: string;
  issue_method: string;
}

/**
 * Keeps the lines as the editor holds them beside the body, so that a held request can fill the
 * editor again; those in the body are already reshaped.
 */
interface BomRequest extends ReviewedRequest {
  readonly lines: readonly Line[];
}

/**
 * Serves both as the first line of an empty form and as what the add button appends.
 */
const NEW_LINE: Line = { component_product_id: '', quantity: '', scrap_percent: '0', issue_method: 'manual' };

/** Says what one batch of a product is made of. It is in force at once. */
export async function newBom(page: Page, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const products = [...(await choicesOf(dialog, 'products'))];
  const held = heldRecord<BomRequest>('bom');
  const none = 'Choose a product';
  const find = findAmong(dialog, 'products', products, { textOf });
  // Assigned in `ready`; the callbacks that read it, for the kept draft and in `request`, must not
  // run before that.
  let lines: LineEditor<Line>;
  const draft = await keepForm<Line>('bom-form', { isSent: held.intent !== null, lines: () => lines.all() });
  // The dialog may have gone while the products and the draft were awaited.
  dialog.assertActive();

  openHeldForm<BomRequest>(dialog, held, {
    title: 'New bill of materials',
    fields: html`${safeHtml(recordChoice('product_id', 'Finished product', products, { none, isRequired: true, isPart: true, textOf }))}
      <div class="grid2">
        <label class="f">${inMarkup('Code')}<input name="code" required maxlength="40" autocomplete="off" dir="ltr" placeholder="BOM-001"></label>
        <label class="f">${inMarkup('Batch makes (units)')}<input name="batch_size" required inputmode="decimal" autocomplete="off" dir="ltr" value="1"></label>
      </div>
      <h3>${inMarkup('Components for one batch')}</h3>
      <div data-lines></div>
      <button type="button" class="btn" data-add>${inMarkup('Add component')}</button>`,
    draft,
    texts: {
      send: 'Save BOM',
      retry: 'Retry same BOM',
      unconfirmed: 'The saved bill of materials was not confirmed. Retry this same one; do not enter it again.',
    },
    ready(form) {
      const made = part<HTMLSelectElement>(form, '[name="product_id"]');
      offerChoices(made, offered(products, { textOf }), find);
      // The lines of a held request take precedence, then those of the kept draft, then one empty
      // line.
      lines = lineEditor<Line>(part(form, '[data-lines]'), {
        columns: [
          {
            label: 'Component',
            field: 'component_product_id',
            // The blank entry gives a new line something to show before a component is chosen;
            // componentsOf refuses a line left that way.
            choices: () => [['', say(none)], ...offered(products, { textOf })],
            find,
          },
          { label: 'Quantity', field: 'quantity' },
          { label: 'Scrap percent', field: 'scrap_percent' },
          { label: 'Issue method', field: 'issue_method', choices: issueMethods },
        ],
        lines: held.intent?.lines ?? draft.before?.lines ?? [NEW_LINE],
        remove: 'Remove component',
      });
      part(form, '[data-add]').addEventListener('click', () => lines.add(NEW_LINE));
    },
    request(fields) {
      const typed = (name: string) => String(fields.get(name) ?? '').trim();
      const product = typed('product_id');
      // Tested before componentsOf, which compares the components with this product.
      if (!product) throw new WrongField('product_id', 'Choose the finished product');
      return {
        path: '/boms',
        lines: lines.all(),
        body: {
          id: newDocumentId(),
          product_id: product,
          code: typed('code'),
          version: 1,
          batch_size: typed('batch_size'),
          status: 'active',
          lines: componentsOf(lines.all(), product),
          operations: [],
        },
      };
    },
    // The answer counts when it bears the id made for this request.
    accepts: (answer, { body }) => sameId(fieldsOf(answer).id, body.id),
    saved: () => ({ notice: 'BOM saved', after: changed }),
  });
}

const textOf = ({ name, sku }: Choice): string => (sku ? `${name} (${sku})` : name);

function componentsOf(lines: readonly Line[], product: string) {
  const isComplete = ({ component_product_id: id, quantity }: Line) => id !== '' && isPositiveDecimal(quantity);
  // `every` is true for an empty list, so having no lines needs its own test.
  if (lines.length === 0 || !lines.every(isComplete)) {
    throw new Error('Every component needs a product and a quantity above zero');
  }
  // With product 'p1' and components 'p2' and 'p1', the second one is caught here.
  if (lines.some(({ component_product_id: id }) => id === product)) {
    throw new Error('A product cannot be made from itself.');
  }
  // Line numbers follow the order in the editor and start at 1. A scrap percent left blank becomes
  // '0'.
  return lines.map(({ component_product_id, quantity, scrap_percent, issue_method }, at) => ({
    line_no: at + 1,
    component_product_id,
    quantity: quantity.trim(),
    scrap_percent: scrap_percent.trim() || '0',
    issue_method,
  }));
}
