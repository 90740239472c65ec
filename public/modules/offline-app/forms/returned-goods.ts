import { decimalUnits } from '../../../../packages/shared/exact-text.ts';
import { html } from '../../../core/markup.ts';
import { type Phrase, say } from '../../../core/phrases.ts';
import {
  type Field,
  labelled,
  noteField,
  REFUSED,
  refused,
  typedIn,
} from '../../../services/forms/shell-form-runtime.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { SalesInvoice, UnsettledDocument } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

/** How much of an item comes back. */
export interface ReturnedLine {
  /** Item code. */
  c: string;
  /** Quantity, as exact text. */
  q: string;
}

/** An item of the sale. Quantities that can't be read are null. */
interface OpenLine {
  readonly c: string;
  readonly n: string | undefined;
  readonly sold: bigint | null;
  /** What can still come back. */
  readonly left: bigint | null;
}

const ALL_BACK = 'Everything on this document was returned already.';
const NOTHING = /^0*(?:\.0*)?$/;

/** The goods of a sale, each with the quantity that comes back. `unsettled` gives its return that was sent and has no answer. */
export function returnedGoodsField(
  shell: Shell,
  sale: SalesInvoice,
  unsettled: () => UnsettledDocument | null,
): Field<ReturnedLine[]> {
  // What is typed stays with its goods, also when others of the sale have come back meanwhile.
  const lines = openLines(shell, sale, unsettled() !== null).map(
    (line, at) => [String(shell.item(line.c)?.uid ?? at), line] as const,
  );
  return {
    draw(id) {
      if (lines.length === 0) return noteField(ALL_BACK).draw(id, shell);
      return lines.map(([name, line]) => drawLine(shell, `${id}-${name}`, line, unsettled())).join('');
    },
    read(id) {
      const returned: ReturnedLine[] = [];
      for (const [name, line] of lines) {
        const read = readLine(shell, `${id}-${name}`, line);
        if (read === REFUSED) return REFUSED;
        if (read) returned.push(read);
      }
      if (returned.length > 0) return returned;
      const problem = lines.length === 0 ? ALL_BACK : 'Enter a quantity to return';
      return refused(`${id}-${lines[0]?.[0]}`, shell, problem);
    },
  };
}

/** The goods of a sale that haven't come back yet; all of them while a return is unsettled. Lines of the same item are one. */
function openLines(shell: Shell, sale: SalesInvoice, isUnsettled: boolean): OpenLine[] {
  const earlier = isUnsettled ? [] : (shell.D.returns ?? []);
  const returned = earlier
    .filter(({ saleUid, st }) => saleUid !== undefined && saleUid === sale.uid && st !== 'void')
    .flatMap(({ back = [] }) => back);
  const lines = new Map<string, OpenLine>();
  for (const { c, n, q, qText } of linesOf(sale)) {
    const quantity = readQuantity(qText ?? q);
    const known = lines.get(c);
    const before = known ? known.sold : 0n;
    const sold = quantity === null || before === null ? null : before + quantity;
    lines.set(c, { c, n, sold, left: sold });
  }
  for (const { c, q } of returned) {
    const line = lines.get(c);
    if (line?.left) lines.set(c, { ...line, left: atLeastZero(line.left - (readQuantity(q) ?? 0n)) });
  }
  return [...lines.values()].filter(({ left }) => left !== 0n);
}

function drawLine(shell: Shell, id: string, line: OpenLine, sent: UnsettledDocument | null): string {
  const { left } = line;
  const values = {
    name: nameOf(shell, line),
    sold: left === null ? say('Unavailable') : documentMoney.quantityText(left),
  };
  const value = sent?.moves.find(({ c }) => c === line.c)?.q ?? '';
  const field = html`<input id="${id}" inputmode="decimal" autocomplete="off" dir="ltr" placeholder="0" value="${value}">`;
  return labelled(id, ['{name} · {sold} · Return quantity', values], field);
}

/** How much of a sale's line comes back; undefined for nothing of it. */
function readLine(shell: Shell, id: string, line: OpenLine): ReturnedLine | undefined | typeof REFUSED {
  const typed = typedIn(id, shell);
  if (NOTHING.test(typed)) return undefined;
  const refuse = (problem: Phrase): typeof REFUSED => refused(id, shell, problem);
  const code = line.c;
  if (decimalUnits(typed, 4) === undefined) {
    return refuse(['Return quantity for {code}: use a number with up to four decimal places', { code }]);
  }
  const returned = readQuantity(typed);
  const { sold, left } = line;
  if (returned === null || sold === null || left === null) {
    return refuse('Return quantity is invalid or unavailable');
  }
  const quantity = documentMoney.quantityText(returned);
  if (returned <= left) return { c: code, q: quantity };
  if (left < sold) {
    const values = { name: nameOf(shell, line), count: documentMoney.quantityText(left) };
    return refuse(['Of {name} no more than {count} can still be returned.', values]);
  }
  const values = { quantity, code, sold: documentMoney.quantityText(sold) };
  return refuse(['Cannot return {quantity} of {code} — the invoice had {sold}', values]);
}

const nameOf = (shell: Shell, { c, n }: OpenLine) => shell.item(c)?.n ?? n ?? c;

/** The lines of a sale. Those of other devices' sales are as the server posted them. */
const linesOf = ({ ln, sln }: SalesInvoice) => (ln?.length ? ln : (sln ?? []));

const atLeastZero = (quantity: bigint) => (quantity > 0n ? quantity : 0n);

function readQuantity(value: unknown): bigint | null {
  try {
    return documentMoney.quantity(value);
  } catch {
    return null;
  }
}
