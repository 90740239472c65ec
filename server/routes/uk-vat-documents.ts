import { defineRoutes, get, post } from '../http/route.ts';
import { needUK } from '../ledger/uk/evidence.ts';
import { postingBody, postVatDraft, readVatDraft } from '../ledger/uk/vat-postings.ts';
import { postVatReturn, readReturnContext, vatReturnBody } from '../ledger/uk/vat-returns.ts';
import { postVatSale, vatSaleBody } from '../ledger/uk/vat-sales.ts';

/** Documents of a business in the United Kingdom that are posted together with their VAT evidence. Nothing is filed from here. */

const familyOf = <Path extends 'invoices' | 'bills'>(path: Path, kind: 'invoice' | 'bill') => [
  get(`/compliance/uk-vat/${path}/:id/draft`, (call) => {
    needUK(call);
    return readVatDraft(call, kind, call.params.id);
  }),
  post(`/compliance/uk-vat/${path}/:id/post`, { body: postingBody }, (call) => {
    needUK(call);
    return postVatDraft(call, kind, call.params.id, call.body);
  }),
];

export default defineRoutes(
  ...familyOf('invoices', 'invoice'),
  ...familyOf('bills', 'bill'),

  post('/compliance/uk-vat/sales', { body: vatSaleBody }, (call) => {
    needUK(call);
    return postVatSale(call, call.body);
  }),
  get('/compliance/uk-vat/sales/:id/return-context', (call) => {
    needUK(call);
    return readReturnContext(call, call.params.id);
  }),
  post('/compliance/uk-vat/returns', { body: vatReturnBody }, (call) => {
    needUK(call);
    return postVatReturn(call, call.body);
  }),
);
