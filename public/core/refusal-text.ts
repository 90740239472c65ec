import { isRecord } from '../../packages/shared/record.ts';
import type { MessageValues } from '../shared/fill-message.ts';
import { say } from './phrases.ts';

/**
 * Why the server refused, in the person's language. Beside the whole English sentence it sends the message with its values
 * apart, because only the message has a translation.
 */
export function refusalText(answer: unknown): string | undefined {
  const { error, phrase } = isRecord(answer) ? answer : {};
  if (typeof error !== 'string' || !error) return undefined;
  const [message, values] = Array.isArray(phrase) ? phrase : [];
  return typeof message === 'string' && isValues(values) ? say([message, values]) : error;
}

const isValues = (values: unknown): values is MessageValues =>
  isRecord(values) && Object.values(values).every((value) => typeof value === 'string' || Number.isSafeInteger(value));
