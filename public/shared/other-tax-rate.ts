/** Why no till sells something that has a tax rate of its own: it would charge the usual one, and nobody would notice. */
export const OTHER_RATE =
  '"{name}" has a tax rate of its own, which no till charges. The owner or an administrator sells it with "Record UK sale": in the tax settings, under UK VAT.';

/** The code of that refusal. */
export const OTHER_RATE_CODE = 'OTHER_TAX_RATE';
