/** A write and an answer that proves it. */
export interface ProvenWrite {
  /**
   * Ids are written out in the path: P is the record the write is about and Q the one under it, as
   * in /payments/P/allocations/Q/release. Answers give P back under names that differ from write
   * to write, such as id, original_id, order_id, card_id, project_id or expense_id. Where that
   * field is not in free, it ties the answer to this path, and the same answer about another
   * record is no proof.
   */
  path: string;
  /**
   * What the device sent. The answer may hold the same value in another form: amount 10.5 comes
   * back as 10.50, unit_price 80.5 as unit_minor 8050, and quantity 02.50 as 2.5. Names can differ
   * too, as with reason and archive_reason. An empty body leaves the proving to the path and the
   * state reached: for /stock-adjustments/P/reverse that is id P with status void.
   */
  body: Record<string, unknown>;
  /**
   * Each leaf in here matters, since changesOf walks the whole object and makes two altered copies
   * per leaf, one with another value of the same kind and one with a value of the wrong kind.
   * Leaving a field out of free therefore says that its value must fit the write. Null and an
   * empty list are leaves too and turn into the text "filled", so max_runs: null and requirements:
   * [] say that these must stay empty.
   */
  answer: Record<string, unknown>;
  /** Fields whose value is the server's to decide, so that another one of its kind proves the write as well. */
  free?: string[];
}

/**
 * Builds an id from one hex character: id('3') gives 33333333-aaaa-7bbb-8ccc-333333333333. That
 * makes 36 characters, which is what the first rule in KINDS looks for; a longer argument would
 * miss it and be changed as ordinary text. The rule puts in the id made of nines, so id('9') must
 * not be used in an answer: its changed copy would equal the first one.
 */
export const id = (digit: string) => `${digit.repeat(8)}-aaaa-7bbb-8ccc-${digit.repeat(12)}`;
/**
 * Gives 64 characters, the length that the second rule in KINDS takes for a digest before the rule
 * for plain numbers gets a chance. digest('a') turns into 64 nines there, so digest('9') would
 * come back unchanged and test nothing.
 */
export const digest = (digit: string) => digit.repeat(64);

/** The person who is signed in. */
export const USER = id('0');

/** P and Q stand in paths, B is the id that the device made, the others are ids of the server's or of what is there. */
export const [P, Q, B, C, D, E, F] = ['1', '2', '3', '4', '5', '6', '7'].map(id) as [
  string,
  string,
  string,
  string,
  string,
  string,
  string,
];

/**
 * Bodies and answers share this one date, so they agree wherever a date is echoed. It has to
 * differ from 2024-04-04, the date that KINDS puts in for another one; otherwise a changed date
 * would be the same date and the changed answer would still be right.
 */
export const day = '2024-03-01';
/**
 * Shared by the reversals of sales and purchase returns. The id that the device sent does not come
 * back here: the reversal entry has an id of the server's, C, and is free, so the proof rests on
 * id P and status void. Refunds are different, as their reversal entry takes over B and must
 * match. Both rows hold the same objects through the spread, which is fine as long as nobody
 * writes to them; changed works on clones.
 */
const reversal = {
  body: { id: B },
  answer: { id: P, status: 'void', reversal_entry_id: C },
  free: ['reversal_entry_id'],
};
/**
 * Shared by issuing material and completing an order. Three of the four answer fields are free, so
 * production_order_id alone ties the answer to the P in the path. The sent id B is not repeated,
 * and the cost may be any amount: 500 turned into 5001 proves the write just as well.
 */
const workOrder = {
  body: { id: B },
  answer: { id: C, production_order_id: P, total_cost_minor: '500', journal_entry_id: D },
  free: ['id', 'total_cost_minor', 'journal_entry_id'],
};
/**
 * The body for moving a record on to its next status. The kitchen row sends it as it is, while the
 * job card row adds an approval_reference, which must then stand in its answer too.
 */
