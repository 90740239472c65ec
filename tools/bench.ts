import { startVitest } from 'vitest/node';

/**
 * Measures what has a limit, and prints each figure beside that of a book a tenth as large, or of a cheap phone. Takes names
 * of files.
 */
export default async function main(files: string[]) {
  const vitest = await startVitest('test', files, { project: ['bench'], watch: false });
  const rows: Record<string, Record<string, number>> = {};
  for (const file of vitest.state.getTestModules()) {
    for (const test of file.children.allTests()) {
      for (const { figure, ...columns } of test.meta().figures ?? []) rows[figure] = { ...rows[figure], ...columns };
    }
  }
  await vitest.close();
  // The table shows numbers as they are.
  for (const row of Object.values(rows)) for (const [column, value] of Object.entries(row)) row[column] = round(value);
  console.table(rows, ['large', 'small', 'laptop', 'limit', 'phone', 'phone limit']);
}

/** To what can be told apart from one run to the next. */
const round = (value: number) => Number(value.toPrecision(value < 100 ? 2 : 3));
