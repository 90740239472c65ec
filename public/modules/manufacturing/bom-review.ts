/*
 * Runs the review of one version of a bill of materials: saving it as a new revision, changing a
 * draft, or activating it. The version is read anew when the form is prepared and compared with
 * what the person chose; then the form is drawn, with one line editor for components and one for
 * routing. On sending, the typed values and the lines of both editors become one request body,
 * while an activation sends only the expected revision. Rates are minor units in the data and
 * amounts in the form, so they are converted once on the way in and once on the way out.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { type Choice, choicesOf, findAmong, offered } from '../../components/choices.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import type { Modal } from '../../core/modal.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import type { Fields } from '../../services/answers/answer-reading.ts';
import { isPositiveDecimal, moneyString } from '../../services/exact-input.ts';
import { openReviewedSubmission, type ReviewDraft } from '../../services/reviews/reviewed-submission.ts';
import { pageMoney } from '../../shared/money.ts';
import { type Bom, type BomComponent, type BomOperation, readBom } from './bom.ts';

/** Which version of a bill of materials the person chose, and what they want of it. */
export interface BomDraft extends ReviewDraft {
  /**
   * Picks the texts and the expected status from `ACTIONS`, and is part of the operation name, so
   * each has its own.
   */
  action: 'bomrevision' | 'bomedit' | 'bomactivate';
  bom_id: string;
  /** As the person saw it. */
  bom_code: string;
  /**
   * Rates are shown and read in this currency; the bill itself isn't asked for one.
   */
  currency: string;
}

/**
 * What differs between the actions in words and outcome. `effect` is told in the question before
 * sending, `status` is compared with the answer after it.
 */
interface Action {
  readonly title: string;
  readonly send: string;
  readonly question: string;
  readonly effect: string;
  readonly confirm: string;
  /** In which status the version stands afterwards. */
  readonly status: string;
}

const CONTENT =
  'Review exact components, routing rates and effective dates. Saving posts nothing; activation is separate.';

/**
 * Keyed by the action type, so an action added to `BomDraft` doesn't compile until it has its
 * entry here.
 */
const ACTIONS: Readonly<Record<BomDraft['action'], Action>> = {
  bomrevision: {
    title: 'Review new BOM revision',
    send: 'Review draft revision',
    question: 'Create this draft BOM revision?',
    effect: CONTENT,
    confirm: 'Save draft',
    status: 'draft',
  },
  bomedit: {
    title: 'Edit draft BOM',
    send: 'Review draft changes',
    question: 'Save these draft BOM changes?',
    effect: CONTENT,
    confirm: 'Save draft',
    status: 'draft',
  },
  bomactivate: {
    title: 'Review BOM activation',
    send: 'Review activation',
    question: 'Activate this BOM version?',
    effect: 'Replace the active version immediately. Existing orders retain their source.',
    confirm: 'Activate BOM',
    status: 'active',
  },
};

