import { defineRoutes, get, post } from '../http/route.ts';
import {
  addPaymentRequest,
  cancelPaymentRequest,
  openPaymentRequest,
  PAYMENT_REQUESTS,
  paymentRequest,
  readPaymentRequest,
  receivedMoney,
  receiveRequested,
  reconcilePaymentRequest,
} from '../ledger/money/payment-requests.ts';

/** What customers are asked to pay, until the money is there. */

export default defineRoutes(
  get('/payment-requests', { query: PAYMENT_REQUESTS.query }, (call) => PAYMENT_REQUESTS.page(call, call.query)),
  get('/payment-requests/:id', (call) => readPaymentRequest(call, call.params.id)),
  post('/payment-requests', { body: paymentRequest }, (call) => addPaymentRequest(call, call.body)),
  post('/payment-requests/:id/open', (call) => openPaymentRequest(call, call.params.id)),
  post('/payment-requests/:id/cancel', (call) => cancelPaymentRequest(call, call.params.id)),
  post('/payment-requests/:id/reconcile', (call) => reconcilePaymentRequest(call, call.params.id)),
  post('/payment-requests/:id/receive', { body: receivedMoney }, (call) =>
    receiveRequested(call, call.params.id, call.body),
  ),
);
