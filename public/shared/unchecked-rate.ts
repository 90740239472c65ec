/** Nothing is sold by a tax rate before somebody has checked it. */
export const NO_TAX_RULE =
  'The tax {code} has no rate for this date that somebody has checked. The owner sets it up under Settings → Accounting & Taxes.';
