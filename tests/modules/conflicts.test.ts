/*
 * Checks the name under which a refused change is shown, for several kinds of records.
 */
import { expect, test } from 'vitest';
import { detailMarkup } from '../../public/modules/conflicts/markup.ts';

// A sale without a receipt number in its notes is called by the last six characters of its id in
// capitals, and a record without any name by its op_id.
test.each([
  ['party', { display_name: 'Bilal Tandoor' }, 'Bilal Tandoor'],
  ['product', { name: 'Rice' }, 'Rice'],
  ['sale', { notes: 'Receipt INV-1043' }, 'INV-1043'],
  ['sale', { id: '01a2f392-5d67-7142-b861-3fa0d507b59c', notes: '' }, 'INV-LOCAL-07B59C'],
  ['payment', { id: 'p' }, 'Bilal Tandoor', 'Bilal Tandoor'],
  ['journal_entry', { memo: 'Tea for February' }, 'Tea for February'],
  ['opening_stock', {}, '#op-1'],
])('a refused %s is called as people know it', (entity_type, original_payload, name, party_name = '') => {
  const refused = {
    id: 'c',
    op_id: 'op-1',
    reason: 'rejected',
    created_at: '2026-03-10T07:00:00Z',
    server_message: '',
  };
  expect(detailMarkup({ ...refused, entity_type, original_payload, party_name })).toContain(`${name}</bdi>`);
});
