/*
 * Turns a command review into the single next step offered to a person: a label with either a form
 * to open or a page to show. A ready draft is tested first for a report address, then a ledger
 * destination, then a bank reconciliation, and after that it is looked up in the table that pairs
 * adapters with forms. Where none of these applies, the report and workflow adapters still get a
 * link to their page and other adapters get null. Forms work on copies of the draft stamped with
 * the operation and review id, so their edits do not reach the review.
 */
import { fmt } from '../../core/fmt.ts';
import { type Phrase, say } from '../../core/phrases.ts';
import { handoffCommandDraft } from '../../services/command-draft-handoff.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { searchDestination } from '../../services/search-destination.ts';
import { shellOwnsPage } from '../../services/staff/hosted-menu.ts';
import type { CommandDrafts } from '../../shared/instructions/drafts.ts';
import type { CommandReview } from '../../shared/instructions/review.ts';
import type { Adapter } from '../../shared/instructions/workflows.ts';
import { reportAddress } from './report-address.ts';

/** What a person can do with a review: at most one thing. */
export interface ReadyAction {
  readonly label: Phrase;
  /** Said above the button. */
  readonly about?: Phrase;
  /**
   * Set only on the fallback link to a workflow's page, which carries nothing of the draft along.
   */
  readonly isPlain?: boolean;
  /**
   * Comes from the table row and is false where the row leaves it out. Actions that show a page do
   * not set it.
   */
  readonly danger?: boolean;
  /**
   * Opens the form or review that posts; nothing is posted before the person says yes there. It ends when that is on the screen,
   * and what it refuses is said in the dialog that it was opened from.
   */
  readonly open?: (isCurrent: () => boolean) => Promise<unknown>;
  /** Shows a page instead, with the dialog gone. Fails where the draft names none. */
  readonly show?: () => void;
  /** The page was the answer: nothing is left to do for this instruction. */
  readonly isAnswer?: boolean;
}

/** The draft, stamped with the review that its posting goes under. */
type Stamped<Name extends Adapter> = CommandDrafts[Name] & {
  /**
   * Tells a form which operation it finishes, since several operations can share one adapter.
   */
  readonly command_operation: string;
  readonly command_review_id: string;
};

/**
 * One row of the table. The label is a function where its wording depends on the draft or the
 * review, and a row that is not dangerous leaves danger out.
 */
interface Destination<Draft> {
  readonly label: Phrase | ((draft: Draft, review: CommandReview) => Phrase);
  readonly danger?: true;
  readonly open: Open<Draft>;
}

/** Opens nothing for a review that has gone while the unit was loaded. */
type Open<Draft> = (draft: Draft, review: CommandReview, isCurrent: () => boolean) => Promise<unknown>;

/** The units are large, and most people never need most of them. */
const through =
  <Unit, Draft>(
    load: () => Promise<Unit>,
    open: (unit: Unit, draft: Draft, review: CommandReview) => Promise<unknown>,
  ): Open<Draft> =>
  async (draft, review, isCurrent) => {
    const unit = await load();
    // Asked after the import, since that wait is when the review can go. A stale one resolves
    // quietly. The inner await keeps the promise pending until the form's own opener ends, so a
    // failure there reaches the caller, as a failed import does.
    if (isCurrent()) await open(unit, draft, review);
  };

/**
 * Being mapped over the adapter names, this makes a missing row a type error and gives each row
 * the draft of its own adapter. The three names left out have no form here: actionOf sends
 * bankreview to the reconciliation page, and report and workflow to an address.
 */
type Destinations = {
  readonly [Name in Exclude<Adapter, 'report' | 'workflow' | 'bankreview'>]: Destination<Stamped<Name>>;
};

/**
 * Serves every adapter whose draft can be edited as a journal. Since the draft is typed as the
 * journal one, a row such as prepaid compiles under strict function types only while its own draft
 * fits that shape.
 */
const JOURNAL = {
  label: 'Edit journal and review posting',
  open: through(
    () => import('../journal.ts'),
    (unit, draft: Stamped<'journal'>) => unit.openJournalCommandDraft({ ...draft }),
  ),
};
const BILL = {
  label: 'Review supplier bill draft',
  open: through(
    () => import('../bills.ts'),
    (unit, draft: Stamped<'bill'>) => unit.openBillCommandDraft({ ...draft }),
  ),
};
const PARTY: Destination<Stamped<'party'>> = {
  // The ending of the operation decides, because party and partyarchive share this row. Whatever
  // ends in neither .archive nor .update is worded as a new profile.
  label(_, { command: { operation } }) {
    if (operation.endsWith('.archive')) return 'Review party archival';
    return operation.endsWith('.update') ? 'Review profile changes' : 'Review new party profile';
  },
  open: through(
    () => import('../parties.ts'),
    (unit, draft) => unit.openPartyCommandDraft({ ...draft }),
  ),
};

/** These pages have a form of their own for the draft. */
const handOver = (draft: Stamped<Adapter>, { command, workflow }: CommandReview) =>
  handoffCommandDraft(command.operation, { ...draft }, workflow.route);
