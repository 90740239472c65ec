/*
 * Turns the details of a record, such as journal lines, items or allocations, into one text, so
 * that two sides can be compared with a plain `===`. Parts are checked, written as JSON arrays
 * with fixed positions and sorted, which makes their order in the record irrelevant. Three
 * outcomes must stay apart: a text is evidence, undefined means that the record says too little,
 * and an exception means that what it says can't be right. `lineEvidence` has no undefined
 * outcome, as an entry without lines throws there.
 */
import { decimalUnits, isDigits } from '../../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../../packages/shared/record.ts';
import type { RecoveryRecord } from '../sync-reconciliation-evidence.ts';

/** What a record says beyond its own fields, as one text that is the same for the same content. */

type Fields = Readonly<Record<string, unknown>>;

/**
 * The order of the keys is their order in the evidence text. A key ending in `_minor` must hold
 * digits.
 */
const ITEM_KEYS: Readonly<Record<string, readonly string[]>> = {
  sale: ['line_no', 'product_id', 'unit_price_minor', 'line_total_minor', 'cogs_minor'],
  purchase: ['id', 'product_id', 'unit_cost_minor', 'line_total_minor'],
};

const TARGETS = ['sale_id', 'purchase_id', 'invoice_id', 'bill_id'];

/** The lines of a journal entry. Fails when they can't be those of any. */
export function lineEvidence({ lines }: RecoveryRecord): string {
  if (!Array.isArray(lines) || lines.length === 0) throw new Error('Journal line evidence is incomplete');
  const numbers = new Set<unknown>();
  let balance = 0n;
  const texts = lines.map((line: Fields) => {
    // The default makes a party left out and a party of null give the same text.
    const { line_no, account_id, party_id = null, debit_minor, credit_minor } = line;
    if (!isLineNumber(line_no) || numbers.has(line_no)) throw new Error('Duplicate or invalid journal line number');
    numbers.add(line_no);
    if (!isDigits(debit_minor) || !isDigits(credit_minor)) throw new Error('Journal money must be exact strings');
    if (!isText(account_id)) throw new Error('Journal line has no stable account identity');
    if (party_id !== null && !isText(party_id)) throw new Error('Journal line has no stable party identity');
    // BigInt keeps the sums exact beyond the safe integer range.
    const [debit, credit] = [BigInt(debit_minor), BigInt(credit_minor)];
    // `>` binds tighter than `===`, so this compares two booleans: 500 and 0 pass, while 500 and
    // 500 or 0 and 0 throw.
    if (debit > 0n === credit > 0n) throw new Error('Journal line must have exactly one positive debit or credit');
    balance += debit - credit;
    return JSON.stringify([line_no, account_id, party_id, debit_minor, credit_minor]);
  });
  // A debit of 500 against credits of 300 and 200 comes to 0 and passes.
  if (balance !== 0n) throw new Error('Journal evidence is unbalanced');
  return joined(texts);
}

/** Undefined when the record doesn't say enough; empty for kinds without details. */
export function detailEvidence(record: RecoveryRecord, home: string | undefined): string | undefined {
  // Kinds such as invoice and expense give the empty text on both sides, so they never differ in
  // details.
  if (Object.hasOwn(ITEM_KEYS, record.type)) return itemEvidence(record);
  if (record.type === 'payment') return allocationEvidence(record);
  return record.type === 'journal_entry' ? functionalEvidence(record, home) : '';
}

function itemEvidence({ type, items }: RecoveryRecord): string | undefined {
  const keys = ITEM_KEYS[type] ?? [];
  // Without a list nothing is known, but an empty list is an answer and gives an empty text.
  if (!Array.isArray(items)) return undefined;
  if (items.some((item: Fields) => keys.some((key) => (item[key] ?? null) === null))) return undefined;
  return joined(
    items.map((item: Fields) => {
      // One side may hold the scaled number and the other the decimal: "15000" and "1.5" give the
      // same text.
      const quantity = item.qty_scaled ?? scaledQuantity(item.qty);
      if (!isDigits(quantity)) throw new Error('Recovery quantity must be an exact scaled string');
      if (!keys.every((key) => !key.endsWith('_minor') || isDigits(item[key]))) {
        throw new Error('Recovery item money must be exact strings');
      }
      return JSON.stringify([quantity, ...keys.map((key) => item[key])]);
    }),
  );
}

/** "1.5" is 15000 ten-thousandths. */
function scaledQuantity(quantity: unknown): string {
  const units = decimalUnits(quantity, 4);
  if (units === undefined) throw new Error('Recovery quantity must be an exact decimal string');
  return String(units);
}