/** Saves a new version of a bill of materials, changes a draft, or puts it in force. */
export const reviewBom = (given: BomDraft, parentActive: () => boolean, onDone: () => unknown): Promise<Modal> =>
  openReviewedSubmission<BomDraft>({
    draft: given,
    kind: `bom-review:${given.action}:${given.bom_id}`,
    operation: `manufacturing.${given.action}`,
    parentActive,
    // Loads what the form needs and returns its description. `sent` holds the body of an earlier
    // attempt, if there was one, and its lines then take the place of those just read.
    async prepare({ draft, sent, get }) {
      const { action, currency } = draft;
      const { title, send, question, effect, confirm, status } = ACTIONS[action];
      const { bom, revision, lines, operations } = readBom(await get(`/boms/${draft.bom_id}`));
      // The id alone doesn't settle it: the code must still be the one the person saw, or they
      // would approve another bill than they meant.
      if (bom.code !== draft.bom_code) throw new Error('Actual BOM identity changed.');
      // A revision can start from a version in any status, as it is saved apart; editing and
      // activating need a draft.
      if (action !== 'bomrevision' && bom.status !== 'draft') {
        throw new Error('Only an unused draft BOM can edit or activate.');
      }
      // The product itself is taken out, so that it isn't offered as its own component.
      const products = (await choicesOf({ get }, 'products')).filter(({ id }) => id !== bom.product_id);
      const path = `/boms/${bom.id}`;
      const isActivation = action === 'bomactivate';
      // Both editors are set in `ready`, when the form is in the page, and read in `request`. They
      // are declared here so that the two functions share them.
      let components: LineEditor<BomComponent>;
      let routing: LineEditor<BomOperation>;

      return {
        title,
        terms: html`<p>${ownText(`${bom.code} v${bom.version}`)} · ${inMarkup(bom.status)}</p>
          <p class="muted">Existing production orders keep their original version and requirements. Revision saves as draft and posts no stock, WIP or cash. Activation replaces the active version immediately and requires an effective version for today.</p>`,
        fields: html`<fieldset class="dialog" ${safeHtml(isActivation ? 'disabled' : '')}>
          <div class="fields">${safeHtml(headerFields(bom))}</div>
          <div data-components></div>
          <div><button type="button" class="btn" data-add>${inMarkup('Add component')}</button></div>
          <div data-routing></div>
        </fieldset>`,
        texts: {
          send,
          retry: 'Retry same BOM action',
          offline: 'Reconnect before confirming this BOM action.',
          held: 'Retry the same BOM action.',
          unconfirmed: 'BOM result is unconfirmed. Keep the original request.',
        },
        ...(action !== 'bomedit' && { key: 'bom-review-' }),
        // Nobody types a whole list of components again because of one of them.
        endsWithRefusal: isActivation,
        // Fills the empty places of the form. The components come from the sent lines if there are
        // any, otherwise from the bill.
        ready(form) {
          components = lineEditor(part(form, '[data-components]'), {
            columns: [
              {
                label: 'Actual component',
                field: 'component_product_id',
                choices: (line) => componentsFor(line, products),
                find: findAmong({ get }, 'products', products),
              },
              { label: 'Quantity', field: 'quantity' },
              { label: 'Scrap percent', field: 'scrap_percent' },
              { label: 'Issue method', field: 'issue_method', choices: issueMethods },
              // Only where the list has operations that can be chosen.
              ...(operations.length > 0
                ? [{ label: 'Routing operation (optional)', field: 'operation_no' } as const]
                : []),
            ],
            lines: sent?.lines ? (sent.lines as Fields[]).map(lineAgain) : lines,
            remove: 'Remove component',
          });
          // Here no operation can be added; only times and rates can be changed. What was sent
          // before is laid over the operation at the same position, so the order must stay as
          // read. The name comes from the bill, because it isn't sent. The merge happens before
          // `ratesShown`, since both sources hold rates in minor units.
          routing = lineEditor(part(form, '[data-routing]'), {
            columns: [
              { label: 'Routing operation', isText: true, show: ({ name }) => name },
              { label: 'Setup minutes', field: 'setup_minutes' },
              { label: 'Run minutes per unit', field: 'run_minutes_per_unit' },
              { label: ['Labour rate ({currency})', { currency }], field: 'labor_rate_minor' },
              { label: ['Machine rate ({currency})', { currency }], field: 'machine_rate_minor' },
              { label: ['Overhead rate ({currency})', { currency }], field: 'overhead_rate_minor' },
            ],
            lines: operations.map((operation, at) =>
              ratesShown({ ...operation, ...sentAt(sent?.operations, at) }, currency),
            ),
          });
          // A bill without operations shows no empty routing table; the column for the operation
          // is left out above for the same reason.
          part(form, '[data-routing]').hidden = operations.length === 0;
          part(form, '[data-add]').addEventListener('click', () => components.add(NEW_LINE));
        },
        // Builds the request from the form's fields and the two editors. An error thrown by
        // `sentLine` stops it before there is a body.
        request(fields) {
          // Returns before any field is read: the fieldset is disabled for an activation, and
          // disabled fields are absent from form data.
          if (isActivation) return { path: `${path}/activate`, body: { expected_revision: revision } };
          // A missing field becomes '', so each of the four names below is in the body even when
          // nothing was typed.
          const typed = (name: string) => String(fields.get(name) ?? '').trim();
          // The only optional date: left empty, it is omitted from the body and not sent as ''.
          const until = typed('effective_to');
          // `expected_revision` is the revision that was read along with the bill, so the request
          // says which state the changes were made from.
          const body = {
            expected_revision: revision,
            ...Object.fromEntries(
              ['batch_size', 'yield_factor', 'scrap_percent', 'effective_from'].map((name) => [name, typed(name)]),
            ),
            ...(until && { effective_to: until }),
            lines: components.all().map(sentLine),
            operations: routing.all().map((operation) => sentOperation(operation, currency)),
          };
          // An edit replaces the draft at its own address; a revision is posted under the version
          // it was made from.
          return action === 'bomedit' ? { method: 'PUT', path, body } : { path: `${path}/revisions`, body };
        },
        question: () => ({
          title: question,
          message: `${bom.code} v${bom.version} · ${say(effect)}`,
          confirmText: confirm,
        }),
        // The answer counts as success only if it names a bill of the same product and code in the
        // status the action leads to, so 'active' after an activation and 'draft' otherwise. The
        // id must be there but isn't compared.
        accepts: (answer) =>
          isRecord(answer) &&
          isRecord(answer.bom) &&
          Boolean(answer.bom.id) &&
          answer.bom.product_id === bom.product_id &&
          answer.bom.code === bom.code &&
          answer.bom.status === status,
        saved: () => ({ notice: 'BOM saved', after: onDone }),
      };
    },
  });