const step = { expected_version: 4, status: 'ready', reason: 'Asked' };
/**
 * The answer to step: the version is the expected one plus one, 4 to 5, and the reason comes back
 * as status_reason. Neither row that uses it frees the version, so a 6 is no proof, as somebody
 * else may have changed the record since. Writes below a project do free their project_version.
 */
const stepped = { id: P, version: 5, status: 'ready', status_reason: 'Asked' };
/**
 * Nothing is free here: the id is the one in the path, the version is 4 + 1, active has to be
 * false and the reason returns as archive_reason. A record that is merely inactive, but with
 * another reason or version, does not prove that this very request archived it.
 */
export const archive = {
  body: { expected_version: 4, reason: 'Sold' },
  answer: { id: P, version: 5, active: false, archive_reason: 'Sold' },
};
/**
 * Amounts are sent as decimal text in whole currency units, while billed gives them in hundredths.
 * Shared by job cards and projects, where the project row adds time_ids. A change of expected_net
 * or tax_amount has to be carried over into billed by hand; invoice_date is not echoed there.
 */
const bill = { expected_net: '100', tax_amount: '18.5', invoice_date: day };
/**
 * Worked out from bill: a net of 100 gives 10000, the tax of 18.5 gives 1850, and together they
 * make 11850. Both amounts must match, while the rows leave sale_id, invoice_no and currency free.
 * Settling an order uses the same sums but spells them out in its own row, with 120 tendered:
 * 12000 - 11850 leaves 150 in change. Change both places together.
 */
const billed = { sale_id: C, invoice_no: 'INV-1', currency: 'PKR', net_minor: '10000', total_minor: '11850' };
/**
 * The data sent comes back as payload with its names in another order, so a comparison has to go
 * by name and not by the JSON text. The revision is the expected one plus one, 2 to 3, and
 * created_by must be the person signed in. Nothing is free, down to the single numbers in days.
 * The erase-contact row uses the same pair, so there too the ids in the body do the tying.
 */
const compliance = {
  body: {
    id: B,
    case_id: C,
    kind: 'privacy',
    state: 'open',
    expected_revision: 2,
    data: { note: 'Asked', days: [1, 2] },
  },
  answer: {
    id: B,
    case_id: C,
    kind: 'privacy',
    state: 'open',
    revision: 3,
    created_by: USER,
    independently_verified: false,
    payload: { days: [1, 2], note: 'Asked' },
  },
};

/**
 * A path may come twice if two answers prove it: /journal/P/reverse gives back B, or some other id
 * once already_reversed is true. Names in free follow changesOf, without places in lists, so
 * terms.unit_minor covers every line of an order. Some values are derived: period 2024-02 ends on
 * 2024-02-29, and 10:00 at +05:00 for 30 minutes runs from 05:00Z to 05:30Z. The lines of an order
 * are sent as D, C and return as C, D, so their order must not count.
 */
