type EntryRequest = readonly [path: string, body?: object];

const ENTRY: EntryRequest = ['/journal'];

/** The request that saves each document or record of the shell, by the key of its form or action. */
export const ENTRY_REQUESTS: ReadonlyMap<string, EntryRequest> = new Map([
  ['sale', ['/sales']],
  ['purchase', ['/purchases']],
  ['grn', ['/purchases']],
  ['gdn', ['/delivery-challans']],
  ['rcpt', ['/payments', { direction: 'receipt' }]],
  ['pay', ['/payments', {}]],
  ['expense', ['/expenses']],
  ['jv', ENTRY],
  ['payout', ENTRY],
  ['payin', ENTRY],
  ['xfer', ENTRY],
  ['account', ['/accounts']],
  ['customer', ['/customers']],
  ['supplier', ['/suppliers']],
  ['item', ['/products']],
  ['itemcost', ['/opening-stock']],
  ['asset', ['/fixed-assets']],
  ['employee', ['/employees']],
]);
