/**
 * Adds to the sums of a table whatever `rows` give, from a row of sums for each. The triggers in stored books have this very text,
 * so it stays as it is.
 */
export const addSums = (table: string, key: string, sums: readonly string[], rows: string) => `
  INSERT INTO ${table} (${key}, ${sums.join(', ')})
  ${rows}
  ON CONFLICT (${key}) DO UPDATE SET ${sums.map((sum) => `${sum} = ${sum} + excluded.${sum}`).join(', ')};`;
