/*
 * Draws the retained working of a period and the form for its one next step. `drawWorking` puts
 * the parts in order and leaves the figures and the step to the functions it is given.
 * `accountsStep` and `taxStep` work alike: the shared step rules name what comes next, a form is
 * opened for it, fields are added that begin with what was typed before, and `ready` decides
 * whether the form may be sent. What is sent carries the digest from the drawn payload, beside the
 * review proof and the fields of that step.
 */
import { element } from '../../core/element.ts';
import { isPence } from '../../shared/uk/accounts-data.ts';
import { isProvided, nextAccountsStage, nextTaxStep, type TaxStep } from '../../shared/uk/preparation-steps.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import { exactPence } from './accounts-fields.ts';
import { inWords } from './fields.ts';
import type {
  Choices,
  Fields,
  PreparationForm,
  PreparationRecord,
  PreparationTools,
  WorkingView,
} from './preparation-tools.ts';

interface WorkingParts {
  readonly tools: PreparationTools;
  readonly draw: WorkingView;
  /** Offers the one next step. */
  drawStep(): void;
  exports(): readonly HTMLElement[];
}

/** The retained working of a period: where it stands, what is outstanding, its figures, and the one next step. */
export function drawWorking(
  parent: HTMLElement,
  record: PreparationRecord,
  { tools, draw, drawStep, exports }: WorkingParts,
): void {
  const { configured, stage, revision, current, current_error, payload } = record;
  // Without a saved draft there are no figures, so neither a step nor a download is offered.
  if (!configured) {
    tools.note(parent, 'No preparation draft is saved for this declared period.');
    return;
  }
  parent.append(element('h4', {}, `${inWords(stage)} · revision ${revision}`));
  tools.note(
    parent,
    current
      ? 'Retained source-bound accountant working. No independent approval is implied.'
      : 'Retained snapshot is stale or current figures are unavailable. Prepare a new draft before relying on it.',
  );
  if (current_error) parent.append(element('p', { class: 'uk-problem' }, current_error.message));
  // The blockers are codes put into words. An empty list, or anything that isn't a list, draws no
  // heading.
  const { blockers } = payload;
  if (Array.isArray(blockers) && blockers.length > 0) {
    const list = blockers.map((code) => element('li', {}, inWords(code)));
    parent.append(element('h4', {}, 'Outstanding review work'), element('ul', {}, ...list));
  }
  // The figures come before the step and the downloads. If the view throws at an inexact figure,
  // neither of those is drawn.
  draw(parent, record, tools);
  drawStep();
  parent.append(element('div', { class: 'toolbar' }, ...exports()));
}

/** What the form of a step is made with. */
export interface StepParts {
  readonly area: HTMLElement;
  readonly tools: PreparationTools;
  readonly context: Fields;
  /**
   * The suffix is joined to the case path. Give `unsaved` the same one, or the form won't begin
   * with its own earlier entries.
   */
  openStep(record: PreparationRecord, label: string, suffix: string): PreparationForm;
  /** What was refused or is unconfirmed of this step: the form begins with it. */
  unsaved(suffix: string): Fields;
}

const FORMATS = [
  ['json', 'Structured JSON review working'],
  ['html', 'Printable HTML review draft'],
] as const;
const SCOPES = [
  ['members', 'Private member review'],
  ['public', 'Public review copy — legal review required'],
  ['filleted', 'Filleted review copy — legal review required'],
] as const;

/** The next stage of the accounts. After the last one there is none. */
export function accountsStep(record: PreparationRecord, { tools, openStep, unsaved }: StepParts): void {
  const stage = nextAccountsStage(record.stage);
  if (!stage) return;
  const suffix = '/transitions';
  const form = openStep(record, `Record ${inWords(stage)}`, suffix);
  const typed = fieldsOf(unsaved(suffix).data);
  const proof = tools.proof(form.fields, 'Accounts stage review', typed);
  // A stage without an entry in `STAGE_FIELDS` leaves this undefined, and spreading undefined
  // below adds nothing.
  const more = STAGE_FIELDS[stage]?.(tools, form.fields, typed);
  const { package_digest } = record.payload;
  ready(form, record, () => ({ stage, package_digest, ...proof.read(), ...more?.() }));
}

type StepFields = (tools: PreparationTools, parent: HTMLElement, typed: Fields) => () => Fields;

/**
 * Each entry draws its fields at once and returns the function that reads them when the form is
 * sent.
 */
const STAGE_FIELDS: Readonly<Record<string, StepFields>> = {
  directors_approved_for_issue(tools, parent, typed) {
    const name = tools.field(parent, 'Director who actually signed', 'text', typed.director_name, true);
    name.maxLength = 200;
    const day = tools.field(parent, 'Actual signoff date', 'date', typed.signed_on, true);
    // Nothing typed before is handed to this box, unlike the two fields above: the signoff has to
    // be confirmed anew each time the form is drawn.
    const isSigned = tools.check(parent, 'Actual director signoff is retained in the referenced evidence');
    isSigned.required = true;
    return () => ({
      director_name: name.value.trim(),
      signed_on: day.value,
      actual_director_signoff: isSigned.checked,
    });
  },
  exported(tools, parent, typed) {
    const format = tools.select(parent, 'Retained export format', FORMATS, typed.export_format);
    const scope = tools.select(parent, 'Retained export scope', SCOPES, typed.export_scope);
    return () => ({ export_format: format.value, export_scope: scope.value });
  },
};

