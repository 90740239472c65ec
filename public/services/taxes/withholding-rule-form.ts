/*
 * Opens the two dialogs with which a business adds a withholding rule or sets the day on which one
 * ends. Each supplies its fields, its path, a `read` for the request and a `prove` for the answer;
 * `openRuleDialog` puts them into a modal and leaves the sending to `sendOnSubmit`. Once a sending
 * has begun, closing the dialog calls `changed`, even if the outcome is unknown, so that the
 * caller can catch up with the server.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { element } from '../../core/element.ts';
import { html } from '../../core/markup.ts';
import { createModal } from '../../core/modal.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase } from '../../core/phrases.ts';
import type { Platform } from '../../platform/platform.ts';
import { definiteRefusal } from '../../shared/api-error.ts';
import { refuse } from '../answers/answer-reading.ts';
import { amountMinor, summaryCurrency } from '../financial-summary.ts';
import { fiscalToday } from '../fiscal-date.ts';
import { ownedViewModal } from '../view-workflow.ts';
import { FILERS, type RuleToReview } from './tax-rule-review/kinds.ts';
import { choice, labeller, sendOnSubmit, type TaxCard, type TaxForm } from './tax-settings-card.ts';

/** The business's own rules of what it keeps back at the source. None is supplied, and none takes effect without a review. */

interface RuleDialog extends Pick<TaxForm, 'path' | 'read' | 'texts'> {
  readonly title: string;
  readonly about: Phrase;
  readonly fields: readonly HTMLElement[];
  readonly submit: string;
  /**
   * Optional in `TaxForm` but required here: neither dialog takes an answer for a success unless
   * it shows the rule.
   */
  prove(answer: unknown, sent: object): void;
  /** The dialog has closed after a sending, so the server's rules may be others. */
  changed(): void;
}

/**
 * Taken from the server's answer, not from what was typed.
 */
export interface AddedRule {
  readonly id: string;
  readonly valid_from: string;
}

/** `changed` gets the new rule; nothing where nobody knows whether it was saved. */
export function openWithholdingRuleForm(
  card: TaxCard,
  platform: Platform,
  changed: (added: AddedRule | undefined) => void,
): void {
  const labelled = labeller(platform);
  // Takes one to three digits with up to four decimals: 7.5 and 12.3456 pass, -5 and 1000 don't.
  // It still lets 999 through, so `read` checks the upper bound.
  const rate = element('input', { required: '', inputmode: 'decimal', pattern: '\\d{1,3}(\\.\\d{1,4})?' });
  const isExempt = element('input', { type: 'checkbox' });
  isExempt.addEventListener('change', () => {
    // Read-only and not disabled, because a disabled field is missing from the form data and the
    // rate would be read as empty. When the box is cleared again, the 0 stays until somebody
    // overwrites it.
    rate.readOnly = isExempt.checked;
    if (isExempt.checked) rate.value = '0';
  });
  // Set by `prove` and read when the dialog closes. It stays undefined if no answer has confirmed
  // the rule by then.
  let added: AddedRule | undefined;
  openRuleDialog(card, platform, {
    title: 'Add withholding rule',
    about:
      'Enter the rule that applies to your business. No statutory rate is supplied. Review its source separately before using it.',
    fields: [
      labelled('section', 'Statutory section', element('input', { required: '', maxlength: '200' })),
      labelled(
        'filer_status',
        'Party filer status',
        element('select', {}, ...Object.entries(FILERS).map(([value, label]) => choice(value, label))),
      ),
      labelled('rate_percent', 'Withholding percentage', rate),
      labelled(
        'threshold',
        'Payment threshold (business currency, optional)',
        element('input', { inputmode: 'decimal' }),
      ),
      labelled('valid_from', 'Effective from', dayField(fiscalToday(platform.clock.now()))),
      labelled('valid_to', 'Exclusive end date (optional)', element('input', { type: 'date' })),
      labelled('is_exempt', 'This is an exemption with a zero rate', isExempt),
    ],
    submit: 'Save withholding rule',
    path: '/tax/withholding-rules',
    texts: {
      offline: 'Reconnect before saving a withholding rule. This is not queued offline.',
      saving: 'Saving the withholding schedule…',
      correct: 'Save corrected rule',
      retry: 'Retry same rule',
    },
    // Runs before anything is sent. A refusal here is shown in the status line and leaves no
    // pending request, so the fields stay open for a correction.
    read(entered) {
      const [threshold, valid_from] = [entered('threshold'), entered('valid_from')];
      // An empty field means no threshold and becomes null, which is not the same as a threshold
      // of 0.
      const threshold_minor = threshold ? amountMinor(threshold, summaryCurrency(), valid_from) : null;
      if (threshold_minor !== null && threshold_minor < 0n) refuse("The threshold can't be below zero.");
      // 100 passes and 100.0001 is refused.
      if (Number(entered('rate_percent')) > 100) refuse('Enter a percentage from 0 to 100.');
      // The threshold is a bigint, which JSON can't carry, so it travels as a string of minor
      // units: with two decimals, 1500.00 is sent as "150000".
      return {
        section: entered('section'),
        filer_status: entered('filer_status'),
        rate_percent: entered('rate_percent'),
        threshold_minor: threshold_minor === null ? null : String(threshold_minor),
        valid_from,
        valid_to: entered('valid_to') || null,
        is_exempt: isExempt.checked,
      };
    },
    prove(answer) {
      // An answer that isn't a record becomes an empty object, so it fails the same check as one
      // without an id or a first day.
      const { id, valid_from } = isRecord(answer) ? answer : {};
      if (typeof id !== 'string' || !id || typeof valid_from !== 'string') {
        refuse('The saved withholding rule could not be confirmed. Retry the same rule.');
      }
      added = { id, valid_from };
    },
    // Wrapped in a function so that `added` is read at closing time; when the dialog is opened it
    // is still undefined.
    changed: () => changed(added),
  });
}

