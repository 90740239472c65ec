/*
 * Draws the relief applications and then the allocation into the same parent, and joins their two
 * readers into one.
 */
import type { AccountsAllocation, ReliefApplication } from '../../shared/uk/ct-data.ts';
import { refuse } from '../answers/answer-reading.ts';
import { accountsAllocation } from './ct-allocation.ts';
import type { CTEvidenceOptions, Unchecked } from './ct-evidence-fields.ts';
import { reliefApplications } from './ct-reliefs.ts';

export interface CTEvidence {
  relief_applications: readonly Unchecked<ReliefApplication>[];
  accounts_allocation?: Unchecked<AccountsAllocation>;
}

/** The reliefs that somebody outside has assessed, and how the profit in the accounts belongs to the tax periods. */
export function mountUKCTEvidence(parent: HTMLElement, options: CTEvidenceOptions): { read(): CTEvidence } {
  const reliefs = reliefApplications(parent, options);
  const allocation = accountsAllocation(parent, options);
  return {
    read() {
      // Checked before either part is read, so controls left over from another business give no
      // record.
      if (!options.helpers.active()) refuse('Reopen CT evidence in the current business.');
      const allocated = allocation();
      // Without an allocation the member is left out altogether instead of being sent as
      // undefined, because spreading a falsy value adds nothing.
      return { relief_applications: reliefs(), ...(allocated && { accounts_allocation: allocated }) };
    },
  };
}
