import { expect, test } from 'vitest';
import { productNamed, readProducts } from '../../../public/modules/pos/products.ts';

const GOODS = readProducts([
  { name: 'Oil', sku: '100', barcode: '8961006010027' },
  { name: 'Oil, new price', sku: 'oil-2', barcode: '8961006010027' },
  { name: 'Soap', sku: 'OIL-2', barcode: '012345678905' },
]);

test.for([
  ['soap', ['Soap'], 'Soap'],
  ['OIL-2', ['Oil, new price', 'Soap'], 'Soap'],
  ['0012345678905', ['Soap'], 'Soap'],
  // Several have the code, with or without its capitals.
  ['8961006010027', ['Oil', 'Oil, new price'], undefined],
  ['Oil-2', ['Oil, new price', 'Soap'], undefined],
  // The server finds these by a part of a code, or by the end of the name with the beginning of the code.
  ['2345678', ['Soap'], undefined],
  ['oil 1', ['Oil'], undefined],
] as const)('"%s" at the till, where %j are found, sells %s', ([text, found, sold]) => {
  const answer = GOODS.filter(({ name }) => found.some((one) => one === name));
  expect(productNamed(text, answer)?.name).toBe(sold);
});
