import { AccountCode } from './chart.ts';

/**
 * The ways in which money changes hands, each with the account of the chart under which all accounts for it stand. For a further one
 * the compiler names what else needs a word. The server takes whatever isn't cash for the bank, and tells it apart by its account.
 */
export const MONEY_HEADS = { cash: AccountCode.Cash, bank: AccountCode.Bank } as const;

export type WayToPay = keyof typeof MONEY_HEADS;
export const WAYS_TO_PAY = Object.keys(MONEY_HEADS) as readonly WayToPay[];

export const isWayToPay = (value: unknown): value is WayToPay => WAYS_TO_PAY.some((way) => way === value);

/** How a payment of the shell is sent: by some further words, too, which the server takes for the bank. */
const SENT_WAYS = [...WAYS_TO_PAY, 'cheque', 'card', 'mobile', 'other'] as const;
export type SentWay = (typeof SENT_WAYS)[number];
export const sentWay = (word: string): SentWay => SENT_WAYS.find((way) => way === word) ?? 'other';

/** Where nobody has said how, it was cash. */
export const wayOrCash = (value: unknown): WayToPay => (isWayToPay(value) ? value : 'cash');

/** How forms and papers call them. */
export const WAY_NAMES = { cash: 'Cash', bank: 'Bank' } as const satisfies Readonly<Record<WayToPay, string>>;
export const wayName = (way: unknown) => WAY_NAMES[wayOrCash(way)];
export const WAY_CHOICES = WAYS_TO_PAY.map((way) => [way, WAY_NAMES[way]] as const);

/** How a sale is settled, as its forms send it: in one of these ways, or later. */
export type TenderMethod = (typeof WAY_NAMES)[WayToPay] | 'Credit';
/** How money comes with a sale. Where none does, it is as good as cash. */
export const wayOfTender = (method: TenderMethod): WayToPay =>
  WAYS_TO_PAY.find((way) => WAY_NAMES[way] === method) ?? 'cash';

export const TENDER_METHODS: readonly TenderMethod[] = [...Object.values(WAY_NAMES), 'Credit'];
