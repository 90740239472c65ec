import { record } from '../http/read.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import {
  addQuotation,
  convertQuotation,
  QUOTATIONS,
  quotation,
  quotationAnswer,
  readQuotation,
  setQuotationStatus,
} from '../ledger/sales/quotations.ts';

/** Offers to customers, up to the invoice that comes of them. */

export default defineRoutes(
  get('/quotations', { query: QUOTATIONS.query }, (call) => QUOTATIONS.page(call, call.query)),
  get('/quotations/:id', (call) => readQuotation(call, call.params.id)),
  post('/quotations', { body: quotation }, (call) => addQuotation(call, call.body)),
  post('/quotations/:id/status', { body: record({ status: quotationAnswer }) }, (call) =>
    setQuotationStatus(call, call.params.id, call.body.status),
  ),
  post('/quotations/:id/convert', (call) => convertQuotation(call, call.params.id)),
);