export const PROVEN_WRITES: ProvenWrite[] = [
  { path: '/sales', body: { id: B }, answer: { id: B } },
  { path: '/invoices/1/payment', body: { id: B }, answer: { paymentId: B } },
  { path: '/expense-schedules', body: { id: B }, answer: { id: B } },

  // Payments and approvals
  {
    path: '/payments',
    body: {
      id: B,
      party_id: C,
      cash_account_id: D,
      direction: 'in',
      payment_date: day,
      currency: 'PKR',
      payment_method: 'cash',
      amount: '10.5',
    },
    answer: {
      id: B,
      party_id: C,
      cash_account_id: D,
      direction: 'in',
      payment_date: day,
      currency: 'PKR',
      payment_method: 'cash',
      amount: '10.50',
      status: 'posted',
      posted_entry_id: E,
    },
    free: ['posted_entry_id'],
  },
  {
    path: `/payments/${P}/reverse`,
    body: { id: B },
    answer: { id: P, replayed: false, status: 'void', reversal_entry_id: B },
    free: ['replayed'],
  },
  {
    path: `/payments/${P}/apply-advance`,
    body: { id: B },
    answer: { id: P, replayed: false, allocation_id: B, applied_minor: '100' },
    free: ['replayed', 'applied_minor'],
  },
  {
    path: `/payments/${P}/allocations/${Q}/release`,
    body: {},
    answer: { id: P, replayed: false, allocation_id: Q },
    free: ['replayed'],
  },
  {
    path: `/payment-requests/${P}/receive`,
    body: { id: B },
    answer: { id: P, replayed: false, request: { id: P, status: 'paid' }, receipt: { id: P, status: 'posted' } },
    free: ['replayed'],
  },
  {
    path: `/payment-approvals/${P}/approve`,
    body: {},
    answer: { id: P, approved_by: USER, approved_at: '2024-03-01T10:00:00Z', posted: true, entry_id: C },
    free: ['posted', 'entry_id', 'approved_at'],
  },
  {
    path: `/disbursement-approvals/${P}/approve`,
    body: {},
    answer: { id: P, approvedBy: USER, status: 'posted', postedEntryId: C },
    free: ['postedEntryId'],
  },

  // Corrections
  { path: `/sales/${P}/reverse`, ...reversal },
  { path: `/purchase-returns/${P}/reverse`, ...reversal },
  {
    path: `/stock-adjustments/${P}/reverse`,
    body: {},
    answer: { id: P, status: 'void', reversal_entry_ids: [C, D] },
    free: ['reversal_entry_ids'],
  },
  {
    path: `/purchases/${P}/reverse-services`,
    body: {},
    answer: { id: P, status: 'void', entry_id: C, replayed: false, stock_removed: 2 },
    free: ['entry_id', 'replayed', 'stock_removed'],
  },
  { path: `/expenses/${P}/reverse`, body: { id: B }, answer: { expense_id: P, id: B } },
  { path: `/journal/${P}/reverse`, body: { id: B }, answer: { original_id: P, id: B } },
  {
    path: `/journal/${P}/reverse`,
    body: { id: B },
    answer: { original_id: P, id: C, already_reversed: true },
    free: ['id'],
  },
  {
    path: `/journal/${P}/correct`,
    body: { id: B },
    answer: { original_id: P, replacement_id: B, reversal_id: C, id: D },
    free: ['reversal_id', 'id'],
  },
  { path: `/refunds/${P}/reverse`, body: { id: B }, answer: { id: P, status: 'void', reversal_entry_id: B } },
  {
    path: `/cashbook/${P}/reverse`,
    body: { id: B },
    answer: { id: B, original_id: P, replayed: true },
    free: ['replayed'],
  },

  // Documents
  {
    path: '/stock-adjustments',
    body: { id: B, items: [{}, {}, { counted_qty: '4' }] },
    answer: { id: B, replayed: false, line_count: 2 },
    free: ['replayed', 'line_count'],
  },
  {
    path: `/purchase-orders/${P}/receive`,
    body: { id: B, currency: 'PKR' },
    answer: { id: B, entryId: C, billNo: 'B-1', totalMinor: '100', currency: 'PKR', status: 'posted' },
    free: ['entryId', 'billNo', 'totalMinor'],
  },
  { path: '/credit-notes', body: { id: B }, answer: { id: B, entry_id: C }, free: ['entry_id'] },
  { path: `/credit-notes/${P}/redeem`, body: { id: B }, answer: { id: P, entry_id: C }, free: ['entry_id'] },
  {
    path: `/credit-notes/${P}/void`,
    body: {},
    answer: { id: P, status: 'void', released: '12.00', entry_id: C },
    free: ['released', 'entry_id'],
  },
  {
    path: '/receivables/allowance',
    body: { id: B, as_of: day },
    answer: { currency: 'PKR', as_of: day, target: '9', held: '4', adjustment: '5', posted: true, entry_id: B },
    free: ['currency', 'target', 'held', 'adjustment'],
  },
  { path: '/opening-balances', body: { id: B }, answer: { id: B, replayed: false }, free: ['replayed'] },
  {
    path: '/recurring',
    body: { id: B, frequency: 'monthly', debit_account_id: C, credit_account_id: D, currency: 'PKR' },
    answer: {
      id: B,
      frequency: 'monthly',
      debit_account_id: C,
      credit_account_id: D,
      currency: 'PKR',
      max_runs: null,
      recognition: false,
    },
  },
  {
    path: '/budgets',
    body: { id: B, period: '2024-02' },
    answer: { id: B, plan_id: C, period_start: '2024-02-01', period_end: '2024-02-29' },
    free: ['plan_id'],
  },
  {
    path: `/fiscal-periods/${P}/close`,
    body: {},
    answer: { id: P, status: 'closed', close_check_id: C, verified: { bank: true, tax: true } },
    free: ['close_check_id'],
  },

  // Production
  {
    path: '/production-orders',
    body: { id: B, product_id: C, bom_id: D },
    answer: { id: E, product_id: C, bom_id: D, status: 'planned' },
    free: ['id'],
  },
  { path: `/production-orders/${P}/material-issue`, ...workOrder },
  { path: `/production-orders/${P}/complete`, ...workOrder },
  {
    path: `/production-completions/${P}/reverse`,
    body: { id: B },
    answer: { id: P, reversal_id: B, order_id: C, reversal_entry_id: B, replayed: false },
    free: ['order_id', 'replayed'],
  },
  {
    path: '/mrp/run',
    body: {},
    answer: { run: { id: C, status: 'completed' }, requirements: [], planned_orders: [] },
    free: ['run.id'],
  },
  {
    path: `/boms/${P}/activate`,
    body: {},
    answer: { bom: { id: P, status: 'active' }, revision: digest('a'), lines: [], operations: [] },
    free: ['revision'],
  },
  {
    path: `/boms/${P}/revisions`,
    body: {},
    answer: { bom: { id: C, status: 'draft' }, revision: digest('a'), lines: [], operations: [] },
    free: ['bom.id', 'revision'],
  },

  // Payroll
  {
    path: `/payroll/runs/${P}/post`,
    body: {},
    answer: { id: P, status: 'posted', journal_entry_id: C },
    free: ['journal_entry_id'],
  },
  {
    path: `/payroll/runs/${P}/pay`,
    body: { id: B },
    answer: { id: P, journal_entry_id: C, paid_minor: '100', payment_id: B },
    free: ['journal_entry_id', 'paid_minor'],
  },
  {
    path: `/payroll/runs/${P}/reverse`,
    body: {},
    answer: { id: P, status: 'reversed', journal_entry_id: C },
    free: ['journal_entry_id'],
  },
  {
    path: `/payroll/payment-batches/${P}/pay`,
    body: {},
    answer: { id: P, status: 'paid', journal_entry_id: C },
    free: ['journal_entry_id'],
  },
  { path: `/payroll/settlements/${P}/reverse`, body: { id: B }, answer: { id: P, reversal_entry_id: B } },
  {
    path: '/payroll/advances',
    body: { id: B, employee_id: C },
    answer: { id: D, advance_no: B, employee_id: C, posted_entry_id: E },
    free: ['id', 'posted_entry_id'],
  },
  {
    path: `/payroll/advances/${P}/reverse`,
    body: { id: B },
    answer: { id: P, reversal_entry_id: B, replayed: false },
    free: ['replayed'],
  },
  {
    path: `/payroll/advances/${P}/write-off`,
    body: { id: B },
    answer: { id: P, journal_entry_id: B, written_off_minor: '100' },
    free: ['written_off_minor'],
  },
  {
    path: `/payroll/advances/${P}/repay`,
    body: { id: B },
    answer: { id: P, journal_entry_id: B, paid_back_minor: '100' },
    free: ['paid_back_minor'],
  },
  {
    path: '/payroll/tax-remittances',
    body: { id: B },
    answer: { journal_entry_id: B, employee_tax_minor: '100', employer_tax_minor: '0' },
    free: ['employee_tax_minor', 'employer_tax_minor'],
  },

  // Budget plans and compliance cases
  {
    path: `/budget-plans/${P}`,
    body: { status: 'approved', control_mode: 'warn', warn_percent: 80 },
    answer: { id: P, status: 'approved', control_mode: 'warn', warn_percent: 80 },
  },
  {
    path: '/budget-plans/copy',
    body: { source_plan_id: C, period_start: day, period_end: '2025-02-28' },
    answer: { id: D, status: 'draft', period_start: day, period_end: '2025-02-28' },
    free: ['id'],
  },
  { path: '/compliance/cases', ...compliance },
  { path: `/compliance/cases/${P}/erase-contact`, ...compliance },

  // Restaurant
  {
    path: '/tables',
    body: { name: 'Window', seats: 4 },
    answer: { id: C, version: 1, name: 'Window', active: true, seats: 4 },
    free: ['id'],
  },
  {
    path: '/menu',
    body: { name: 'Tea', product_id: C, unit_price: '80.5' },
    answer: { id: D, version: 1, name: 'Tea', active: true, product_id: C, unit_minor: '8050', currency: 'PKR' },
    free: ['id', 'currency'],
  },
  {
    path: `/menu/${P}/price`,
    body: { expected_version: 2, unit_price: '90' },
    answer: { id: P, version: 3, active: true, unit_minor: '9000', currency: 'PKR' },
    free: ['currency'],
  },
  {
    path: '/orders',
    body: {
      title: 'Lunch',
      lines: [
        { menu_id: D, quantity: '2.50', preparation_note: 'Hot' },
        { menu_id: C, quantity: '1' },
      ],
    },
    answer: {
      id: E,
      version: 1,
      title: 'Lunch',
      table_id: null,
      status: 'open',
      terms: [
        { menu_id: C, product_id: F, quantity: '1', preparation_note: '', unit_minor: '100', net_minor: '100' },
        { menu_id: D, product_id: F, quantity: '2.5', preparation_note: 'Hot', unit_minor: '100', net_minor: '250' },
      ],
    },
    free: ['id', 'terms.product_id', 'terms.unit_minor', 'terms.net_minor'],
  },
  { path: `/tables/${P}/archive`, ...archive },
  { path: `/orders/${P}/kitchen`, body: step, answer: stepped },
  {
    path: `/orders/${P}/move`,
    body: { expected_version: 4, table_id: C, reason: 'Asked' },
    answer: { id: P, version: 5, table_id: C, status_reason: 'Asked' },
  },
  {
    path: `/orders/${P}/settle`,
    body: {
      session_id: D,
      payment_method: 'cash',
      expected_net: '100',
      tax_amount: '18.5',
      tendered: '120',
      sale_date: day,
    },
    answer: {
      order_id: P,
      sale_id: C,
      session_id: D,
      payment_method: 'cash',
      currency: 'PKR',
      net_minor: '10000',
      total_minor: '11850',
      tendered_minor: '12000',
      change_minor: '150',
    },
    free: ['sale_id', 'currency'],
  },

  // Workshop
  {
    path: '/vehicles',
    body: { customer_id: C, kind: 'car', identity: 'LEA-1', description: 'Blue' },
    answer: {
      id: D,
      version: 1,
      customer_id: C,
      kind: 'car',
      identity: 'LEA-1',
      description: 'Blue',
      active: true,
    },
    free: ['id'],
  },
  {
    path: '/job-cards',
    body: {
      asset_id: C,
      title: 'Brakes',
      staff_id: D,
      parts: [{ product_id: E, quantity: '02.50', unit_price: '10', discount: '0' }],
      labour: [{ service_id: F, quantity: '1', unit_price: '5.25', discount: '1' }],
    },
    answer: {
      id: B,
      version: 1,
      asset_id: C,
      title: 'Brakes',
      staff_id: D,
      replaces_card_id: null,
      correction_reason: null,
      status: 'estimate',
      currency: 'PKR',
      terms: {
        parts: [{ id: E, quantity: '2.5', unit_minor: '1000', discount_minor: '0', net_minor: '2500' }],
        labour: [{ id: F, quantity: '1', unit_minor: '525', discount_minor: '100', net_minor: '425' }],
      },
    },
    free: ['id', 'currency', 'terms.parts.net_minor', 'terms.labour.net_minor'],
  },
  {
    path: `/job-cards/${P}/status`,
    body: { ...step, approval_reference: 'By phone' },
    answer: { ...stepped, approval_reference: 'By phone' },
  },
  {
    path: `/job-cards/${P}/bill`,
    body: bill,
    answer: { card_id: P, ...billed },
    free: ['sale_id', 'invoice_no', 'currency'],
  },

  // Projects
  {
    path: '/projects',
    body: { title: 'Shop', billing_mode: 'time', customer_id: C, service_id: D, rate: '100' },
    answer: {
      id: E,
      version: 1,
      title: 'Shop',
      billing_mode: 'time',
      customer_id: C,
      service_id: D,
      status: 'active',
      created_by: USER,
      currency: 'PKR',
      rate_minor: '10000',
    },
    free: ['id', 'currency'],
  },
  {
    path: `/projects/${P}/status`,
    body: { expected_version: 4, status: 'closed', reason: 'Done' },
    answer: { id: P, version: 5, status: 'closed', closure_reason: 'Done' },
  },
  {
    path: `/projects/${P}/bill`,
    body: { ...bill, time_ids: [D, E] },
    answer: { project_id: P, billing_id: F, time_ids: [D, E], ...billed },
    free: ['sale_id', 'billing_id', 'invoice_no', 'currency'],
  },
  {
    path: `/projects/${P}/expenses`,
    body: { expected_version: 4, expense_id: C },
    answer: { project_id: P, project_version: 5, expense_id: C },
    free: ['project_version'],
  },
  {
    path: `/projects/${P}/tasks`,
    body: { expected_version: 4, title: 'Paint', assigned_member_id: C },
    answer: {
      project_id: P,
      project_version: 5,
      assigned_member_id: C,
      assigned_user_id: D,
      task: { id: E, title: 'Paint', staff_id: F },
    },
    free: ['project_version', 'task.id', 'assigned_user_id', 'task.staff_id'],
  },
  {
    path: `/projects/${P}/tasks/${Q}/status`,
    body: { expected_version: 4, status: 'done' },
    answer: { project_id: P, project_version: 5, task: { id: Q, status: 'done' } },
    free: ['project_version'],
  },
  {
    path: `/projects/${P}/time`,
    body: { expected_version: 4, task_id: C, work_date: day, minutes: 30, notes: 'Walls' },
    answer: {
      project_id: P,
      project_version: 5,
      time: { id: D, task_id: C, work_date: day, minutes: 30, notes: 'Walls', status: 'pending' },
    },
    free: ['project_version', 'time.id'],
  },
  {
    path: `/projects/${P}/time/${Q}/review`,
    body: { expected_version: 4, status: 'approved', reason: 'Seen' },
    answer: { project_id: P, project_version: 5, time: { id: Q, status: 'approved', review_reason: 'Seen' } },
    free: ['project_version'],
  },

  // Services
  {
    path: '/appointments',
    body: { staff_id: C, customer_id: D, service_id: E, starts_at: '2024-03-01T10:00:00+05:00', duration_minutes: 30 },
    answer: {
      id: F,
      staff_id: C,
      customer_id: D,
      service_id: E,
      starts_at: '2024-03-01T05:00:00Z',
      ends_at: '2024-03-01T05:30:00Z',
    },
    free: ['id'],
  },
  {
    path: `/appointments/${P}/reschedule`,
    body: { starts_at: '2024-03-01T10:00:00Z', ends_at: '2024-03-01T11:00:00Z' },
    answer: { id: P, starts_at: '2024-03-01T10:00:00.000Z', ends_at: '2024-03-01T11:00:00.000Z' },
  },
  { path: '/jobs', body: { title: 'Repair' }, answer: { id: C, line_count: 2 }, free: ['id', 'line_count'] },
  { path: `/jobs/${P}/status`, body: { status: 'done' }, answer: { id: P, status: 'done' } },
  {
    path: `/jobs/${P}/invoice`,
    body: {},
    answer: { job_id: P, sale_id: C, invoice_no: 'INV-1' },
    free: ['sale_id', 'invoice_no'],
  },
];
