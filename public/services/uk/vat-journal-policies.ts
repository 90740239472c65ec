/** What an adjustment says about the supply that it corrects. */
export type OriginalNeeded =
  /** The journal is about a whole period. */
  | 'none'
  /** A whole sale, invoice or bill. */
  | 'document'
  /** One line of it, and the reviewed rule whose control account takes its place. */
  | 'line';

/**
 * The keys of the map must be spelled as in the journal's own `adjustment_policies`, because the
 * form looks for the chosen key in both. A policy that the journal lists but the map lacks stays a
 * draft, and so does one that the map holds but the journal doesn't list.
 */
interface AdjustmentPolicy {
  /**
   * Decides what the original supply section shows and what it returns. With 'none' it is hidden
   * and adds no fields, with 'document' the line and the replacement rule are hidden, and with
   * 'line' everything is asked for. A reviewed 'line' adjustment can't be read without both a line
   * and a rule.
   */
  readonly original: OriginalNeeded;
  /**
   * Guidance for the person who fills in the form, shown while the policy is supported for the
   * journal. It is text only: no code here enforces the accounts or amounts it mentions.
   */
  readonly note: string;
}

/** The adjustments that can complete a VAT working. Any other is kept as a draft. */
export const ADJUSTMENTS: ReadonlyMap<string, AdjustmentPolicy> = new Map(
  Object.entries({
    flat_rate_input_cost: {
      original: 'none',
      note: 'Flat rate scheme: moves the VAT on non-capital imports, reverse charges and acquisitions out of input VAT into cost. The working requires the exact amount.',
    },
    capital_goods_adjustment: {
      original: 'none',
      note: 'Capital Goods Scheme: enter the item and both uses; the server computes the adjustment (VAT / intervals x change in taxable use) and requires this journal to move exactly that between input VAT and an expense or asset account.',
    },
    unpaid_supplier_repayment: {
      original: 'document',
      note: 'A supplier invoice unpaid six months after it fell due: credit input VAT, debit the expense, by the VAT share of what is unpaid. Choose the original bill.',
    },
    unpaid_supplier_reclaim: {
      original: 'document',
      note: 'Reclaims input VAT repaid earlier once the supplier is paid: debit input VAT, credit the expense, by the VAT share of the payment. Choose the original bill.',
    },
    control_reclassification: {
      original: 'line',
      note: 'Zero change to VAT boxes. A control reclassification must match the full original line tax between compatible reviewed controls in this existing journal.',
    },
    reverse_charge: {
      original: 'line',
      note: 'Self-charged VAT for the original reverse-charge line: debit input VAT, credit output VAT, the exact notional VAT, dated on the original tax point.',
    },
    partial_exemption: {
      original: 'none',
      note: 'Moves the irrecoverable input VAT of this period into cost. The working requires the exact amount.',
    },
    flat_rate: {
      original: 'none',
      note: 'Moves the flat rate surplus of this period out of output VAT into income. The working requires the exact amount.',
    },
    import_vat: {
      original: 'none',
      note: 'Import VAT paid at the border or to a freight agent: debit input VAT, credit the bank or what is owed. It goes into box 4; the goods go into box 7 with the supplier’s own bill. Keep the C79 certificate.',
    },
    stock_at_registration: {
      original: 'none',
      note: 'VAT on goods that you bought before you were registered and still had on that day: debit input VAT, credit the cost of goods sold; for equipment, credit its asset account. It goes into box 4. Keep the purchase invoices and a list of the goods.',
    },
    fuel_scale_charge: {
      original: 'none',
      note: 'Road fuel scale charge: debit the motor expense, credit output VAT, by the VAT on the charge. The charge without VAT goes into box 6.',
    },
    bad_debt_relief: {
      original: 'document',
      note: 'Bad debt relief: debit input VAT, credit the bad debt expense, by exactly the VAT share of what is unpaid. Choose the original sale or invoice. The working checks the six-month wait, the time limit and the amount.',
    },
    bad_debt_relief_repayment: {
      original: 'document',
      note: 'Repays bad debt relief after a later payment: debit the bad debt expense, credit output VAT, by the VAT share of the money received. Choose the original sale or invoice.',
    },
  } satisfies Readonly<Record<string, AdjustmentPolicy>>),
);

/**
 * Shown for the exclusion kind whatever policy is selected, so it must hold for all of them.
 */
export const EXCLUSION_NOTE =
  'Only a non-supply policy proved from this journal’s canonical source is available. The server rechecks the proof before review.';
/**
 * Takes the place of a policy's own note when the map or the journal lacks the policy. In that
 * same case the form disables the reviewed state and falls back to draft, so the wording and that
 * rule have to change together.
 */
export const UNSUPPORTED_NOTE =
  'This adjustment policy is unsupported. Retain its evidence as a draft; it cannot complete a VAT working or change reviewed VAT boxes.';
/**
 * Shown only when the journal has neither a proved exclusion nor a supported adjustment.
 */
export const OWN_USE_NOTE =
  'Goods that you took for your own use count like a sale. Reverse this journal and enter them with "Record UK sale", with yourself as the customer.';

/** Keeps what is known of an adjustment that has no policy here. */
export const OTHER_ADJUSTMENT = 'unsupported_adjustment';