/**
 * Sale, purchase and purchasereceipt differ here only by their workflow: its route says where the
 * draft is handed over and its label names the page. A label of "Purchases" gives "Edit purchases
 * and review posting".
 */
const SALE = {
  label: (_: unknown, { workflow }: CommandReview): Phrase => [
    'Edit {page} and review posting',
    { page: say(workflow.label).toLowerCase() },
  ],
  open: handOver,
};

/**
 * Both schedule rows load this module and call the same reviewPrepaidSchedule, so a loan and a
 * prepaid schedule part only in their label and draft.
 */
const schedules = () => import('../../services/reviews/recognition-schedule-review.ts');

/** What finishes each kind of instruction. */
const DESTINATIONS: Destinations = {
  purchasereview: {
    label: 'Review purchase reversal',
    open: through(
      () => import('../../services/reviews/purchase-reversal-review.ts'),
      (unit, draft) => unit.openPurchaseReversalReview(draft),
    ),
  },
  salereview: {
    label: 'Review sale reversal',
    open: through(
      () => import('../../services/reviews/sale-reversal-review.ts'),
      (unit, draft) => unit.openSaleReversalReview(draft),
    ),
  },
  journalreview: {
    label: 'Look at the entry',
    open: through(
      () => import('../journal.ts'),
      (unit, draft) => unit.openJournalReviewDraft(draft),
    ),
  },
  bankreverse: {
    label: 'Review bank reversal',
    danger: true,
    open: through(
      () => import('../../services/reviews/bank-reversal-review.ts'),
      (unit, draft) => unit.reviewBankReversal(draft),
    ),
  },
  inventoryreverse: {
    label: 'Review stock reversal',
    danger: true,
    open: through(
      () => import('../../services/reviews/stock-reversal-review.ts'),
      (unit, draft) => unit.reviewStockReversal(draft),
    ),
  },
  journal: JOURNAL,
  prepaid: JOURNAL,
  recognition: JOURNAL,
  staffexpense: JOURNAL,
  assetjournal: JOURNAL,
  liability: JOURNAL,
  opening: JOURNAL,
  partyopening: JOURNAL,
  bankopening: JOURNAL,
  recognitionschedule: {
    label: 'Review finite recognition schedule',
    open: through(schedules, (unit, draft) => unit.reviewPrepaidSchedule(draft)),
  },
  loanschedule: {
    label: 'Review fixed interest schedule',
    open: through(schedules, (unit, draft) => unit.reviewPrepaidSchedule(draft)),
  },
  budgetplan: {
    label: 'Review budget version',
    open: through(
      () => import('../../services/reviews/budget-plan-review.ts'),
      (unit, draft) => unit.reviewBudgetPlan(draft),
    ),
  },
  period: {
    label: 'Review period action',
    open: through(
      () => import('../../services/reviews/fiscal-period-review.ts'),
      (unit, draft) => unit.reviewFiscalPeriod(draft),
    ),
  },
  budget: {
    label: 'Review draft budget',
    open: through(
      () => import('../../services/reviews/budget-review.ts'),
      (unit, draft) => unit.reviewBudget(draft),
    ),
  },
  stockopening: {
    label: 'Review opening stock',
    open: through(
      () => import('../inventory/opening-stock-review.ts'),
      (unit, draft) => unit.openOpeningStockReview(draft),
    ),
  },
  expense: {
    label: 'Review expense and tax',
    open: through(
      () => import('../expenses.ts'),
      (unit, draft) => unit.openExpenseCommandDraft(draft),
    ),
  },
  asset: {
    label: 'Review asset action',
    open: through(
      () => import('../fixedAssets.ts'),
      (unit, draft) => unit.openAssetCommandDraft(draft),
    ),
  },
  bankmove: {
    label: 'Review bank movement',
    open: through(
      () => import('../cashbook.ts'),
      (unit, draft) => unit.openBankMovementCommandDraft(draft),
    ),
  },
  stock: {
    label: 'Review stock change',
    open: through(
      () => import('../stock-adjustments.ts'),
      (unit, draft, review) =>
        review.command.operation === 'inventory.adjust'
          ? unit.openStockAdjustmentCommandDraft({ ...draft })
          : handOver(draft, review),
    ),
  },
  refund: {
    label: 'Review customer credit refund',
    open: through(
      () => import('../parties/party-adjustment.ts'),
      (unit, draft) => unit.openCustomerRefundCommandDraft(draft),
    ),
  },
  return: {
    label: 'Review goods return',
    open: through(
      () => import('../returns.ts'),
      (unit, draft) => unit.openReturnCommandDraft(draft),
    ),
  },
  bill: BILL,
  assetbill: BILL,
  invoice: {
    label: 'Review invoice draft',
    open: through(
      () => import('../invoicing.ts'),
      (unit, draft) => unit.openInvoiceCommandDraft(draft),
    ),
  },
  payroll: { label: 'Review in Payroll', open: handOver },
  serviceworkflow: {
    label: 'Review service workflow',
    open: through(
      () => import('../services/workflow-review.ts'),
      (unit, draft) => unit.reviewServiceWorkflow(draft),
    ),
  },
  manufacturing: { label: 'Review in Manufacturing', open: handOver },
  party: PARTY,
  partyarchive: PARTY,
  payment: {
    label({ accounting_treatment: treatment, allocations }) {
      // Tested first, so an advance that also has allocations still reads "Review advance". For
      // other treatments the presence of allocations decides.
      if (treatment === 'advance') return 'Review advance';
      return allocations ? 'Review allocated payment' : 'Review on-account payment';
    },
    open: through(
      () => import('../parties/party-payment-review.ts'),
      (unit, draft) =>
        unit.openPartyPaymentReview({
          partyId: draft.party_id,
          kind: draft.direction === 'receipt' ? 'customers' : 'suppliers',
          initial: draft,
        }),
    ),
  },
  sale: SALE,
  purchase: SALE,
  purchasereceipt: SALE,
};