const headerFields = (bom: Bom) =>
  html`<label class="f">${inMarkup('Batch quantity')}<input name="batch_size" inputmode="decimal" required value="${bom.batch_size}"></label>
    <label class="f">${inMarkup('Yield factor')}<input name="yield_factor" inputmode="decimal" value="${bom.yield_factor}"></label>
    <label class="f">${inMarkup('Scrap percent')}<input name="scrap_percent" inputmode="decimal" value="${bom.scrap_percent}"></label>
    <label class="f">${inMarkup('Effective from')}<input type="date" name="effective_from" value="${bom.effective_from}"></label>
    <label class="f">${inMarkup('Effective until (optional)')}<input type="date" name="effective_to" value="${bom.effective_to}"></label>`;

/**
 * The saved component goes along with its id and name, for a line may hold a product that isn't
 * among those loaded. The empty choice comes first, and `sentLine` refuses it.
 */
const componentsFor = ({ component_product_id: id, name }: BomComponent, products: readonly Choice[]) => [
  ['', say('Choose actual product')] as const,
  ...offered(products, { saved: { id, name } }),
];

export const issueMethods = () => [
  ['manual', say('Manual')] as const,
  ['backflush', say('Automatic, on completion')] as const,
];

/**
 * The state of an added line. Product and quantity start empty and must be filled before sending;
 * the empty operation means that none is chosen.
 */
const NEW_LINE: BomComponent = {
  component_product_id: '',
  name: '',
  quantity: '',
  scrap_percent: '0',
  issue_method: 'manual',
  operation_no: '',
};

/** What the server could only refuse is said here, where it can be corrected. */
function sentLine({ component_product_id, quantity, scrap_percent, issue_method, operation_no }: BomComponent) {
  // Stops at the first incomplete line, and the message covers both cases. A quantity of '0' fails
  // just as an empty one does.
  if (!component_product_id || !isPositiveDecimal(quantity)) {
    throw new Error('Every component needs a product and a quantity above zero');
  }
  return {
    component_product_id,
    quantity,
    scrap_percent,
    issue_method,
    // What is no number goes as it was typed, and is refused: as a number it would be none at all.
    ...(operation_no && { operation_no: Number.isNaN(Number(operation_no)) ? operation_no : Number(operation_no) }),
  };
}

/**
 * Turns a sent line back into one for the editor. `NEW_LINE` supplies what wasn't sent, such as
 * the name, and the operation becomes text again: 10 is '10', and a missing one is ''.
 */
const lineAgain = (line: Fields): BomComponent => ({
  ...NEW_LINE,
  ...line,
  operation_no: String(line.operation_no ?? ''),
});

/**
 * Both conversions go through this list, so that a rate shown as an amount is also sent back in
 * minor units.
 */
const RATES = ['labor_rate_minor', 'machine_rate_minor', 'overhead_rate_minor'] as const;

/**
 * Without an earlier attempt it gives an empty object, which changes nothing when spread over the
 * operation.
 */
const sentAt = (operations: unknown, at: number): object => (Array.isArray(operations) ? operations[at] : {});

/** People read and type rates as amounts. */
function ratesShown(operation: BomOperation, currency: string): BomOperation {
  // Returns a copy with the three rates replaced and leaves the operation as it was read. The
  // result is for the editor: formatting it a second time would take an amount for minor units.
  const shown = RATES.map((name) => [name, pageMoney().format(operation[name], currency)]);
  return { ...operation, ...Object.fromEntries(shown) };
}

/**
 * The way back from `ratesShown`. The name is left out, and the operation is identified by its
 * number and work centre.
 */
function sentOperation(operation: BomOperation, currency: string) {
  const { operation_no, work_center_id, setup_minutes, run_minutes_per_unit } = operation;
  // The typed amount is first brought to plain form by `moneyString`, then converted for the
  // currency: with two decimals, 12.50 becomes '1250'. It is sent as text.
  const minor = (amount: string) => String(pageMoney().toMinorExact(moneyString(amount, { currency }), currency));
  const rates = RATES.map((name) => [name, minor(operation[name])]);
  return { operation_no, work_center_id, setup_minutes, run_minutes_per_unit, ...Object.fromEntries(rates) };
}
