import { writeShortDecimal } from '../../packages/shared/decimal.ts';
import { decimalUnits, isDigits, isSignedDigits } from '../../packages/shared/exact-text.ts';
import { pageMoney } from '../shared/money.ts';
import { type Fields, isText, refuse } from './answers/answer-reading.ts';

/** Materials are measured finer than goods are sold. */
const DECIMALS = 6;

const COSTS = ['actual_material_minor', 'actual_labor_minor', 'actual_overhead_minor'];

/** What is still to be issued, never below zero. */
export function remainingProductionQuantity(required: unknown, issued: unknown): string {
  const remaining = readQuantity(required) - readQuantity(issued);
  return writeQuantity(remaining > 0n ? remaining : 0n);
}

export function productionQuantityText(quantity: unknown): string {
  return writeQuantity(readQuantity(quantity));
}

/** A typed quantity, above zero and with no more decimals than its field takes. */
export function productionInputQuantity(quantity: unknown, decimals: number): string {
  const units = readQuantity(quantity);
  if (units === 0n) refuse('Enter a quantity above zero');
  const text = writeQuantity(units);
  if (decimalUnits(text, decimals) === undefined) refuse(`Use at most ${decimals} decimal places`);
  return text;
}

/** Null, never zero, for a cost that can't be read. */
export function productionMoneyText(minor: unknown, currency: string | null | undefined): string | null {
  const digits = wholeText(minor);
  if (!currency || !isSignedDigits(digits)) return null;
  try {
    return pageMoney().format(digits, currency);
  } catch {
    return null;
  }
}

/** What an order has cost so far; null as soon as one part of it isn't known. */
export function productionCostTotal(order: Fields): bigint | null {
  const parts = COSTS.map((name) => wholeText(order[name]));
  return parts.every(isDigits) ? parts.reduce((sum, digits) => sum + BigInt(digits), 0n) : null;
}

function readQuantity(quantity: unknown): bigint {
  if (!isText(quantity) && !Number.isSafeInteger(quantity)) refuse('Production quantity is unavailable or inexact');
  return (
    decimalUnits(String(quantity).trim(), DECIMALS) ??
    refuse('Production quantities require exact non-negative decimals with at most six places')
  );
}

function writeQuantity(units: bigint): string {
  return writeShortDecimal(units, DECIMALS);
}

/** Minor units as text; empty for what can't be any. */
function wholeText(minor: unknown): string {
  const isWhole = isText(minor) || typeof minor === 'bigint' || Number.isSafeInteger(minor);
  return isWhole ? String(minor) : '';
}
