/** How far an order has come, as lists and papers say it. */
export const ORDER_STATES = ['pending', 'partial', 'fulfilled', 'cancelled'] as const;
export type OrderState = (typeof ORDER_STATES)[number];

/** The words that people choose for their orders. The server keeps the one that was chosen. */
const STATE_OF = {
  Draft: 'pending',
  Pending: 'pending',
  Confirmed: 'pending',
  'Partially Delivered': 'partial',
  'Fully Delivered': 'fulfilled',
  Delivered: 'fulfilled',
  Invoiced: 'fulfilled',
  Closed: 'fulfilled',
  Cancelled: 'cancelled',
} as const satisfies Readonly<Record<string, OrderState>>;

export type OrderWord = keyof typeof STATE_OF;

/** The states of a customer's own purchase order and of a sales order, from the first to the last. */
export const ORDER_WORDS = {
  customer_po: ['Draft', 'Confirmed', 'Partially Delivered', 'Fully Delivered', 'Closed', 'Cancelled'],
  sales_order: ['Pending', 'Confirmed', 'Delivered', 'Invoiced', 'Cancelled'],
} as const satisfies Readonly<Record<string, readonly OrderWord[]>>;

/** The state that the word of a customer's order, a sales order or an order to a supplier stands for. */
export function orderState(word: unknown): OrderState | undefined {
  const state = ORDER_STATES.find((known) => known === word);
  return state ?? Object.entries(STATE_OF).find(([known]) => known === word)?.[1];
}
