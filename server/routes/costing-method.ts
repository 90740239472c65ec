/*
 * Tells and changes how the stock of a business is costed.
 */
import { COSTING_METHODS } from '../../packages/accounting-core/costing-methods.ts';
import { oneOf, record } from '../http/read.ts';
import { type Call, defineRoutes, get, put } from '../http/route.ts';
import { chooseCostingMethod, costingMethod } from '../ledger/stock/costing-method.ts';
import { hasMoved } from '../ledger/stock/stock.ts';

/**
 * One list for what is accepted and what is offered, so the two can't drift apart.
 */
const METHODS = Object.keys(COSTING_METHODS);

export default defineRoutes(
  get('/settings/costing-method', tellMethod),
  put('/settings/costing-method', { body: record({ costing_method: oneOf(...METHODS) }) }, (call) => {
    chooseCostingMethod(call, call.body.costing_method);
    return tellMethod(call);
  }),
);

function tellMethod(call: Call) {
  // Once stock has moved, `can_change` is false. The PUT answers with this too, read after the
  // change.
  return { costing_method: costingMethod(call), can_change: !hasMoved(call), methods: METHODS };
}
