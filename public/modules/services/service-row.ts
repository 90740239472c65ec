/*
 * Turns the server's answer to GET /services into rows that the rest of the program can rely on. A
 * service must have an id and a name; the other fields fall back to a plain value when they are
 * missing.
 */
import { type Fields, fieldsOf, isIdentityText, must, readRows } from '../../services/answers/answer-reading.ts';
import { moneyString } from '../../services/exact-input.ts';
import { validators } from '../../services/response-validators.ts';

/**
 * The type below is derived from this list and the editor's select is filled from it, so a new
 * model is added here once.
 */
export const PRICING = [
  ['fixed', 'Fixed price'],
  ['hourly', 'Hourly'],
  ['quote', 'Quote'],
] as const;

type PricingModel = (typeof PRICING)[number][0];

/** Work that the business sells, as the server's catalogue or this device has it. */
export interface ServiceRow {
  readonly id: string;
  readonly code: string;
  readonly name: string;
  readonly description: string;
  readonly pricing_model: PricingModel;
  /** Exact; absent where there is none. */
  readonly price: string | undefined;
  readonly hourly_rate: string | undefined;
  readonly duration_minutes: string;
  readonly revenue_account_id: string | null;
  readonly expense_account_id: string | null;
  readonly taxable: boolean;
  /** Rises with every change. A device that never read it doesn't know it. */
  readonly version: unknown;
}

const identity = must(isIdentityText, 'A service lacks its name.');

export const readServices = (answer: unknown): ServiceRow[] =>
  readRows(validators.requiredArray(answer, 'GET /services'), readService);

/**
 * An unknown pricing model is read as 'fixed', and an empty account as null. taxable goes through
 * Number first because Boolean('0') would be true; '0', 0 and a missing value all give false.
 */
function readService(row: unknown): ServiceRow {
  const service = fieldsOf(row);
  return {
    id: identity(service.id),
    name: identity(service.name),
    code: textIn(service, 'code'),
    description: textIn(service, 'description'),
    pricing_model: PRICING.map(([model]) => model).find((model) => model === service.pricing_model) ?? 'fixed',
    price: amountIn(service, 'price'),
    hourly_rate: amountIn(service, 'hourly_rate'),
    duration_minutes: textIn(service, 'duration_minutes'),
    revenue_account_id: textIn(service, 'revenue_account_id') || null,
    expense_account_id: textIn(service, 'expense_account_id') || null,
    taxable: Boolean(Number(service.taxable)),
    version: service.version,
  };
}

/**
 * Only null and undefined become empty; a number 0 stays '0'.
 */
const textIn = (service: Fields, name: string) => String(service[name] ?? '');

/**
 * The exact amount wins over the plain one. A price of 0 is the filled text '0' and is kept, while
 * a missing price gives undefined.
 */
function amountIn(service: Fields, name: string): string | undefined {
  const amount = textIn(service, `${name}_exact`) || textIn(service, name);
  return amount ? moneyString(amount) : undefined;
}
