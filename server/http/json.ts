/** No screen and no device nests deeper; code that walks a record by calling itself would run out of stack. */
export const DEEPEST = 100;
const IN_LINE = 500;

/** An answer, or a part of one, that is JSON already. */
export class WrittenJson {
  readonly text: string;

  constructor(text: string) {
    this.text = text;
  }
}

/** A long list for clients that read it line by line, up to an empty one. It belongs at the end of an answer. */
export function inLines(values: readonly unknown[]): WrittenJson {
  const lines = Array.from({ length: Math.ceil(values.length / IN_LINE) }, (_, at) =>
    JSON.stringify(values.slice(at * IN_LINE, (at + 1) * IN_LINE)).slice(1, -1),
  );
  return new WrittenJson(`[\n${lines.join('\n,')}\n\n]`);
}

/** A record whose last member is written already. */
export const endingWith = (head: object, name: string, { text }: WrittenJson): WrittenJson =>
  new WrittenJson(`${JSON.stringify(head).slice(0, -1)},${JSON.stringify(name)}:${text}}`);

/** Whether content is nested too deeply. */
export const isTooDeep = (value: unknown, levels = DEEPEST): boolean =>
  typeof value === 'object' &&
  value !== null &&
  (levels === 0 || Object.values(value).some((member) => isTooDeep(member, levels - 1)));
