/*
 * Compares the records of a device's book with the server's and reports where they differ, without
 * changing either side. `compare` first refuses sides that can't be compared, then indexes the
 * server's records by kind and id, judges the device's records one by one against that index, and
 * at last lists what only the server has. Version 2 also compares the details of records and the
 * stock. Differences become findings in the report, while malformed or contradictory evidence
 * throws and leaves no report at all.
 */
import { isDigits } from '../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { publish } from '../../shared/publish.ts';
import { detailEvidence, lineEvidence } from './sync-reconciliation-evidence/details.ts';

/** What is compared of each kind of record. Amounts (`…_minor`) are digits, all else is text. */
const FIELDS: Readonly<Record<string, readonly string[]>> = Object.freeze({
  sale: ['total_minor', 'currency', 'sale_date', 'customer_id'],
  purchase: ['total_minor', 'currency', 'purchase_date', 'supplier_id'],
  payment: ['amount_minor', 'currency', 'payment_date', 'party_id'],
  expense: ['amount_minor', 'currency', 'expense_date'],
  invoice: ['amount_total_minor', 'currency', 'issue_date', 'party_id'],
  bill: ['amount_total_minor', 'currency', 'bill_date', 'party_id'],
  journal_entry: ['entry_date', 'currency', 'source_type', 'source_id'],
});

/** A record of one side, with the fields of its kind. What only the shell's book knows has no more than kind and id. */
export interface RecoveryRecord {
  readonly type: string;
  readonly id: string | null;
  readonly [field: string]: unknown;
}

export interface StockEvidence {
  readonly products: number;
  /** The digest of the stock lines, as in the server's manifest. */
  readonly digest: string;
}

interface Side {
  readonly tenantId: string;
  readonly records: readonly RecoveryRecord[];
  readonly stock?: unknown;
  /** The business's own currency. */
  readonly currency?: string | undefined;
}

export interface RecoveryFinding {
  readonly type: string;
  readonly id: string | null;
  readonly status: string;
  readonly fields?: readonly string[];
}

/** What a comparison found. It shows that records are there and say the same, never that the figures are right. */
export interface ReconciliationReport {
  readonly version: 1 | 2;
  readonly tenantId: string;
  /**
   * Counts the device's records, those of unsupported kinds included. What only the server has
   * isn't in it.
   */
  readonly checked: number;
  /** How many of these the server holds with the same content. */
  readonly present: number;
  readonly findings: readonly RecoveryFinding[];
  /**
   * One finding of whatever status is enough for a review, even a record that is merely missing on
   * the device.
   */
  readonly status: 'REVIEW_REQUIRED' | 'IDENTITIES_AND_SELECTED_FIELDS_MATCH';
  readonly financialAcceptance: 'NOT_PROVEN';
  readonly replayed: 0;
}

const evidence = {
  fields: FIELDS,
  // Asks for own keys only, so that a kind named like an inherited property, such as
  // "constructor", isn't taken for a supported one.
  supported: (type: unknown): boolean => typeof type === 'string' && Object.hasOwn(FIELDS, type),
  // The kind is part of the key, because a sale and a bill with the same id are different records.
  identity: (type: string, id: unknown): string => `${type}:${id}`,
  validStock: (value: unknown): value is StockEvidence =>
    isRecord(value) &&
    Number.isSafeInteger(value.products) &&
    Number(value.products) >= 0 &&
    /^[0-9a-f]{64}$/.test(String(value.digest)),
  /** Fails when one of the sides can't be used as evidence. */
  compare,
};

declare global {
  var DodevaVyncReconciliationEvidence: Readonly<typeof evidence> | undefined;
}

export const installReconciliationEvidence = () => publish('DodevaVyncReconciliationEvidence', evidence);

function compare(device: Side & { version?: number }, server: Side & { complete: boolean }): ReconciliationReport {
  checkSides(device, server);
  // A snapshot without a version is compared as version 1, so its stock and details are left out.
  const version = device.version === 2 ? 2 : 1;
  const held = indexed(server.records);
  const seen = new Set<string>();
  const findings: RecoveryFinding[] = [];

  for (const record of device.records) {
    const { type, id } = record;
    // A text is a status without fields, an object names the fields too, and null means that both
    // sides agree. Unsupported kinds skip `judge`, and with it the check for duplicates.
    const finding = evidence.supported(type) ? judge(record) : 'UNSUPPORTED_REVIEW';
    if (typeof finding === 'string') findings.push({ type, id: id ?? null, status: finding });
    else if (finding) findings.push({ type, id, ...finding });
  }
  // `seen` also holds records whose fields differ, so a record that both sides have isn't reported
  // again as missing here.
  for (const [identity, { type, id }] of held) {
    if (evidence.supported(type) && !seen.has(identity)) findings.push({ type, id, status: 'MISSING_ON_DEVICE' });
  }
  // A device record has one finding at most, so the rest are present: 5 records, 1 that differs, 1
  // missing on the server and 2 missing on the device give 5 - 2 = 3. This must come before the
  // stock is compared, whose finding belongs to no record and would lower the number.
  const present = device.records.length - findings.filter(({ status }) => status !== 'MISSING_ON_DEVICE').length;
  if (version === 2) findings.push(...compareStock(device.stock, server.stock));

  function judge(record: RecoveryRecord): string | Pick<RecoveryFinding, 'status' | 'fields'> | null {
    if (!isText(record.id)) return 'NO_STABLE_ID';
    const identity = evidence.identity(record.type, record.id);
    // Two device records with one identity would both match the same server record and count twice
    // as present.
    if (seen.has(identity)) throw new Error('Local snapshot contains duplicate identities');
    seen.add(identity);
    const other = held.get(identity);
    return other ? compareRecords(record, other, version, device.currency) : 'MISSING_ON_SERVER';
  }

  return {
    version,
    tenantId: device.tenantId,
    checked: device.records.length,
    present,
    findings,
    status: findings.length > 0 ? 'REVIEW_REQUIRED' : 'IDENTITIES_AND_SELECTED_FIELDS_MATCH',
    financialAcceptance: 'NOT_PROVEN',
    replayed: 0,
  };
}