/** Ends the rule: from that day on, nothing is kept back by it. */
export function openWithholdingRuleEndForm(
  card: TaxCard,
  platform: Platform,
  rule: RuleToReview,
  changed: () => void,
): void {
  // Proposes the end that the rule already has, or today's fiscal day where it has none.
  const end = dayField(rule.valid_to ?? fiscalToday(platform.clock.now()));
  openRuleDialog(card, platform, {
    title: 'End withholding rule period',
    about: [
      '{section}. An exclusive end stops new deductions on that date. Existing deductions and their reviews remain unchanged. You cannot reopen or extend a closed period.',
      { section: rule.label },
    ],
    fields: [labeller(platform)('valid_to', 'Exclusive end date', end)],
    submit: 'End rule period',
    path: `/tax/withholding-rules/${encodeURIComponent(rule.id)}/close`,
    texts: {
      offline: 'Reconnect before ending a withholding rule. This is not queued offline.',
      saving: 'Saving the exclusive end date…',
      correct: 'Save corrected end date',
      retry: 'Retry same end date',
    },
    // The rule itself is named in the path, so the day is all that the body needs.
    read: (entered) => ({ valid_to: entered('valid_to') }),
    prove(answer, sent) {
      // Both the rule and the day must come back as they were sent. If 2025-07-01 was sent and the
      // answer says 2025-07-02, the change counts as unconfirmed.
      const isSame = isRecord(answer) && isRecord(sent) && answer.id === rule.id && answer.valid_to === sent.valid_to;
      if (!isSame) refuse('The end date could not be confirmed. Retry this same change.');
    },
    changed,
  });
}

/**
 * A date field takes its value only as year-month-day, such as 2025-07-01; anything else would
 * leave it blank.
 */
const dayField = (value: string) => element('input', { type: 'date', required: '', value });

function openRuleDialog(card: TaxCard, platform: Platform, dialog: RuleDialog): void {
  // What remains in `rest` is the path, the texts, `read` and `prove`, which go to `sendOnSubmit`
  // untouched.
  const { title, about, fields: controls, submit, changed, ...rest } = dialog;
  // Stands for the life of the dialog, which is shorter than that of the card behind it.
  const closed = new AbortController();
  let wasSent = false;
  const markup = html`<div class="dialog"><h2>${inMarkup(title)}</h2><p>${inMarkup(about)}</p></div>`;
  const { el, close } = ownedViewModal(
    card.active,
    platform.page,
    (content, { onClose }) =>
      createModal(content, {
        // The abort comes first, so that an answer still under way finds the dialog inactive.
        // `changed` comes last, after the modal's own closing steps, and is left out if nothing
        // was ever sent.
        onClose() {
          closed.abort();
          onClose();
          if (wasSent) changed();
        },
      }),
    markup,
  );
  const fields = element('fieldset', {}, ...controls);
  const status = element('p', { role: 'status' });
  const save = element('button', { class: 'btn btn--primary' }, submit);
  // Its type keeps it from submitting the form; the save button has none and therefore submits.
  const cancel = element('button', { type: 'button', class: 'btn btn--ghost', 'data-close': '' }, 'Cancel');
  const form = element(
    'form',
    { class: 'tax-form' },
    fields,
    status,
    element('div', { class: 'dialog__actions' }, cancel, save),
  );
  part(el, '.dialog').append(form);
  // The form gets a card of its own, which is active only while both the dialog and the tax card
  // are. Closing the dialog thus aborts its request without ending the card, and a confirmed save
  // closes the dialog.
  sendOnSubmit({
    ...rest,
    platform,
    form,
    fields,
    save,
    status,
    card: { active: () => !closed.signal.aborted && card.active(), signal: closed.signal, dispose: close },
    isRefused: definiteRefusal,
    explain: (message) => [message],
    // The argument is ignored on purpose: the call comes as a sending begins and again when it
    // fails, and in both cases the server may have been reached. Input that is refused beforehand
    // never gets here.
    busy() {
      wasSent = true;
    },
    saved: close,
  });
  // Puts the person into the first field, which can be found only now that the form has its
  // controls.
  form.querySelector<HTMLElement>('input, select')?.focus();
}
