import { readBody } from '../../http/read.ts';
import type { Call, Reader } from '../../http/route.ts';

/**
 * Starts a step of an import of one kind. The function that it gives takes over a row, or refuses it. Where no record may stand for
 * two rows, it adds the record's id to `met`, which holds those of the steps before.
 */
export type RowImport = (call: Call, met: string[]) => (row: unknown) => Taken;

/** `skipped`: the book said all that already. `alike`: it may have, and the person is asked. */
export type Taken = 'created' | 'updated' | 'skipped' | 'alike';

export const rowImport =
  <Row>(reader: Reader<Row>, open: (call: Call, met: string[]) => (row: Row) => Taken): RowImport =>
  (call, met) => {
    const take = open(call, met);
    return (row) => take(readBody(reader, row));
  };
