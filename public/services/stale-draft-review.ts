import { html, safeHtml } from '../core/markup.ts';
import { createModal } from '../core/modal.ts';
import { accountTitle } from './ledger/account-name.ts';

/** The server's record of an invoice or a bill, as far as it is shown. */
export type DraftRevision = Readonly<Record<string, unknown>> & { readonly lines?: readonly DraftLine[] };
type DraftLine = Readonly<Record<string, unknown>>;

/** An account as the server lists it. */
type Account = Readonly<Record<string, unknown>>;

/** A label and what it names. */
type Fact = readonly [label: string, value: unknown];

/**
 * Shows the newest saved revision of a draft that somebody else has changed meanwhile. True when the person takes it as
 * the base of the fields that are being edited. Nothing is saved here.
 */
export function reviewLatestDraft(
  current: DraftRevision,
  kind: 'invoice' | 'bill',
  accounts: readonly Account[] = [],
): Promise<boolean> {
  const [title = [], ...rows] = [...headOf(current, kind), ...linesOf(current, kind, accounts)];
  const markup = html`<div class="dialog">
    <h3>${safeHtml(factsOf(title))}</h3>
    ${safeHtml(rows.map((row) => html`<p>${safeHtml(factsOf(row))}</p>`).join(''))}
    <p>Keep your current field values and use this latest revision as their base? Review every field before saving.</p>
    <div class="dialog__actions">
      <button type="button" class="btn btn--ghost" data-close>Cancel</button>
      <button type="button" class="btn btn--primary" data-accept>Use latest revision</button>
    </div>
  </div>`;
  return new Promise((resolve) => {
    let accepted = false;
    const { el, close } = createModal(markup, { onClose: () => resolve(accepted) });
    const accept = el.querySelector<HTMLElement>('[data-accept]');
    accept?.addEventListener('click', () => {
      accepted = true;
      close();
    });
    accept?.focus();
  });
}

function headOf(current: DraftRevision, kind: 'invoice' | 'bill'): Fact[][] {
  return [
    [
      [`Latest ${kind}:`, current.invoice_number ?? current.bill_number],
      ['revision', current.revision],
    ],
    [['Party:', current.customer_name ?? current.supplier_name]],
    [
      ['Date:', current.date],
      ['Due:', current.due_date],
    ],
    [
      ['Currency:', current.currency],
      ['Total:', current.total],
    ],
    [['Notes:', current.notes]],
    ...(kind === 'bill' ? [[['Purchase order reference:', current.po_reference] as const]] : []),
  ];
}

function linesOf({ lines = [] }: DraftRevision, kind: 'invoice' | 'bill', accounts: readonly Account[]): Fact[][] {
  return lines.map((line, at) => [
    [`${at + 1}.`, line.description],
    ['account', accountOf(line, accounts)],
    ['quantity', line.quantity],
    ['price', line.unit_price_exact ?? line.unit_price],
    ['discount', `${line.discountPercent ?? line.discount_percent}%`],
    ['tax', `${line.taxPercent ?? line.tax_percent}%`],
    ...(kind === 'bill'
      ? ([
          ['tax code', line.tax_code],
          ['price mode', line.price_mode],
        ] as const)
      : []),
  ]);
}

function accountOf(line: DraftLine, accounts: readonly Account[]): string {
  const id = line.account_id ?? line.accountId;
  const account = accounts.find((candidate) => candidate.id === id);
  return account ? accountTitle(account) : `Account details unavailable (${id})`;
}

/** Labels are translated; business data never is, and keeps its own writing direction. */
const factsOf = (facts: readonly Fact[]) =>
  facts.map(([label, value]) => html`<span>${label}</span> <bdi data-no-i18n>${value}</bdi>`).join(' · ');
