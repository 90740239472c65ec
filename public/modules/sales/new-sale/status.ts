import { part as partOf } from '../../../core/part.ts';
import { tell } from '../../../core/phrases.ts';
import { isOfflineSalesSession } from '../../../services/api.ts';
import type { SaleStage } from '../../pos/checkout.ts';

/** How far the saving of an invoice is, in words and in the log of times. */
export interface SaveStatus {
  reach(stage: SaleStage): void;
  /** Whether the open sale would be there after a reload. */
  tellKept(isKept: boolean): void;
}

const UNKEPT = 'Draft saving is not confirmed. Keep this screen open and retry after checking device storage.';

/** The log's name of a stage, and what the person reads. */
type Told = readonly [phase: string, text: string];

const TOLD: Readonly<Record<SaleStage, Told>> = {
  validating: ['validating', 'Validating invoice…'],
  sending: ['server-submit', 'Awaiting server confirmation…'],
  response: ['response', 'Checking the saved invoice…'],
  saved: ['confirmed', 'Successfully posted.'],
  approval: ['acknowledged', ''],
  invalid: ['attention', 'Requires attention — review the invoice.'],
  refused: ['attention', 'Requires attention — review the invoice.'],
  held: ['uncertain', 'Confirmation pending — retry the same invoice.'],
  editing: ['editing', 'Invoice kept for editing. Nothing was submitted.'],
  next: ['navigation', ''],
};

/** Without the server. */
const ON_DEVICE: Readonly<Partial<Record<SaleStage, Told>>> = {
  sending: ['local-post', 'Saving invoice locally…'],
  saved: ['offline-pending', 'Saved on this device, not uploaded yet.'],
  refused: ['draft-only', 'Draft kept — nothing was posted.'],
};

const AT_WORK: readonly SaleStage[] = ['validating', 'sending', 'response'];

export function bindStatus(root: HTMLElement): SaveStatus {
  const line = partOf(root, '#saleSaveStatus');
  let isAtWork = false;
  let isUnkept = false;

  function show(text: string): void {
    line.hidden = text === '';
    tell(line, text);
  }

  // What the form changes by itself after a save leaves the confirmation there.
  for (const event of ['input', 'click'] as const) {
    root.addEventListener(event, ({ isTrusted }) => {
      if (isTrusted && !isAtWork) show(isUnkept ? UNKEPT : '');
    });
  }

  return {
    reach(stage) {
      const [phase, text] = (isOfflineSalesSession() ? ON_DEVICE[stage] : undefined) ?? TOLD[stage];
      isAtWork = AT_WORK.includes(stage);
      const times = globalThis.__PERF_LOGS__;
      times?.recordInvoiceStage(phase);
      if (stage === 'saved') times?.recordInvoiceStage('acknowledged');
      show(text);
    },
    tellKept(isKept) {
      if (isUnkept === !isKept) return;
      isUnkept = !isKept;
      if (!isAtWork) show(isUnkept ? UNKEPT : '');
    },
  };
}
