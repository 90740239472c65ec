/**
 * How a business can work out what sold goods had cost, as people call it. Which goods each takes first stands in
 * `server/ledger/stock/replay.ts`, which takes any other for FIFO.
 */
export const COSTING_METHODS = {
  FIFO: 'FIFO (first in, first out)',
  WAC: 'Weighted average cost',
  LIFO: 'LIFO (last in, first out)',
} as const;

export type CostingMethod = keyof typeof COSTING_METHODS;

export const isCostingMethod = (value: unknown): value is CostingMethod =>
  typeof value === 'string' && Object.hasOwn(COSTING_METHODS, value);