/** Says what the pence come to: whoever types pounds would post a hundredth. */
function postedPence(tools: PreparationTools, parent: HTMLElement, label: string, value: unknown): HTMLInputElement {
  const control = exactPence(tools.field(parent, label, 'text', value, true));
  const told = tools.note(parent, '');
  told.setAttribute('role', 'status');
  const tell = () => {
    // Someone who types 250 and means pounds is told an amount of two pounds fifty. Text that
    // isn't valid pence clears the sentence.
    const minor = control.value.trim();
    told.textContent = isPence(minor) ? `That is ${tools.amount(minor)}.` : '';
  };
  control.addEventListener('input', tell);
  // A value that the form begins with fires no input event, so it is told once here.
  tell();
  return control;
}

interface TaxForm {
  readonly label: string;
  readonly suffix: string;
  /**
   * Left out where the review proof is all that the step needs.
   */
  fields?(tools: PreparationTools, parent: HTMLElement, typed: Fields, context: Fields): () => Fields;
}

/**
 * The key type makes the compiler ask for a form here as soon as another tax step is added.
 */
const TAX_FORMS: Readonly<Record<TaxStep, TaxForm>> = {
  review: { label: 'Record CT review', suffix: '/review' },
  provision: {
    label: 'Post exact CT provision',
    suffix: '/post-provision',
    fields(tools, parent, typed) {
      const day = postingDay(tools, parent, typed);
      const label = 'Approved total CT liability (GBP pence)';
      const liability = postedPence(tools, parent, label, typed.approved_liability_minor);
      // The pence go out as the typed digits and never pass through a number, so no rounding can
      // creep in.
      return () => ({
        approved_liability_minor: liability.value.trim(),
        rounding_policy: 'exact_minor_no_rounding',
        posting_date: day.value,
      });
    },
  },
  settlement: {
    label: 'Record CT settlement',
    suffix: '/settlements',
    fields(tools, parent, typed, context) {
      const day = postingDay(tools, parent, typed);
      const paid = postedPence(tools, parent, 'Settlement amount (GBP pence)', typed.amount_minor);
      // The empty first choice means that no account stands chosen by accident when nothing was
      // picked before.
      const choices: Choices = [['', 'Choose cash/bank'], ...cashAccounts(context)];
      const account = tools.select(parent, 'GBP cash/bank account', choices, typed.cash_account_id, true);
      return () => ({ amount_minor: paid.value.trim(), cash_account_id: account.value, posting_date: day.value });
    },
  },
};

const postingDay = (tools: PreparationTools, parent: HTMLElement, typed: Fields) =>
  tools.field(parent, 'Actual open posting date', 'date', typed.posting_date, true);

/**
 * Offers an account only if it is active and its code is among the cash codes. With the codes 1200
 * and 1210, where 1210 is inactive, only 1200 is offered. If either list is missing there is
 * nothing to choose. Codes are compared strictly, so a number never matches a text.
 */
function cashAccounts({ accounts, cash_account_codes: codes }: Fields): Choices {
  if (!Array.isArray(accounts) || !Array.isArray(codes)) return [];
  return accounts
    .map(fieldsOf)
    .filter(({ active, code }) => active && codes.includes(code))
    .map(({ id, code, name }) => [String(id), `${code} · ${name}`]);
}

/** The next step of the Corporation Tax. Tax that stands in the books already is paid, never charged twice. */
export function taxStep(record: PreparationRecord, { tools, area, context, openStep, unsaved }: StepParts): void {
  const { stage, payload } = record;
  const step = nextTaxStep(stage, payload);
  if (!step) return;
  // A reviewed total can be in the books already. The note explains why settlement may follow
  // without a new provision.
  if (stage === 'reviewed' && isProvided(payload)) {
    tools.note(
      area,
      'This reviewed total is already provided. Settlement uses the original provision journals without charging tax expense again.',
    );
  }
  // Only a provision can meet this obstacle. It is a note and no more: the form is still drawn
  // after it.
  const obstacle = step === 'provision' && whyNoProvision(payload);
  if (obstacle) tools.note(area, obstacle);
  const { label, suffix, fields } = TAX_FORMS[step];
  const form = openStep(record, label, suffix);
  const typed = fieldsOf(unsaved(suffix).data);
  const proof = tools.proof(form.fields, 'CT action review', typed);
  const more = fields?.(tools, form.fields, typed, context);
  const { working_digest } = payload;
  ready(form, record, () => ({ working_digest, ...proof.read(), ...more?.() }));
}

/** Said before anybody fills the form in: the server would refuse it. */
function whyNoProvision({ calculation, provided_minor: provided }: Fields): string | undefined {
  // Both amounts are compared as text and must be exactly '0'. With a tax of '0' and '1900'
  // already provided the two differ, so nothing is said.
  const { exact_tax_minor: exact } = fieldsOf(calculation);
  return exact === '0' && provided === '0' ? 'The tax of this period is nil: there is nothing to provide.' : undefined;
}

/** Lets a form take its step, unless the figures below it have changed. */
function ready(form: PreparationForm, { current }: PreparationRecord, read: () => object): void {
  // `wait` gives the reason in place of a reader, so a stale working can be looked at but its step
  // can't be sent.
  if (current) form.readBy(read);
  else form.wait('Prepare a new draft before relying on this working.');
}
