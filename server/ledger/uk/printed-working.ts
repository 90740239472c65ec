import { isRecord } from '../../../packages/shared/record.ts';
import type { Payload } from './evidence.ts';

/**
 * A working as it is read on paper: the statements first, each figure once, accounts and journals by their names. The draft's own
 * evidence and all ids are in the JSON copy.
 */
export function printed({ config: _, presentation, names, ...content }: Payload): Payload {
  const { statements, ...others }: Payload = { ...fieldsOf(fieldsOf(presentation).members), ...content };
  const tables = Object.entries(fieldsOf(statements)).map(([name, statement]) => [
    name,
    columnsOf(fieldsOf(statement).lines),
  ]);
  return fieldsOf(
    named({ ...(tables.length > 0 && { statements: Object.fromEntries(tables) }), ...others }, fieldsOf(names)),
  );
}

const fieldsOf = (value: unknown): Payload => (isRecord(value) ? value : {});

/** First accounts have no earlier year, so its empty column is left out. */
function columnsOf(lines: unknown): unknown {
  if (!Array.isArray(lines) || lines.some((line) => fieldsOf(line).comparative_minor !== null)) return lines;
  return lines.map((line) => {
    const { comparative_minor: _, ...current } = fieldsOf(line);
    return current;
  });
}

function named(value: unknown, names: Payload): unknown {
  if (Array.isArray(value)) return value.map((one) => named(one, names));
  if (typeof value === 'string') return Object.hasOwn(names, value) ? names[value] : value;
  if (!isRecord(value)) return value;
  // The journal and the account tell which line it is; an account that has its code needs no id.
  const needless = [...('journal_id' in value ? ['line_id'] : []), ...('code' in value ? ['id', 'account_id'] : [])];
  const members = Object.entries(value)
    .filter(([name]) => !needless.includes(name))
    .map(([name, member]) => {
      const told = named(member, names);
      const isNamed = JSON.stringify(told) !== JSON.stringify(member);
      return [isNamed || member === null ? name.replace(/_id(s?)$/, '$1') : name, told];
    });
  return Object.fromEntries(members);
}
