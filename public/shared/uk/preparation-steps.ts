/** The way of a year-end preparation, as the page offers it and the server takes it. A new draft begins it anew. */

export const ACCOUNTS_STAGES = [
  'draft',
  'figures_reconciled',
  'disclosures_reviewed',
  'directors_approved_for_issue',
  'exported',
] as const;

const TAX_STAGES = ['draft', 'reviewed', 'provided', 'settled'] as const;

export const stagesOf = (kind: 'accounts' | 'ct'): readonly string[] =>
  kind === 'accounts' ? ACCOUNTS_STAGES : TAX_STAGES;

/** What comes after this stage of the accounts. */
export const nextAccountsStage = (stage: string): string | undefined => {
  const stages: readonly string[] = ACCOUNTS_STAGES;
  return stages.includes(stage) ? stages[stages.indexOf(stage) + 1] : undefined;
};

export type TaxStep = 'review' | 'provision' | 'settlement';

/** What comes next for the Corporation Tax of a period; what was paid may be followed by further payments. */
export function nextTaxStep(stage: string, working: Readonly<Record<string, unknown>>): TaxStep | undefined {
  if (stage === 'draft') return 'review';
  if (stage === 'reviewed') return isProvided(working) ? 'settlement' : 'provision';
  return stage === 'provided' || stage === 'settled' ? 'settlement' : undefined;
}

/** The very tax of this working stands in the books already. */
export function isProvided(working: Readonly<Record<string, unknown>>): boolean {
  const { provided_minor: provided, calculation, posting_journal_ids: entries } = working;
  const tax = (calculation as { exact_tax_minor?: unknown } | null | undefined)?.exact_tax_minor;
  return (
    typeof provided === 'string' && provided !== '0' && tax === provided && Array.isArray(entries) && entries.length > 0
  );
}

export const EXPORT_FORMATS = ['json', 'html'] as const;
export type ExportFormat = (typeof EXPORT_FORMATS)[number];

/** Who a copy is for. */
export const EXPORT_SCOPES = ['members', 'public', 'filleted'] as const;
export type ExportScope = (typeof EXPORT_SCOPES)[number];
