import { readBody } from '../../http/read.ts';
import type { Call, Reader } from '../../http/route.ts';

/** Starts an import of one kind. The function that it gives takes over a row, or refuses it. */
export type RowImport = (call: Call) => (row: unknown) => Taken;

/** `skipped`: the book said all that already. `alike`: it may have, and the person is asked. */
export type Taken = 'created' | 'updated' | 'skipped' | 'alike';

export const rowImport =
  <Row>(reader: Reader<Row>, open: (call: Call) => (row: Row) => Taken): RowImport =>
  (call) => {
    const take = open(call);
    return (row) => take(readBody(reader, row));
  };
