/** The most characters of a text that comes from a device. Nobody types as many: it is there for what would fill the disk. */
export const LONGEST_TEXT = 10_000;

/** The most characters that the name of goods, a customer or a supplier may have, wherever it is typed, imported or sent. */
export const LONGEST_NAME = 200;

/** The most characters of an instruction, typed or said. */
export const LONGEST_INSTRUCTION = 8_000;

/**
 * A sentence in which people read a limit stands as it is translated. `satisfies Naming<typeof THE_LIMIT>` holds it to the number, so
 * that the compiler names all of them once there is another one.
 */
export type Naming<Limit extends number> = `${string} ${Written<Limit>} ${string}`;
type Written<Limit extends number> = `${Limit}` extends `${infer Thousands}000`
  ? `${Thousands},000`
  : `${Limit}` | (Limit extends 8 ? 'eight' : never);

/** Where the books take fewer, by the names under which devices send them. Codes aren't here: a shorter one means another thing. */
const SHORTER: Readonly<Record<string, number>> = {
  name: LONGEST_NAME,
  display_name: LONGEST_NAME,
  job_title: 120,
  address: 500,
  category_name: 500,
  reason: 500,
};

export const mostOf = (field: string): number => (Object.hasOwn(SHORTER, field) && SHORTER[field]) || LONGEST_TEXT;

/** Whether any text within is longer than devices may send. */
export function hasLongText(content: unknown): boolean {
  if (typeof content === 'string') return content.length > LONGEST_TEXT;
  if (typeof content !== 'object' || content === null) return false;
  if (Array.isArray(content)) return content.some(hasLongText);
  return Object.entries(content).some(([name, member]) => name.length > LONGEST_TEXT || hasLongText(member));
}

/** The same content with the beginnings of what is too long for the books. */
export function shortened(content: unknown, field = ''): unknown {
  // Half of an emoji at the end would be no text.
  if (typeof content === 'string') return content.slice(0, mostOf(field)).replace(/[\ud800-\udbff]$/, '');
  if (typeof content !== 'object' || content === null) return content;
  if (Array.isArray(content)) return content.map((member) => shortened(member, field));
  const members = Object.entries(content).filter(([name]) => name.length <= LONGEST_TEXT);
  return Object.fromEntries(members.map(([name, member]) => [name, shortened(member, name)]));
}
