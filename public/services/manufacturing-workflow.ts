/*
 * Passes its arguments on to the owned workflow and the owned modal of `view-workflow.ts`, adding
 * the same sentence to both, so that a production page names Manufacturing as the place to reopen.
 */
import type { Modal } from '../core/modal.ts';
import type { PageTargets } from '../shared/events.ts';
import {
  type Identity,
  type OpenModal,
  type OwnedTransport,
  type OwnedWorkflow,
  ownedViewModal,
  ownedViewWorkflow,
  type View,
} from './view-workflow.ts';

const CHANGED = 'This production view has changed; reopen Manufacturing';

/** The workflow of a production page, which tells its person where to go on. */
export const manufacturingWorkflow = (view: View, identity: Identity, transport: OwnedTransport): OwnedWorkflow =>
  ownedViewWorkflow(view, identity, transport, CHANGED);

/**
 * `active` is handed over uncalled, so the check is left to `ownedViewModal`.
 */
export const ownedProductionModal = (
  active: () => boolean,
  page: PageTargets,
  open: OpenModal,
  markup: string,
): Modal => ownedViewModal(active, page, open, markup, CHANGED);
