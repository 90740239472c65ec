/** Fills a host with a card; leaves alone a host whose card still stands. */
export type MountCard = (host: HTMLElement) => unknown;

/** Cards that both settings screens show, each fetched when it is needed. One that isn't built yet has no entry. */
export const loadSettingsCard: Readonly<
  Partial<
    Record<'compliance' | 'location' | 'country' | 'ruleReviews' | 'withholdingReviews', () => Promise<MountCard>>
  >
> = {
  compliance: async () => (await import('../compliance/compliance-workspace.ts')).mountComplianceWorkspace,
  location: async () => (await import('./tax-location-settings.ts')).mountTaxLocation,
  country: async () => (await import('./tax-country-pack.ts')).mountTaxCountryPack,
  async ruleReviews() {
    const { mountTaxRuleReviews } = await import('./tax-rule-review.ts');
    return (host) => mountTaxRuleReviews(host);
  },
  async withholdingReviews() {
    const { mountTaxRuleReviews } = await import('./tax-rule-review.ts');
    return (host) => mountTaxRuleReviews(host, { withholding: true });
  },
};