function allocationEvidence({ allocations }: RecoveryRecord): string | undefined {
  if (!Array.isArray(allocations)) return undefined;
  return joined(
    allocations.map((allocation: Fields) => {
      const { amount_minor } = allocation;
      if (!isDigits(amount_minor)) throw new Error('Recovery allocation money must be exact strings');
      const targets = TARGETS.map((target) => allocation[target] ?? null);
      // An allocation settles exactly one document. With 500 on an invoice "i1" the text is
      // [null,null,"i1",null,"500"], so the position tells the kind of target.
      if (targets.filter((target) => target !== null).length !== 1) {
        throw new Error('Recovery allocation target is ambiguous');
      }
      return JSON.stringify([...targets, amount_minor]);
    }),
  );
}

/** The amounts of an entry in the business's own currency. */
function functionalEvidence(record: RecoveryRecord, home: string | undefined): string | undefined {
  const { lines, aging_context: context } = record;
  const facts = isRecord(context) ? context : {};
  // The server names them only where they differ from the lines.
  const isAtHome = facts.functional_lines == null && record.currency === home;
  // An entry already in the business's own currency needs no separate amounts, so they are made
  // from its lines.
  const { functional_currency: currency, functional_lines: own } = isAtHome ? linesAtHome(record) : facts;
  if (!Array.isArray(lines) || !isCurrency(currency)) return undefined;
  if (!Array.isArray(own) || own.length !== lines.length) return undefined;
  let balance = 0n;
  const texts = own.map((line: Fields) => {
    const { debit, credit } = checkFunctional(line, lines, record, currency);
    balance += BigInt(debit) - BigInt(credit);
    // `line.currency` is that of the transaction, though the amounts are in the business's own.
    // For USD 1000 booked as EUR 920 the text is [1,"USD","920","0"], and EUR stands once in front
    // of all lines.
    return JSON.stringify([line.line_no, line.currency, debit, credit]);
  });
  // Balanced transaction amounts don't prove this, since each converted line may have been rounded
  // by itself.
  if (balance !== 0n) {
    throw new Error('Functional journal evidence does not balance exactly; keep this book for review');
  }
  const numbers = new Set(own.map(({ line_no }: Fields) => line_no));
  // The lists are equally long, so unique numbers that cover the entry's lines pair them one to
  // one.
  if (numbers.size !== own.length || !lines.every(({ line_no }: Fields) => numbers.has(line_no))) {
    throw new Error('Functional journal evidence has invalid line identities');
  }
  return JSON.stringify([currency, texts.sort()]);
}

const linesAtHome = ({ currency, lines }: RecoveryRecord): Fields => ({
  functional_currency: currency,
  functional_lines:
    Array.isArray(lines) &&
    lines.map(({ line_no, debit_minor: debit, credit_minor: credit }: Fields) => ({
      line_no,
      currency,
      debit,
      credit,
    })),
});

function checkFunctional(line: Fields, lines: readonly Fields[], record: RecoveryRecord, functional: string) {
  const { line_no, currency, debit, credit } = line;
  if (!isLineNumber(line_no) || !isCurrency(currency) || !isDigits(debit) || !isDigits(credit)) {
    throw new Error('Functional journal evidence is incomplete or inexact');
  }
  // Lines are paired by number, not by place, as the two lists may be in different order.
  const nominal = lines.find((other) => other.line_no === line_no);
  if (!nominal || currency !== record.currency) {
    throw new Error('Functional journal evidence has a different transaction currency or line identity');
  }
  const isOver = (amount: unknown) => BigInt(String(amount)) > 0n;
  const { debit_minor, credit_minor } = nominal;
  // Only a positive amount on the opposite side fails. Zero is allowed, so a tiny debit that
  // converts to 0 still passes.
  if ((isOver(debit_minor) && isOver(credit)) || (isOver(credit_minor) && isOver(debit))) {
    throw new Error('Functional journal evidence has an amount on the wrong side');
  }
  // In one currency there is nothing to convert, so the digits must be identical.
  if (functional === record.currency && (debit !== debit_minor || credit !== credit_minor)) {
    throw new Error('Same-currency functional evidence differs from the transaction amounts');
  }
  return { debit, credit };
}

const joined = (texts: string[]) => texts.sort().join('|');

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';

const isLineNumber = (value: unknown) => Number.isSafeInteger(value) && Number(value) >= 1;

const isCurrency = (value: unknown): value is string => typeof value === 'string' && /^[A-Z]{3}$/.test(value);
