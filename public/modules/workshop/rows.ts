/*
 * Checks the server's answers for the workshop and gives them their types. Each reader is built
 * from a table of fields, and the row types are derived from the readers, so a field is added in
 * one place and the types follow. The lists use short tables with id and version added by rowsOf,
 * while a single order or asset has a fuller one. Each check carries the sentence that belongs to
 * its part of the data.
 */
import { isDigits } from '../../../packages/shared/exact-text.ts';
import type { Choice } from '../../components/choices.ts';
import { badge } from '../../core/badge.ts';
import {
  type Fields,
  type FieldTable,
  isBoolean,
  isCount,
  isCurrencyCode,
  isFilledText,
  isOneOf,
  isText,
  listOf,
  must,
  optional,
  recordOf,
} from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { WORK_ORDER_STATUSES } from '../../shared/work-orders.ts';

/** How the pages of a workshop read the server's answers. */

const UNAVAILABLE = 'Workshop data is unavailable.';
const NO_RECORDS = 'Workshop records are unavailable.';
const NO_TERMS = 'Saved workshop terms are unavailable.';
const NO_AMOUNTS = 'Workshop amounts are unavailable.';
const NO_HISTORY = 'Customer asset history is unavailable.';

/**
 * What lists and single records have in common. The version is later sent back as expected_version
 * when a record is changed.
 */
const identified = (sentence: string) => ({ id: must(isDocumentId, sentence), version: must(isCount, sentence) });
const rowsOf = <Table extends FieldTable>(table: Table) =>
  listOf(recordOf({ ...identified(NO_RECORDS), ...table }, NO_RECORDS), UNAVAILABLE);
const shown = must(isFilledText, NO_RECORDS);

export const readAssets = rowsOf({ identity: shown, customer_name: shown, active: must(isBoolean, NO_RECORDS) });
export type AssetRow = ReturnType<typeof readAssets>[number];

/** The assets as a form chooses among them. */
export const assetChoices = (answer: unknown): Choice[] => readAssets(answer).map(assetChoice);

/**
 * Keeps all fields of the row and adds the name that a choice needs: "AB-123" of "Customer 7"
 * reads "AB-123 · Customer 7".
 */
export const assetChoice = (asset: AssetRow): Choice => ({
  ...asset,
  name: [asset.identity, asset.customer_name].join(' · '),
});

/**
 * An order may have no technician yet and no invoice, so only these two may be missing. A status
 * outside WORK_ORDER_STATUSES is refused.
 */
export const readWorkOrders = rowsOf({
  title: shown,
  asset_identity: shown,
  customer_name: shown,
  staff_name: optional(shown),
  billing_status: optional(shown),
  status: must(isOneOf(...WORK_ORDER_STATUSES), NO_RECORDS),
});
export type WorkOrderRow = ReturnType<typeof readWorkOrders>[number];

const saved = must(isFilledText, NO_TERMS);
const maybe = optional(must(isText, NO_TERMS));
/**
 * Amounts stay text in minor units and never become a number here. The invoice form passes
 * net_minor to BigInt, which throws on text such as "12.50", so this check must not be loosened.
 */
const minor = must(isDigits, NO_AMOUNTS);
const status = must(isOneOf(...WORK_ORDER_STATUSES), NO_TERMS);

/**
 * Parts and labour have the same shape and share this reader.
 */
const lines = listOf(
  recordOf(
    {
      id: saved,
      name: saved,
      quantity: saved,
      unit_minor: minor,
      discount_minor: minor,
      net_minor: minor,
      taxable: must(isBoolean, NO_TERMS),
    },
    NO_TERMS,
  ),
  NO_TERMS,
);

/**
 * The amounts stand beside the currency in which they are shown. Billing is missing until there is
 * an invoice, and the pages rely on that to tell whether one exists.
 */
export const readWorkOrder = recordOf(
  {
    ...identified(NO_TERMS),
    title: saved,
    status,
    asset_id: saved,
    asset: recordOf({ identity: saved, customer_name: saved }, NO_TERMS),
    staff_id: maybe,
    staff_name: maybe,
    approval_reference: maybe,
    correction_reason: maybe,
    currency: must(isCurrencyCode, NO_AMOUNTS),
    net_minor: minor,
    taxable_minor: minor,
    terms: recordOf({ parts: lines, labour: lines }, NO_TERMS),
    billing: optional(recordOf({ sale_id: saved, invoice_no: saved, status: saved, total_minor: minor }, NO_TERMS)),
  },
  NO_TERMS,
);
export type WorkOrder = ReturnType<typeof readWorkOrder>;
export type SavedLine = WorkOrder['terms']['parts'][number];

const told = must(isText, NO_HISTORY);

/**
 * Texts are checked with isText here, also the status in the history, which isn't held to the
 * known statuses as that of an order is.
 */
export const readAsset = recordOf(
  {
    ...identified(NO_HISTORY),
    identity: told,
    customer_name: told,
    description: told,
    kind: told,
    active: must(isBoolean, NO_HISTORY),
    history: listOf(
      recordOf({ id: must(isDocumentId, NO_HISTORY), title: told, status: told }, NO_HISTORY),
      NO_HISTORY,
    ),
  },
  NO_HISTORY,
);
export type Asset = ReturnType<typeof readAsset>;

export const KINDS = [
  ['vehicle', 'Vehicle'],
  ['equipment', 'Equipment'],
] as const;
/**
 * A kind that isn't listed is shown by its own word: "vehicle" gives "Vehicle", while "boat" stays
 * "boat".
 */
export const kindWord = (kind: string): string => KINDS.find(([name]) => name === kind)?.[1] ?? kind;

/**
 * Asks for no more than an active field, so it serves the rows of the list and the single asset
 * alike.
 */
export const activeBadge = ({ active }: Fields) => (active ? badge('Active', 'ok') : badge('Archived'));
