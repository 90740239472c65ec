import { oneOf, record } from '../http/read.ts';
import { type Call, defineRoutes, get, put } from '../http/route.ts';
import { COSTING_METHODS, chooseCostingMethod, costingMethod } from '../ledger/stock/costing-method.ts';
import { hasMoved } from '../ledger/stock/stock.ts';

export default defineRoutes(
  get('/settings/costing-method', tellMethod),
  put('/settings/costing-method', { body: record({ costing_method: oneOf(...COSTING_METHODS) }) }, (call) => {
    chooseCostingMethod(call, call.body.costing_method);
    return tellMethod(call);
  }),
);

function tellMethod(call: Call) {
  return { costing_method: costingMethod(call), can_change: !hasMoved(call), methods: COSTING_METHODS };
}
