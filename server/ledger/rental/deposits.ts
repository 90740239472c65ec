/*
 * Takes in and pays back the deposit of a rental agreement, corrects such movements, and tells
 * what is held. Rows in the deposits table are only added, and the held amount is their signed
 * sum, worked out anew at each reading. A movement or a correction first asks whether the same
 * request came before, then checks the agreement, the limits and the date, and only then writes
 * its row, its journal entry and a note on the agreement. The checks read the table the row goes
 * into, so they have to come before the insert. Fresh and repeated requests are answered alike,
 * from the stored row.
 */
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { isSystemAccount, liveAccount } from '../accounts/accounts.ts';
import { postJournalEntry, reverseJournalEntry } from '../accounts/journal.ts';
import { confirmDate, isClosed } from '../accounts/periods.ts';
import { majorText } from '../amounts.ts';
import { nextNumber } from '../document-numbers.ts';
import { entriesOf } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { moneySource } from '../money/money-source.ts';
import { owedByCustomer } from '../parties.ts';
import { tell } from '../record.ts';
import { taxAccounts } from '../tax/tax-accounts.ts';
import { askedBefore } from '../versions.ts';
import { changeContract, latestContract } from './contract-rows.ts';

/**
 * The deposit of a rental agreement: money of the customer's that the business holds, so a liability, never revenue. What the
 * customer owes for days or damage is invoiced and paid by itself.
 */
export interface Deposit {
  /** The id of the movement, as the screen gave it. */
  readonly id: string;
  /**
   * The version of the agreement, not of the deposit, that the caller had before them.
   */
  readonly expected_version: number;
  readonly kind: 'receipt' | 'refund';
  readonly movement_date: string;
  /**
   * Above zero for a refund as well: the sign comes from the kind.
   */
  readonly amountMinor: number;
  readonly cash_account_id: string;
  readonly liability_account_id: string;
  readonly reason: string;
}

interface Correction {
  readonly id: string;
  readonly expected_version: number;
  /**
   * The day the user was shown for the correction. It is checked again on arrival, since a period
   * may have been closed in between.
   */
  readonly expected_reversal_date: string;
  readonly reason: string;
}

/**
 * Ties a journal entry to its movement. Corrections look the entry up by this same value, so
 * entries posted under another one would not be found.
 */
const SOURCE = 'rental_deposit';

/** The states of an agreement in which a deposit is taken, or paid back. */
const OPEN_IN = { receipt: ['reserved', 'checked_out'], refund: ['returned', 'cancelled', 'closed'] } as const;

/** What is held now, or was at the end of a day. */
export const heldDeposit = ({ book }: LedgerCall, contractId: string, day = '9999'): number =>
  Number(
    book.get(
      'SELECT COALESCE(SUM(delta_minor), 0) AS held FROM server_rental_deposits WHERE contract_id = ? AND movement_date <= ?',
      [contractId, day],
    )?.held,
  );

/**
 * Each movement comes with the id of the row that reverses it, or null while it stands. As
 * reverses_id is unique, the join can't double a row. The order is that of entry, not of the
 * movement dates.
 */
const movementsOf = ({ book }: LedgerCall, contractId: string): SqlRow[] =>
  book.all(
    `SELECT m.*, r.id AS reversal_id FROM server_rental_deposits m
     LEFT JOIN server_rental_deposits r ON r.reverses_id = m.id WHERE m.contract_id = ? ORDER BY m.rowid`,
    [contractId],
  );

/** The account that holds what stands of the deposit. Once all was corrected, another can be chosen. */
const liabilityOf = (movements: readonly SqlRow[]) =>
  movements.find(({ kind, reversal_id }) => kind !== 'reversal' && !reversal_id)?.liability_account_id ?? null;

/**
 * A customer whose balance is in their own favour is shown as owing 0, not a negative amount.
 */
export function depositOf(call: LedgerCall, { id, customer_id }: SqlRow) {
  const movements = movementsOf(call, String(id));
  const owed = owedByCustomer(call, String(customer_id));
  return {
    held_minor: String(heldDeposit(call, String(id))),
    /** What the customer owes in all: whoever pays the deposit back has to know. */
    owed_minor: String(owed > 0n ? owed : 0n),
    liability_account_id: liabilityOf(movements),
    movements: movements.map((row) => tell(row, MOVEMENT)),
  };
}

/**
 * Of these, reversal_id is no column of the table but comes from the join in movementsOf, so rows
 * read in another way would lack it.
 */
const MOVEMENT =
  'id kind movement_date delta_minor reason cash_account_id liability_account_id reverses_id reversal_id' as const;

