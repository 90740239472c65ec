import { decimalUnits } from '../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import type { Page } from '../../components/page.ts';
import { type Phrase, say } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { fmt } from '../../core.ts';
import { type Fields, isFilledText } from '../../services/answers/answer-reading.ts';
import { commandReviewTransport } from '../../services/api.ts';
import type { CommandDraft } from '../../services/command-draft-handoff.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { type HeldRecord, heldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import { pageMoney } from '../../shared/money.ts';

/** What somebody has dictated or typed as one sentence, and read through: production for a form to finish. */
export type ProductionCommandDraft = CommandDraft & { readonly operation: string };

/** A form that plans an order, or posts what it has cost or made. */
export interface ProductionForm {
  readonly path: string;
  readonly title: Phrase;
  readonly fields: string;
  readonly note?: string;
  readonly send: string;
  /** What the form does, for the last question about an instruction. */
  readonly summary: string;
  ready?(form: HTMLFormElement): void;
  /** Reads the fields, by their names. */
  bodyOf(typed: (name: string) => string): Fields;
  saved(answer: Fields): Phrase;
  /** The instruction that the form goes back to: it is posted under its review. */
  readonly instruction?: ProductionCommandDraft | undefined;
  changed(): unknown;
}

interface ProductionRequest extends ReviewedRequest {
  /** By which it is sent again: under another review it would be another request. */
  readonly calls: ReturnType<typeof commandReviewTransport> | undefined;
}

const UNSETTLED =
  'An earlier production action is unconfirmed. Recover its original request in Pending submissions first.';

/** Opens it. What was sent and not answered is found in it again, for the same order. */
export async function bindProductionCommand(page: Page, form: ProductionForm): Promise<void> {
  const { path, summary, instruction, changed } = form;
  const held: HeldRecord<ProductionRequest> = heldRecord(instruction ? 'production-instruction' : `production:${path}`);
  if (held.intent && held.intent.path !== path) {
    if (held.busy || (await isPending(held.intent.path))) throw new Error(UNSETTLED);
    // It was settled from the list of pending submissions.
    held.intent = null;
  }
  const calls = held.intent
    ? held.intent.calls
    : instruction && commandReviewTransport(instruction.command_review_id, instruction);
  const isPlan = path === '/production-orders';
  let sheet: HTMLFormElement;
  const dialog = page.dialog(calls);
  const draft = await keepForm('production-form', {
    of: instruction?.command_review_id ?? path,
    isSent: held.intent !== null,
    lines: () => [],
  });
  dialog.assertActive();

  openHeldForm<ProductionRequest>(dialog, held, {
    title: form.title,
    fields: form.fields,
    note: form.note ?? '',
    draft,
    texts: {
      send: instruction && !isPlan ? 'Review and post' : form.send,
      retry: 'Retry same production action',
      unconfirmed: 'The production action identity was not confirmed.',
    },
    ready(opened) {
      sheet = opened;
      form.ready?.(opened);
    },
    request: (fields) => ({
      path,
      calls,
      // By its id the server knows a step that comes again. An instruction goes out as it was reviewed.
      body: {
        ...(!instruction && { id: newRequestId() }),
        ...form.bodyOf((name) => String(fields.get(name) ?? '').trim()),
      },
    }),
    ...(instruction && {
      question: () => ({
        title: 'Confirm production action',
        message: questionOf(sheet, summary, instruction),
        confirmText: isPlan ? 'Confirm planned order' : 'Confirm production posting',
      }),
    }),
    accepts: (answer) => isRecord(answer) && isFilledText(answer.id),
    saved(answer) {
      const planned = 'Production planned; release and actual costs remain separate';
      const reviewed = isPlan ? planned : 'Production action recorded';
      return { notice: instruction ? reviewed : form.saved(isRecord(answer) ? answer : {}), after: changed };
    },
  });
}

/** The device keeps one open request for each path. */
async function isPending(path: string): Promise<boolean> {
  const pending = await globalThis.ZarlenSubmissionRecovery?.pendingSubmissions();
  return pending?.some((request) => request.path === path) ?? true;
}

/** All that stands in the form, as the person reads it there. */
function questionOf(form: HTMLFormElement, summary: string, { order_no: order, currency }: CommandDraft): Phrase {
  const fields = [...form.querySelectorAll<HTMLInputElement | HTMLSelectElement>('input[name], select[name]')];
  const chosen = fields.flatMap((field) => ('selectedOptions' in field ? (field.selectedOptions[0]?.text ?? []) : []));
  const typed = fields
    .filter((field) => field instanceof HTMLInputElement)
    .map(({ labels, type, value }) => {
      const told = type === 'date' ? fmt.date(value) : value;
      return `${labels?.[0]?.textContent.trim() || say('Detail')}: ${told}`;
    });
  const action = say(summary);
  return [
    '{action}. {details}. Confirm these actual details?',
    {
      action: order ? say(['{action} for {order}', { action, order: String(order) }]) : action,
      details: [...chosen, String(currency), ...typed].join(' · '),
    },
  ];
}

/** The business's currency, in which everything is made. */
export function productionCurrency(): string {
  const currency = summaryCurrency();
  if (!currency) throw new Error('The business currency is not known yet; reload and try again');
  return currency;
}

/** What an hour, or a unit of the basis, costs: in the smallest units of the currency on that day. */
export function rateMinor(typed: string, day?: string): string {
  const count = pageMoney().currencyExponent(productionCurrency(), day);
  const minor = decimalUnits(typed, count);
  if (minor === undefined)
    throw new WrongField('rate', say(['Enter a rate with at most {count} decimal places', { count }]));
  return String(minor);
}