/** The one thing that the review leads to; null while there is nothing but to go on with it. Fails for what can't be opened. */
export function actionOf(review: CommandReview): ReadyAction | null {
  const { status, workflow, command, command_review_id } = review;
  // False unless the status is ready, and otherwise the draft itself, which may still be absent.
  // One test covers both cases.
  const given = status === 'ready' && review.draft;
  if (given) {
    // A deep copy, so that no label function or form can change the review's own draft. The two
    // stamps come last and win over fields of the same name in the draft.
    const draft = structuredClone({ ...given, command_operation: command.operation, command_review_id });
    // This test and the next go by what the draft holds, not by its adapter, and they come before
    // the table. A draft with a report_route therefore becomes a page even if its adapter has a
    // row.
    if ('report_route' in draft) {
      // Worked out now and not in show, so that a failure comes out of actionOf before any button
      // is offered.
      const hash = reportAddress({ ...draft }, command.operation);
      return {
        label: ['Open {page}', { page: say(workflow.label) }],
        isAnswer: true,
        show: () => location.assign(hash),
      };
    }
    if ('destination' in draft) return ledgerAction(draft.destination, draft.balance);
    if (workflow.adapter === 'bankreview') return reconciliationAction({ ...draft });
    // Own keys only, so that a name inherited from Object.prototype, such as "constructor", is not
    // taken for a row.
    const destination = Object.hasOwn(DESTINATIONS, workflow.adapter)
      ? // The table pairs each adapter with its own draft.
        (DESTINATIONS[workflow.adapter as keyof Destinations] as Destination<unknown>)
      : undefined;
    if (destination) {
      const { label, danger = false, open } = destination;
      return {
        label: typeof label === 'function' ? label(draft, review) : label,
        danger,
        // Each press gets a fresh clone. A form that changed its draft and was closed leaves the
        // next opening with the original values.
        open: (isCurrent) => open(structuredClone(draft), review, isCurrent),
      };
    }
  }
  // Reached with no ready draft, or with one that no case above took. An adapter with a form needs
  // a draft to open it, so only the two that lead to a plain page go on.
  if (workflow.adapter !== 'workflow' && workflow.adapter !== 'report') return null;
  const isAccess = command.operation === 'administration.access';
  return {
    label: isAccess ? 'Review users and roles' : ['Open existing {page} workflow', { page: say(workflow.label) }],
    isPlain: true,
    show: () => location.assign(`#${workflow.route}`),
  };
}

function ledgerAction(given: { kind: string; id: string }, balance?: { amount: string; currency: string }) {
  const destination = searchDestination(given);
  const isCustomer = destination.kind === 'customers';
  // The sign is read from opposite sides: 120 is what a customer owes the business, but what the
  // business owes a supplier. Any kind other than customers gets the supplier wording.
  const side = isCustomer
    ? 'Current customer ledger balance: {amount}. Positive is receivable; negative is customer credit.'
    : 'Current supplier ledger balance: {amount}. Positive is payable; negative is supplier advance or credit.';
  return {
    label: 'Open ledger',
    ...(balance && { about: [side, { amount: fmt.money(balance.amount, balance.currency) }] as const }),
    isAnswer: true,
    show() {
      // Looked up at the press, since the shell may have taken over the page after the action was
      // built. The shell's navigation receives the kind and id; where it is absent, the browser
      // goes to the hash.
      const navigation = shellOwnsPage() ? globalThis.DodevaVearchNavigation : undefined;
      if (navigation) navigation.open(given);
      else location.assign(destination.hash);
    },
  };
}

const reconciliationAction = ({
  bank_account_id: bank,
  date,
  tab,
}: Readonly<Record<string, unknown>>): ReadyAction => ({
  label: 'Open selected bank reconciliation',
  show() {
    // Checked at the press, so actionOf still returns the action for a bad id and the error comes
    // from show. The check also narrows the unknown value to what the query accepts.
    if (!isDocumentId(bank)) throw new Error('Invalid bank selection.');
    const query = new URLSearchParams({ bank_account_id: bank, statement_date: String(date) });
    // Added only when there is one, so the address never carries tab=undefined.
    if (tab) query.set('tab', String(tab));
    location.assign(`#/reconciliation?${query}`);
  },
});
