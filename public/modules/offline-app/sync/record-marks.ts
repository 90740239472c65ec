import { QTY_SCALE } from '../../../../packages/accounting-core/calculators/exact-units.ts';
import { type SentWay, sentWay } from '../../../../packages/accounting-core/ways-to-pay.ts';
import { divRound } from '../../../../packages/shared/decimal.ts';
import type { BookPayment, Party, SyncMarks } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

/** Ids and marks by which the server knows the records of the shell's lists, and how their values are written for it. */
export interface RecordMarkFunctions {
  partyByCode(list: readonly Party[], code: string | undefined, name?: string): Party | null;
  partyForPayment(payment: BookPayment): Party | null;
  ensureUid(record: SyncMarks): string;
  stableOpId(record: SyncMarks): string;
  /**
   * Changes a party, item or account head. What is new in it is sent again, as a new operation, and only that: another device
   * may have changed the rest. False when nothing is new.
   */
  editRecord<Edited extends SyncMarks>(record: Edited, edit: Partial<Edited>): boolean;
  /** Parts per million of a percentage; null when it can't be read, never 0 then. */
  ratePpm(percent: unknown): number | null;
  wireMethod(mode: string | undefined): SentWay;
  /** Minor units as plain decimal text of the business's currency. */
  importMoneyText(minor: bigint | number): string;
  /** A quantity (times 10,000) at a unit price, rounded half away from zero. */
  extendMinor(scaled: bigint, unitMinor: bigint): bigint;
}

declare module '../context.ts' {
  interface ShellFunctions extends RecordMarkFunctions {}
}

/** Ways of paying that forms call otherwise than the server. */
const PAY_METHOD: ReadonlyMap<string, SentWay> = new Map([
  ['bank transfer', 'bank'],
  ['cheq', 'cheque'],
  ['online', 'mobile'],
]);

const PERCENT = /^(-?)(\d+)(?:\.(\d+))?$/;

export function installRecordMarks(shell: Shell): RecordMarkFunctions {
  const { D } = shell;

  function partyByCode(list: readonly Party[], code: string | undefined, name?: string): Party | null {
    const known = code ? list.find(({ c, uid }) => c === code || uid === code) : undefined;
    if (known || !name) return known ?? null;
    // With two parties of that name, nobody knows which one is meant.
    const [only = null, another] = list.filter(({ n }) => n === name);
    return another ? null : only;
  }

  return {
    partyByCode,
    partyForPayment: ({ dir, cust, sup, party }) =>
      dir >= 0 ? partyByCode(D.customers, cust, party) : partyByCode(D.suppliers, sup, party),

    ensureUid(record) {
      record.uid ||= shell.newUid();
      return record.uid;
    },

    stableOpId(record) {
      record.oid ||= globalThis.ZarlenUploader?.newOpId() ?? shell.newUid();
      return record.oid;
    },

    editRecord(record, edit) {
      const changed = Object.entries(edit).filter(([field, value]) => !isSameValue(Reflect.get(record, field), value));
      if (changed.length === 0) return false;
      // An edit that waits from an earlier release doesn't say what it changed: all of the record goes with it.
      const isUntold = !record.sy && record.srv && !record.ed;
      Object.assign(record, Object.fromEntries(changed), { fresh: true });
      if (record.sy) record.srv = record.sy;
      delete record.sy;
      delete record.oid;
      const at = globalThis.ZarlenUploader?.nextHlc();
      if (at && !isUntold) record.ed = { ...record.ed, ...Object.fromEntries(changed.map(([field]) => [field, at])) };
      return true;
    },

    ratePpm(percent) {
      const [, sign = '', whole, decimals = ''] = PERCENT.exec(String(percent ?? '').trim()) ?? [];
      return whole === undefined ? null : Number(sign + whole + decimals.slice(0, 4).padEnd(4, '0'));
    },

    wireMethod(mode) {
      const word = (mode || 'cash').trim().toLowerCase();
      return PAY_METHOD.get(word) ?? sentWay(word);
    },
    importMoneyText: (minor) => shell.majorOf(minor),
    extendMinor: (scaled, unitMinor) => divRound(scaled * unitMinor, QTY_SCALE),
  };
}

/** Compares stored values. Of amounts, zeros at the end mean nothing: 1.50 is 1.5. But "Cola 1.0" isn't "Cola 1". */
const isSameValue = (one: unknown, other: unknown) => plain(one) === plain(other);
const plain = (value: unknown) => String(value ?? '').replace(/^(-?\d+)(?:\.0+|(\.\d*[1-9])0+)$/, '$1$2');