export function moveDeposit(call: Call, contractId: string, deposit: Deposit) {
  const { id, kind, movement_date: date, amountMinor, reason } = deposit;
  const replayed = askedBefore(call, id, { ...deposit, contractId });
  if (!replayed) {
    const contract = latestContract(call, contractId, deposit.expected_version);
    if (!(OPEN_IN[kind] as readonly string[]).includes(String(contract.status))) {
      refuse(
        409,
        'DEPOSIT_STEP',
        kind === 'receipt'
          ? 'A deposit is received before or while the asset is out.'
          : 'A deposit is refunded after the return, or once the agreement is cancelled.',
      );
    }
    // Has to run before the insert, or the new row would count towards what is already held.
    checkAmount(call, contract, deposit);
    confirmDate(call, date);
    const cash = moneySource(call, deposit).id;
    const liability = depositAccount(call, contractId, deposit.liability_account_id);
    // Signed so that a plain sum gives what is held: 5000 received and 2000 refunded are stored as
    // 5000 and -2000, which leaves 3000.
    const delta_minor = kind === 'receipt' ? amountMinor : -amountMinor;
    insert(call.book, 'server_rental_deposits', {
      id,
      contract_id: contractId,
      kind,
      movement_date: date,
      delta_minor,
      reason,
      cash_account_id: cash,
      liability_account_id: liability,
    });
    // A receipt raises cash and the debt to the customer, a refund lowers both. The lines take the
    // unsigned amount, as the side already tells the direction.
    const [debit, credit] = kind === 'receipt' ? [cash, liability] : [liability, cash];
    postJournalEntry(call, {
      date,
      reference: nextNumber(call, 'DEP'),
      memo: `${contract.title} · ${contract.customer_name} · ${reason}`,
      source: { type: SOURCE, id },
      lines: [
        { account: debit, debit: amountMinor },
        { account: credit, credit: amountMinor },
      ],
    });
    changeContract(call, contract, {}, `${kind} ${majorText(call, amountMinor)} · ${reason}`);
  }
  return tellMovement(call, contractId, id, replayed);
}

function checkAmount(call: Call, contract: SqlRow, { kind, amountMinor, movement_date: date }: Deposit): void {
  if (amountMinor <= 0) refuse(422, 'INVALID_AMOUNT', 'Enter an amount greater than zero');
  const id = String(contract.id);
  const held = heldDeposit(call, id);
  // Nothing is paid back on a day on which it hadn't been received.
  const most = kind === 'receipt' ? Number(contract.deposit_minor) - held : Math.min(held, heldDeposit(call, id, date));
  // The limit itself is allowed. With 5000 agreed and 3000 held, up to 2000 can be received. If
  // 3000 came on the 10th and 2000 went back on the 15th, a refund dated the 12th is limited to
  // the 1000 held now, not the 3000 held then.
  if (amountMinor <= most) return;
  const why =
    kind === 'receipt'
      ? 'Only {amount} of the agreed deposit is still due.'
      : 'Only {amount} of the deposit is held on this day.';
  refuse(409, 'DEPOSIT_EXCEEDED', [why, { amount: majorText(call, Math.max(most, 0)) }]);
}

/** An account of its own, which nothing else posts to by itself. A deposit stays in one. */
function depositAccount(call: Call, contractId: string, id: string): string {
  const account = liveAccount(call, id);
  const isFit =
    account.type === 'Liability' && account.active === 1 && account.is_control !== 1 && !isSystemAccount(account);
  const used = liabilityOf(movementsOf(call, contractId));
  // The first standing movement settles the account, and later ones must name the same. Only while
  // none stands is the choice free, and then tax accounts are ruled out.
  if (!isFit || (used ? account.id !== used : taxAccounts(call).has(account.id))) {
    refuse(422, 'BAD_DEPOSIT_ACCOUNT', ['{name} cannot hold this deposit.', { name: String(account.name) }]);
  }
  return String(account.id);
}

/** Takes a movement back by its opposite, on its own day, or today where that day is closed. */
export function reverseDeposit(call: Call, contractId: string, movementId: string, correction: Correction) {
  const { id, expected_reversal_date: expected, reason } = correction;
  const replayed = askedBefore(call, id, { ...correction, contractId, movementId });
  if (!replayed) {
    // No status is asked for here, unlike in moveDeposit: a wrong receipt can be corrected after
    // the asset has come back.
    const contract = latestContract(call, contractId, correction.expected_version);
    const movement = movementsOf(call, contractId).find((one) => one.id === movementId);
    if (!movement) refuse(404, 'DEPOSIT_NOT_FOUND', 'There is no such deposit movement.');
    // A correction is final, and a movement has at most one.
    if (movement.kind === 'reversal' || movement.reversal_id) {
      refuse(409, 'DEPOSIT_CORRECTED', 'This deposit movement was corrected before.');
    }
    const own = String(movement.movement_date);
    // Today is accepted in any case, the movement's own day only while its period is open.
    if (expected !== call.today && (expected !== own || isClosed(call, own))) {
      refuse(409, 'REVERSAL_DATE_CHANGED', 'The day of this correction has changed. Review it again.');
    }
    const delta_minor = -Number(movement.delta_minor);
    // With 3000 received and 2000 refunded, 1000 is held, and taking back the receipt would leave
    // -2000. Once the refund is corrected, 3000 is held again and the receipt can go.
    if (heldDeposit(call, contractId) + delta_minor < 0) {
      refuse(409, 'DEPOSIT_REFUNDED', 'This money was refunded. Correct the refund first.');
    }
    insert(call.book, 'server_rental_deposits', {
      id,
      contract_id: contractId,
      kind: 'reversal',
      movement_date: expected,
      delta_minor,
      reason,
      cash_account_id: movement.cash_account_id ?? null,
      liability_account_id: movement.liability_account_id ?? null,
      reverses_id: movementId,
    });
    const [entry = ''] = entriesOf(call, SOURCE, movementId);
    reverseJournalEntry(call, entry, { date: expected, memo: reason });
    changeContract(call, contract, {}, reason);
  }
  return tellMovement(call, contractId, id, replayed);
}

/**
 * On a repeated request the movement is the stored one, but the held amount is that of now, which
 * later movements may have changed.
 */
function tellMovement(call: Call, contract_id: string, id: string, replayed: boolean) {
  const movement = movementsOf(call, contract_id).find((one) => one.id === id) ?? {};
  return {
    contract_id,
    replayed,
    held_minor: String(heldDeposit(call, contract_id)),
    movement: { ...tell(movement, MOVEMENT), contract_id, currency: call.tenant.currency },
  };
}
