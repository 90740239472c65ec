/*
 * Shows one rental agreement: its facts, its charge periods with their invoices, and its deposit
 * movements. A single reading of the agreement decides which buttons and row actions appear, and
 * the same reading travels inside change to the forms that alter custody, bill a charge or move
 * the deposit. After such a form is saved, the caller is told and the agreement is opened afresh
 * from the server, so later actions do not start from old figures.
 */
import { actionButton, rowAction, rowActions } from '../../components/actions.ts';
import { minorMoney } from '../../components/operations/amounts.ts';
import type { Page } from '../../components/page.ts';
import type { Permits } from '../../components/permissions.ts';
import { recordTable } from '../../components/record-table.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { html, isOffline, safeHtml } from '../../core.ts';
import { type AgreementChange, billCharge, changeCustody, stepsOf } from './agreement-changes.ts';
import { correctDeposit, moveDeposit } from './deposits.ts';
import {
  type Agreement,
  type Charge,
  daysMarkup,
  type Movement,
  movementWord,
  readAgreement,
  stateBadge,
} from './rows.ts';

/** Shows an agreement with its invoices and its deposit, and what the person may do with it now. */
export async function contractDetail(page: Page, id: string, may: Permits, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const agreement = readAgreement(await dialog.get(`/contracts/${encodeURIComponent(id)}`));
  // None of it can wait for the connection.
  const mayChange = may('contract.manage') && !isOffline();
  // Without contract.manage, or offline, there are no steps, no deposit button and no row actions:
  // the view is for reading only.
  const steps = mayChange ? stepsOf(agreement) : [];
  // The result is both the name of the action and the key to its label, so it must match the
  // receipt and refund actions below.
  const deposit = mayChange && may('account.manage') ? depositStep(agreement) : undefined;
  const { charges, deposit: held } = agreement;

  const { closing } = openRecordView(dialog, {
    title: ['{name}', { name: agreement.title }],
    state: stateBadge(agreement.status),
    // Setting innerHTML replaces whatever the body held, so the facts must come first; the
    // charges, the deposit history and the notes are then appended in reading order.
    draw(body) {
      body.innerHTML = factsMarkup(agreement);
      drawCharges(body, agreement, mayChange && may('invoice.create'));
      drawDeposit(body, agreement, mayChange && may('account.manage'));
      const note =
        'Deposits are separate liabilities. Invoice receipts settle customer debt separately. Posted corrections retain the original agreement and journal links.';
      const extra = agreement.status === 'returned' ? html`<p class="note">${inMarkup(EXTRA)}</p>` : '';
      body.insertAdjacentHTML('beforeend', html`${safeHtml(extra)}<p class="note">${inMarkup(note)}</p>`);
    },
    buttons: [
      ...steps.map(({ status, label }) => actionButton(status, label, { isMain: status !== 'cancelled' })),
      deposit ? actionButton(deposit, DEPOSIT_LABELS[deposit]) : '',
    ].join(''),
    actions: {
      ...Object.fromEntries(steps.map((step) => [step.status, () => changeCustody(change, step)])),
      // Both deposit actions stay registered whatever the agreement allows; depositStep decides
      // which one gets a button.
      receipt: () => moveDeposit(change, 'receipt'),
      refund: () => moveDeposit(change, 'refund'),
      // The row actions arrive with the id of their row, which is looked up again in the agreement
      // as it was read.
      bill: (chargeId) => withRecord(charges, chargeId, (charge) => billCharge(change, charge)),
      correct: (movementId) => withRecord(held.movements, movementId, (movement) => correctDeposit(change, movement)),
    },
  });
  // Reopening reads the agreement again, because a saved change leaves the version, the custody
  // status and the held deposit of this reading behind.
  const saved = closing(() => Promise.all([changed(), contractDetail(page, id, may, changed)]));
  // The actions above already refer to change, which works because they run on a later press. It
  // cannot be built sooner, since saved needs the closing that the opened view returns.
  const change: AgreementChange = { page, agreement, saved };
}

const EXTRA =
  'Charge days beyond the agreement, and damage, as a service under New Sale. Refund the deposit once they are paid.';

/**
 * Finds the row by its id and acts on it; an id that matches no row does nothing.
 */
const withRecord = <Row extends { readonly id: string }>(
  rows: readonly Row[],
  id: string,
  act: (row: Row) => unknown,
) => {
  const row = rows.find((one) => one.id === id);
  return row && act(row);
};

const DEPOSIT_LABELS = { receipt: 'Receive rental deposit', refund: 'Refund rental deposit' } as const;

/**
 * At most one deposit step is offered. While the asset is reserved or checked out, it is a receipt
 * as long as less is held than agreed: agreed 50000 and held 20000 gives a receipt, held 50000
 * gives none. In any other status it is a refund, provided something is held.
 */
function depositStep({ status, deposit_minor, deposit }: Agreement): 'receipt' | 'refund' | undefined {
  const held = BigInt(deposit.held_minor);
  if (status === 'reserved' || status === 'checked_out') return BigInt(deposit_minor) > held ? 'receipt' : undefined;
  return held > 0n ? 'refund' : undefined;
}

