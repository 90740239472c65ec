import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { dayIn } from '../../core/messages.ts';
import { groupThousands } from '../../shared/group-thousands.ts';
import type { LanguageCode } from '../../shared/languages.ts';
import { publish } from '../../shared/publish.ts';
import { isIdentityText, refuse } from '../answers/answer-reading.ts';
import { looksLikeId } from '../parties/party-context.ts';
import { reminderAmount } from './reminder-contract.ts';

/**
 * The words in which a customer is asked for money or told that it came. Nobody sends them unread.
 * The subject of an email is the `title` that `message-sheet.ts` and `party-ledger.ts` give.
 */
export interface ReminderTemplate {
  /** `translate` gives the phrase of a language for an English one. Days are written in `language`, or else the screen's. */
  build(
    model: ReminderTemplateModel,
    kind: MessageKind,
    translate: (phrase: string) => string,
    language?: LanguageCode,
  ): string;
}

export interface ReminderTemplateModel {
  readonly name: string;
  readonly business?: string | null;
  /** Exact, in the currency: all that is owed, or what was paid. */
  readonly amount: string;
  readonly currency: string;
  /** The day of the figures. */
  readonly asOf: string;
  /** Of the earliest open document. */
  readonly dueDate?: string | null;
  readonly overdue?: string;
  /** How to pay the amount for which the message asks, in its language. */
  readonly paymentDetails?: string | ((amount: string, translate: (phrase: string) => string) => string);
  /** Public numbers of open documents. */
  references?: readonly string[];
  /** Of a payment: its number, state and day. */
  readonly reference?: string;
  readonly status?: string;
  readonly date?: string;
}

export type ReminderKind = 'friendly' | 'overdue' | 'final' | 'statement';
export type MessageKind = ReminderKind | 'confirmation';

declare global {
  var ZarlenReminderTemplate: ReminderTemplate | undefined;
}

const PHRASES: Readonly<Record<MessageKind, string>> = {
  friendly: 'Hello {name}, please review your outstanding balance{business} of {currency} {amount}.',
  overdue: 'Hello {name}, your overdue amount{business} is {currency} {overdue}. Please contact us to arrange payment.',
  final:
    'Final reminder for {name}{business}: balance {currency} {amount}. Please contact us to settle this balance or discuss any disagreement.',
  statement:
    'Account summary for {name}{business}: balance {currency} {amount} as of {asOf}. Request the detailed statement from us.',
  confirmation:
    'Payment recorded for {name}{business}: {currency} {amount} on {date}. Reference: {reference}. Contact us if anything needs clarification.',
};
const DUE = 'Earliest open document due date: {date}.';

/** For how much a message asks. */
export const amountAsked = ({ amount, overdue = '' }: ReminderTemplateModel, kind: MessageKind): string =>
  kind === 'overdue' ? overdue : amount;

/** The line that names open documents, with the break before it. */
export const referencesLine = (references: readonly string[], translate: (phrase: string) => string): string =>
  `\n${translate('Recent document references: ')}${references.join(', ')}`;

export const buildMessage: ReminderTemplate['build'] = (model, kind, translate, language) => {
  const { name, business, amount, currency, dueDate, references = [], paymentDetails = '' } = model;
  if (!isIdentityText(name)) refuse('The customer name is unavailable');
  reminderAmount(amount, currency);
  const dayOf = (value: unknown) => dayText(value, language);
  const asOf = dayOf(model.asOf);
  if (!Object.hasOwn(PHRASES, kind)) refuse('Choose an available message category');
  const values: Readonly<Record<string, string>> = {
    name,
    business: business?.trim() ? translate(' with ') + business.trim() : '',
    currency,
    amount: groupThousands(amount),
    asOf,
    ...ownValues(model, kind, dayOf),
  };

  const isConfirmation = kind === 'confirmation';
  // The whole phrase is translated, so that each language has its own order; the values come after that, in one go.
  const lines = [fill(translate(PHRASES[kind]), values)];
  if (dueDate && !isConfirmation) lines.push('\n', fill(translate(DUE), { date: dayOf(dueDate) }));
  if (references.length > 0) lines.push(referencesLine(references, translate));
  if (!isConfirmation && kind !== 'statement') {
    const details =
      typeof paymentDetails === 'string' ? paymentDetails : paymentDetails(amountAsked(model, kind), translate);
    if (details) lines.push('\n\n', details);
  }
  return lines.join('');
};

function ownValues(
  model: ReminderTemplateModel,
  kind: MessageKind,
  dayOf: (value: unknown) => string,
): Readonly<Record<string, string>> {
  if (kind === 'overdue') {
    const overdue = amountAsked(model, kind);
    reminderAmount(overdue, model.currency);
    return { overdue: groupThousands(overdue) };
  }
  if (kind !== 'confirmation') return {};
  const { reference, status, date } = model;
  if (status !== 'posted' || !isIdentityText(reference) || looksLikeId(reference)) {
    return refuse('A posted payment reference is required');
  }
  return { reference, date: dayOf(date) };
}

const fill = (phrase: string, values: Readonly<Record<string, string>>) =>
  phrase.replace(/\{([a-z]+)\}/gi, (_, name: string) => (Object.hasOwn(values, name) ? (values[name] ?? '') : ''));

/** As the language writes it: among Urdu letters the parts of 2026-03-09 would change places. */
function dayText(value: unknown, language = globalThis.ZarlenI18n?.language() ?? 'en'): string {
  return isCalendarDay(value) ? String(dayIn(language, value)) : refuse('The message date is unavailable');
}

export const installReminderTemplate = () => publish('ZarlenReminderTemplate', { build: buildMessage });
