/*
 * Turns the answer of GET /boms into flat rows that can serve both as table lines and as entries
 * of a choice. readBomRows checks and renames the fields of a row; activeBoms reads the same way
 * and then keeps those whose status is exactly 'active'.
 */
import type { Choice } from '../../components/choices.ts';
import { fieldsOf, isIdentityText, must, readFields, readRows } from '../../services/answers/answer-reading.ts';
import { productionQuantityText } from '../../services/manufacturing-values.ts';
import { validators } from '../../services/response-validators.ts';

/** A bill of materials, named after what it makes. */
export interface BomRow extends Choice {
  readonly code: string;
  readonly product_id: string;
  readonly batch: string;
  readonly status: string;
  readonly version: string;
}

const text = must(isIdentityText, 'A bill of materials lacks its code or its product.');

export const readBomRows = (answer: unknown): BomRow[] =>
  readRows(validators.array(answer, 'GET /boms'), (row) => {
    // product_name and batch_size leave under other names, so they are split off before the plain
    // fields are checked.
    const { product_name, batch_size, version, ...bom } = fieldsOf(row);
    return {
      ...readFields(bom, { id: text, code: text, product_id: text, status: text }),
      name: text(product_name),
      version: String(version ?? ''),
      batch: productionQuantityText(batch_size),
    };
  });

/** Those by which goods are made now. */
export const activeBoms = (answer: unknown): BomRow[] =>
  readBomRows(answer).filter(({ status }) => status === 'active');