/**
 * An agreement not yet checked out or returned has no such day, so null, undefined and an empty
 * text all read as not recorded.
 */
const dayOr = (day: string | null | undefined) => (day ? dateMarkup(day) : inMarkup('Not recorded'));

const factsMarkup = ({ asset, customer_name, currency, deposit, ...agreement }: Agreement): string =>
  factList([
    ['Rental asset', asset.identity],
    ['Customer', customer_name],
    ['Agreed days', daysMarkup(agreement.start_date, agreement.end_date)],
    ['Actual check-out', dayOr(agreement.checkout_date)],
    ['Actual return', dayOr(agreement.return_date)],
    ['Agreed refundable deposit', minorMoney(agreement.deposit_minor, currency, agreement.start_date)],
    ['Deposit held', minorMoney(deposit.held_minor, currency)],
  ]);

const heading = (text: string) => html`<h3>${inMarkup(text)}</h3>`;

function drawCharges(body: HTMLElement, { charges, billings, currency, status }: Agreement, mayBill: boolean): void {
  // A charge can be billed only once the asset has gone out; a reserved or cancelled agreement
  // shows its charges without the button.
  const isBillable = mayBill && (status === 'checked_out' || status === 'returned');
  const rows = charges.map((charge) => {
    // An existing billing takes precedence over the button, so a charge that has an invoice is not
    // offered for billing again. Without either, the cell says it is not invoiced.
    const billing = billings.find(({ charge_id }) => charge_id === charge.id);
    return {
      ...charge,
      amount: minorMoney(charge.net_minor, currency, charge.to_date),
      invoice: billing ? billingMarkup(billing, currency) : isBillable ? BILL_BUTTON : inMarkup('Not invoiced'),
    };
  });
  body.insertAdjacentHTML('beforeend', heading('Agreed charge periods'));
  CHARGES.draw(body, { rows });
}

const BILL_BUTTON = rowActions(rowAction('bill', 'Review rental invoice'));

function billingMarkup(billing: Agreement['billings'][number], currency: string): TrustedMarkup {
  // Amounts in minor units arrive as text and are compared as BigInt, which keeps large sums
  // exact. Any paid amount other than zero is shown as a figure, whether it covers the invoice or
  // not.
  const { invoice_no: number, paid_minor: paid } = billing;
  const state =
    BigInt(paid) === 0n ? 'Not paid yet' : (['Paid {amount}', { amount: minorMoney(paid, currency) }] as const);
  return safeHtml(html`${ownText(number)} · ${inMarkup(state)}
    <a href="#/sales?id=${encodeURIComponent(billing.sale_id)}">${inMarkup('Open sale')}</a>`);
}

/**
 * The amount and the invoice cell are prepared by drawCharges, because they need the currency, the
 * billings and the permission, which a single charge does not carry.
 */
const CHARGES = recordTable<Charge & { readonly amount: string; readonly invoice: TrustedMarkup }>(
  'Agreed charge periods',
  [
    { title: 'Period', cell: ({ from_date, to_date }) => daysMarkup(from_date, to_date) },
    { title: 'Amount', cell: ({ amount }) => amount, isFigure: true },
    { title: 'Invoice', cell: ({ invoice }) => invoice },
  ],
);

function drawDeposit(body: HTMLElement, { deposit, currency }: Agreement, mayCorrect: boolean): void {
  body.insertAdjacentHTML('beforeend', heading('Deposit history'));
  // An empty history gets a sentence in place of a table without rows.
  if (deposit.movements.length === 0) {
    body.insertAdjacentHTML('beforeend', html`<p>${inMarkup('No deposit movements recorded.')}</p>`);
    return;
  }
  // A movement can be corrected once: a reversal cannot itself be corrected, nor can a movement
  // that already carries a reversal_id.
  const rows = deposit.movements.map((movement) => ({
    ...movement,
    amount: minorMoney(movement.delta_minor, currency, movement.movement_date),
    isOpen: mayCorrect && movement.kind !== 'reversal' && !movement.reversal_id,
  }));
  MOVEMENTS.draw(body, { rows });
}

/** Enough of an id to tell a correction from others. */
const briefly = (id: string | null | undefined) => id?.slice(0, 8);

const MOVEMENTS = recordTable<Movement & { readonly amount: string; readonly isOpen: boolean }>('Deposit history', [
  {
    title: 'Date',
    cell: ({ movement_date: day }) => dateMarkup(day),
    below: {
      title: 'Reference',
      // A correction shows two shortened ids, its own and that of the movement it takes back;
      // other movements have no second id, and filter drops the gap along with its separator.
      cell: ({ id, reverses_id }) => [id, reverses_id].map(briefly).filter(Boolean).join(' · '),
    },
  },
  {
    title: 'Movement',
    cell: (movement) => inMarkup(movementWord(movement)),
    below: { title: 'Reason', cell: ({ reason }) => reason },
  },
  { title: 'Amount', cell: ({ amount }) => amount, isFigure: true },
  {
    title: 'Actions',
    cell: ({ isOpen }) => (isOpen ? rowActions(rowAction('correct', 'Correct deposit movement')) : ''),
  },
]);