function checkSides(device: Side & { version?: number }, server: Side & { complete: boolean }): void {
  // The blank check comes first, as two blank ids would otherwise pass for the same shop.
  if (!isText(device.tenantId) || device.tenantId !== server.tenantId) {
    throw new Error('Recovery snapshots belong to different shops');
  }
  // Against a partial server list, records that exist there would be reported as missing.
  if (server.complete !== true || !Array.isArray(server.records) || !Array.isArray(device.records)) {
    throw new Error('Recovery snapshot is incomplete');
  }
  if (![undefined, 1, 2].includes(device.version)) {
    throw new Error('Unsupported recovery snapshot version; keep this book for review');
  }
}

function indexed(records: readonly RecoveryRecord[]): Map<string, RecoveryRecord> {
  const found = new Map<string, RecoveryRecord>();
  for (const record of records) {
    // The server's side is held to more than the device's: a record without an id stops the
    // comparison here, while on the device it becomes a `NO_STABLE_ID` finding.
    if (!record.type || !isText(record.id)) throw new Error('Server record has no identity');
    const identity = evidence.identity(record.type, record.id);
    if (found.has(identity)) throw new Error('Server snapshot contains duplicate identities');
    found.set(identity, record);
  }
  return found;
}

function compareRecords(device: RecoveryRecord, server: RecoveryRecord, version: 1 | 2, home?: string) {
  const fields = FIELDS[device.type] ?? [];
  for (const record of [device, server]) checkFields(record, fields);
  // A field that one side lacks can't be called different, so it is kept out of `changed`. For a
  // customer, undefined is missing, but null against "c1" is a change.
  const missing = fields.filter((field) => [device, server].some((record) => isMissing(record, field)));
  const changed = fields.filter((field) => !missing.includes(field) && device[field] !== server[field]);
  // Journal lines are compared in both versions, and `lineEvidence` throws when either side's
  // lines are unusable.
  if (device.type === 'journal_entry' && lineEvidence(device) !== lineEvidence(server)) changed.push('lines');
  if (version === 2) {
    const [own, other] = [detailEvidence(device, home), detailEvidence(server, home)];
    if (own === undefined || other === undefined) missing.push('detail_evidence');
    else if (own !== other) changed.push('detail_evidence');
  }

  // The order sets what is reported: a proven difference hides missing fields, and a device record
  // with none of its kind's fields set is called identity only, not incomplete.
  if (changed.length > 0) return { status: 'FIELDS_DIFFER', fields: changed };
  if (!fields.some((field) => isSet(device[field]))) return { status: 'IDENTITY_ONLY_REVIEW' };
  return missing.length > 0 ? { status: 'INCOMPLETE_FIELDS_REVIEW', fields: missing } : null;
}

function checkFields(record: RecoveryRecord, fields: readonly string[]): void {
  // Absent values are left for `isMissing` to judge. An empty string counts as set and therefore
  // throws.
  for (const field of fields.filter((name) => isSet(record[name]))) {
    const value = record[field];
    if (!field.endsWith('_minor')) {
      if (!isText(value)) throw new Error('Recovery selected fields must be nonblank strings or null');
    } else if (!isDigits(value)) {
      throw new Error('Recovery money must be exact strings');
    }
  }
}

/** An amount, a currency or a day is always there; a party may be none. */
const isMissing = (record: RecoveryRecord, field: string): boolean =>
  record[field] === undefined || (record[field] === null && /_minor$|^currency$|_date$/.test(field));

function compareStock(device: unknown, server: unknown): RecoveryFinding[] {
  const stock = { type: 'stock', id: null };
  // Stock that is absent or malformed on either side gives a finding and doesn't throw, so the
  // findings on records survive.
  if (!evidence.validStock(device) || !evidence.validStock(server)) {
    return [{ ...stock, status: 'INCOMPLETE_FIELDS_REVIEW' }];
  }
  if (device.products === server.products && device.digest === server.digest) return [];
  // The same field is named when only the number of products differs.
  return [{ ...stock, status: 'FIELDS_DIFFER', fields: ['quantity_digest'] }];
}

const isSet = (value: unknown) => value !== undefined && value !== null;

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';
