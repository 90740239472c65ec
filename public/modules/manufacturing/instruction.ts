/*
 * Sorts a production command by its operation and opens the dialog that finishes it, filled from
 * the draft. Reversals, changes to bills and planning go ahead without the accounts; a new order
 * and the postings need `ready`. Postings also need an order that is still open, so the order is
 * fetched anew before the dialog opens.
 */
import type { Page } from '../../components/page.ts';
import { type BomDraft, reviewBom } from './bom-review.ts';
import { type CompletionDraft, reviewProductionCompletion } from './completion-review.ts';
import { issueMaterial } from './issue-material.ts';
import { newOrder } from './new-order.ts';
import { isOpen, readOrderDetail } from './order-row.ts';
import { type PlanDraft, reviewManufacturingPlan } from './plan-review.ts';
import { showPlan } from './plan-view.ts';
import { type PostingKind, postingDialog } from './posting.ts';
import { type ProductionCommandDraft, productionCurrency } from './production-form.ts';

/** What somebody can dictate or type about production. */
export const PRODUCTION_COMMANDS = [
  'manufacturing.produce',
  'manufacturing.issue',
  'manufacturing.labor',
  'manufacturing.overhead',
  'manufacturing.complete',
  'manufacturing.bomrevision',
  'manufacturing.bomedit',
  'manufacturing.bomactivate',
  'manufacturing.mrp',
  'manufacturing.completionreverse',
] as const;

/** Opens the form that finishes an instruction, as long as what it speaks of is still there. */
export async function applyInstruction(
  page: Page,
  draft: ProductionCommandDraft,
  ready: boolean,
  changed: () => unknown,
): Promise<void> {
  // Stands before the switch so that it also holds for the operations that return early.
  if (draft.currency !== productionCurrency()) throw new Error('Reviewed production currency is no longer current.');
  // Each of these forms reads its own part of the draft.
  const given: unknown = draft;
  switch (draft.operation) {
    case 'manufacturing.completionreverse':
      await reviewProductionCompletion(given as CompletionDraft, page.active, changed);
      return;
    case 'manufacturing.bomrevision':
    case 'manufacturing.bomedit':
    case 'manufacturing.bomactivate':
      await reviewBom(given as BomDraft, page.active, changed);
      return;
    // A finished plan is shown, so `changed` is not passed on here.
    case 'manufacturing.mrp':
      await reviewManufacturingPlan(given as PlanDraft, page.active, (plan) => showPlan(page, plan));
      return;
  }
  // Must stay below the switch, or the reviews above would be refused too while the accounts are
  // missing.
  if (!ready) throw new Error('Configure the actual manufacturing accounts first.');
  if (draft.operation === 'manufacturing.produce') return newOrder(page, changed, draft);

  const id = String(draft.order_id);
  const { order } = readOrderDetail(await page.get(`/production-orders/${encodeURIComponent(id)}`), id);
  if (!isOpen(order)) throw new Error('Reviewed production order is no longer open.');
  if (draft.operation === 'manufacturing.issue') return issueMaterial(page, id, changed, draft);
  // What is left of PRODUCTION_COMMANDS here is labor, overhead and complete;
  // 'manufacturing.labor' is passed on as 'labor'.
  return postingDialog(page, id, draft.operation.replace('manufacturing.', '') as PostingKind, changed, draft);
}
