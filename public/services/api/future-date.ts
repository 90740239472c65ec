import { isRecord } from '../../../packages/shared/record.ts';
import { answerOf } from '../../core/answer-of.ts';
import { element } from '../../core/element.ts';
import { say } from '../../core/phrases.ts';
import { FAR_DATE_QUESTION, isFarAhead } from '../../shared/far-date.ts';
import { publish } from '../../shared/publish.ts';

/** Asks whether a posting date far ahead is meant. */
export interface FutureDate {
  /** The day on which the server would post the body: YYYY-MM-DD, or null. */
  dateOf(body: unknown): string | null;
  /**
   * Shows the server's message; true when the person says that the date is right. Never fails. Name the date, so that
   * a yes to one date never confirms another that the server described in the same words.
   */
  confirm(message: string, date?: string): Promise<boolean>;
  /** The same for a document that the device posts by itself: only a date far ahead needs the question. */
  confirmOwn(date: string, today: string): Promise<boolean>;
}

declare global {
  var ZarlenFutureDate: FutureDate | undefined;
}

/** In the order in which the server looks for the date. */
const POSTING_DATES = [
  'sale_date',
  'purchase_date',
  'entry_date',
  'payment_date',
  'return_date',
  'expense_date',
  'bill_date',
  'issue_date',
  'invoice_date',
  'adjustment_date',
  'transfer_date',
  'movement_date',
  'completed_date',
  'date',
];

export function createFutureDate(): FutureDate {
  const waiting = new Map<string, Promise<boolean>>();
  let last: Promise<unknown> = Promise.resolve();

  function confirm(message: string, date = ''): Promise<boolean> {
    const question = `${date} ${message}`;
    const asked = waiting.get(question);
    if (asked) return asked;
    const answer = last.then(() => confirmDate(inOwnWords(message, date))).finally(() => waiting.delete(question));
    waiting.set(question, answer);
    last = answer;
    return answer;
  }

  return {
    dateOf(body) {
      if (!isRecord(body)) return null;
      return POSTING_DATES.map((field) => body[field]).find(isDay) ?? null;
    },
    confirm,
    confirmOwn: async (date, today) =>
      !isFarAhead(date, today) || confirm(FAR_DATE_QUESTION.replace('{date}', date), date),
  };
}

export const installFutureDate = () => publish('ZarlenFutureDate', createFutureDate());

/** What the server asks, in the person's language. */
function inOwnWords(message: string, date: string): string {
  return message === FAR_DATE_QUESTION.replace('{date}', date) ? say([FAR_DATE_QUESTION, { date }]) : message;
}

async function confirmDate(message: string): Promise<boolean> {
  const dialog = element(
    'dialog',
    {
      role: 'alertdialog',
      'data-future-date': '',
      'aria-labelledby': 'futureDateTitle',
      'aria-describedby': 'futureDateText',
    },
    element(
      'form',
      { class: 'dialog', method: 'dialog' },
      element('h2', { id: 'futureDateTitle' }, 'Check the date'),
      element('p', { id: 'futureDateText' }, message),
      element(
        'div',
        { class: 'dialog__actions' },
        element('button', { class: 'btn', value: 'change', autofocus: '' }, 'Change the date'),
        element('button', { class: 'btn btn--primary', value: 'right' }, 'The date is right'),
      ),
    ),
  );
  return (await answerOf(dialog)) === 'right';
}

const isDay = (value: unknown): value is string => typeof value === 'string' && /^\d{4}-\d{2}-\d{2}$/.test(value);
