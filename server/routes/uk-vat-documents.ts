import { checkAccess } from '../business/access.ts';
import { type Call, defineRoutes, get, post } from '../http/route.ts';
import { needUK } from '../ledger/uk/evidence.ts';
import { postingBody, postVatDraft, readVatDraft } from '../ledger/uk/vat-postings.ts';
import { postVatReturn, readReturnContext, vatReturnBody } from '../ledger/uk/vat-returns.ts';
import { postVatSale, vatSaleBody } from '../ledger/uk/vat-sales.ts';

/** Documents of a business in the United Kingdom that are posted together with their VAT evidence. Nothing is filed from here. */

/** Needs the same right and module as posting the document elsewhere, so that this is no way round them. */
function needRight(call: Call, path: string, body: object = {}): void {
  needUK(call);
  checkAccess(call.tenant, call.role, 'POST', path, body);
}

const familyOf = (path: 'invoices' | 'bills', kind: 'invoice' | 'bill') => [
  get(`/compliance/uk-vat/${path}/:id/draft`, (call) => {
    needUK(call);
    return readVatDraft(call, kind, call.params.id);
  }),
  post(`/compliance/uk-vat/${path}/:id/post`, { body: postingBody }, (call) => {
    needRight(call, `/${path}/${call.params.id}/post`);
    return postVatDraft(call, kind, call.params.id, call.body);
  }),
];

export default defineRoutes(
  ...familyOf('invoices', 'invoice'),
  ...familyOf('bills', 'bill'),

  post('/compliance/uk-vat/sales', { body: vatSaleBody }, (call) => {
    const { discount_minor: discount, amount_received_minor: amount_received, lines } = call.body.document;
    const items = lines.map((line) => ({ discount: line.discount_minor }));
    needRight(call, '/sales', { discount, amount_received, items });
    return postVatSale(call, call.body);
  }),
  get('/compliance/uk-vat/sales/:id/return-context', (call) => {
    needUK(call);
    return readReturnContext(call, call.params.id);
  }),
  post('/compliance/uk-vat/returns', { body: vatReturnBody }, (call) => {
    needRight(call, '/returns');
    return postVatReturn(call, call.body);
  }),
);
