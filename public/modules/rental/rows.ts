/*
 * Turns the server's untyped rental answers into checked values and supplies the words and badges
 * that show them. Each reader is a table of field checks, built from small checks that several
 * tables share. The row types are derived from the readers, so changing a table also changes what
 * the pages may use. No state is kept: the readers take an answer, and the display helpers take
 * fields of what was read.
 */
import { isDigits, isSignedDigits } from '../../../packages/shared/exact-text.ts';
import type { Choice } from '../../components/choices.ts';
import { type BadgeTone, badge } from '../../core/badge.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { ownText } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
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

/** How the pages of a rental read the server's answers. */

const UNAVAILABLE = 'Rental data is unavailable.';
const NO_RECORDS = 'Rental records are unavailable.';
const NO_HISTORY = 'Saved rental history is unavailable.';
const NO_AMOUNTS = 'Rental amounts are unavailable.';
const NO_AVAILABILITY = 'Rental availability is unavailable.';

/**
 * Gives each list row a checked id and version beside the fields its table names. The table is
 * spread last, so one that names `id` or `version` itself would replace the shared check.
 */
const rowsOf = <Table extends FieldTable>(table: Table) =>
  listOf(
    recordOf({ id: must(isDocumentId, NO_RECORDS), version: must(isCount, NO_RECORDS), ...table }, NO_RECORDS),
    UNAVAILABLE,
  );
const text = must(isFilledText, NO_RECORDS);

/**
 * The kinds stand here, in the check below and in KINDS. A new kind has to go into all three.
 */
export type AssetKind = 'equipment' | 'property';
const kind = must(isOneOf('equipment', 'property'), NO_RECORDS);

export const readAssets = rowsOf({ identity: text, kind, active: must(isBoolean, NO_RECORDS) });
export type Asset = ReturnType<typeof readAssets>[number];

/** The assets as a form chooses among them. */
export const assetChoices = (answer: unknown): Choice[] =>
  readAssets(answer).map((asset) => ({ ...asset, name: asset.identity }));

/**
 * Spread into agreement rows and conflicts alike, so both name their days the same way.
 */
const period = { start_date: text, end_date: text };

export const readAgreements = rowsOf({
  title: text,
  asset_identity: text,
  customer_name: text,
  status: text,
  ...period,
});
export type AgreementRow = ReturnType<typeof readAgreements>[number];

/**
 * A conflict is read without an id or version, so it can be shown but doesn't identify its
 * agreement.
 */
const conflict = recordOf({ title: text, status: text, ...period }, NO_AVAILABILITY);

export const readAvailability = recordOf(
  {
    id: must(isDocumentId, NO_AVAILABILITY),
    version: must(isCount, NO_AVAILABILITY),
    identity: text,
    description: text,
    kind,
    active: must(isBoolean, NO_AVAILABILITY),
    available: must(isBoolean, NO_AVAILABILITY),
    currently_checked_out: must(isBoolean, NO_AVAILABILITY),
    conflicts: listOf(conflict, NO_AVAILABILITY),
  },
  NO_AVAILABILITY,
);
export type Availability = ReturnType<typeof readAvailability>;

const id = must(isDocumentId, NO_HISTORY);
const saved = must(isFilledText, NO_HISTORY);
/**
 * For fields that not every agreement or movement has, such as the return date. Callers must
 * handle the absent case.
 */
const maybe = optional(must(isText, NO_HISTORY));
/**
 * Digits without a sign, kept as text. A movement's delta can go either way and uses the signed
 * check instead.
 */
const minor = must(isDigits, NO_AMOUNTS);

const charge = recordOf({ id, from_date: saved, to_date: saved, net_minor: minor }, NO_HISTORY);
const billing = recordOf(
  { charge_id: id, sale_id: id, invoice_no: saved, status: saved, paid_minor: minor },
  NO_HISTORY,
);
const movement = recordOf(
  {
    id,
    kind: must(isOneOf('receipt', 'refund', 'reversal'), NO_HISTORY),
    movement_date: saved,
    reason: saved,
    delta_minor: must(isSignedDigits, NO_AMOUNTS),
    reverses_id: maybe,
    reversal_id: maybe,
    cash_account_id: id,
    liability_account_id: id,
  },
  NO_HISTORY,
);

/**
 * The currency is read once, on the agreement. The minor amounts inside charges, billings and
 * deposit carry none of their own, so they have to be shown with this one.
 */
export const readAgreement = recordOf(
  {
    id,
    version: must(isCount, NO_HISTORY),
    title: saved,
    status: saved,
    customer_name: saved,
    asset: recordOf({ id, identity: saved }, NO_HISTORY),
    start_date: saved,
    end_date: saved,
    checkout_date: maybe,
    return_date: maybe,
    currency: must(isCurrencyCode, NO_AMOUNTS),
    deposit_minor: minor,
    taxable: must(isBoolean, NO_HISTORY),
    charges: listOf(charge, NO_HISTORY),
    billings: listOf(billing, NO_HISTORY),
    deposit: recordOf(
      {
        held_minor: must(isDigits, NO_HISTORY),
        owed_minor: must(isDigits, NO_HISTORY),
        liability_account_id: maybe,
        movements: listOf(movement, NO_HISTORY),
      },
      NO_HISTORY,
    ),
  },
  NO_HISTORY,
);
export type Agreement = ReturnType<typeof readAgreement>;
export type Charge = Agreement['charges'][number];
export type Movement = Agreement['deposit']['movements'][number];

const KINDS: Readonly<Record<AssetKind, string>> = { equipment: 'Equipment', property: 'Property' };
export const KIND_CHOICES = Object.entries(KINDS);
export const kindWord = (name: AssetKind): string => KINDS[name];

export const activeBadge = ({ active }: Fields): TrustedMarkup => (active ? badge('Active', 'ok') : badge('Archived'));

/**
 * Keyed by any string because a status is only checked as filled text. One that isn't in the table
 * gives undefined, which both functions below allow for.
 */
const STATES: Readonly<Record<string, readonly [word: string, tone: BadgeTone]>> = {
  reserved: ['Reserved', 'info'],
  checked_out: ['Checked out', 'warn'],
  returned: ['Returned', 'ok'],
  closed: ['Closed', 'plain'],
  cancelled: ['Cancelled', 'plain'],
};

/** How people call the state of an agreement. */
export const stateWord = (status: string): string => STATES[status]?.[0] ?? status;

export function stateBadge(status: string): TrustedMarkup {
  // 'returned' gives the word 'Returned' with the tone 'ok'. An unlisted status gives an empty
  // list, so `word` is undefined and the status is shown as it came.
  const [word, tone] = STATES[status] ?? [];
  return word ? badge(word, tone) : ownText(status);
}

/**
 * Looked up by the kinds the movement check admits, so a kind added there needs a word here too.
 */
const MOVEMENT_WORDS = { receipt: 'Received', refund: 'Refunded', reversal: 'Correction' } as const;
export const movementWord = ({ kind }: Movement): string => MOVEMENT_WORDS[kind];

/** From one day to another, in the order in which the person reads. */
export const daysMarkup = (from: string, to: string): TrustedMarkup =>
  safeHtml(html`<span>${dateMarkup(from)} – ${dateMarkup(to)}</span>`);

/** The same for the question before something is sent. */
export const daysText = (from: string, to: string): string => `${fmt.date(from)} – ${fmt.date(to)}`;
