/*
 * Builds the SQL of triggers that refuse a row when it names a parent, account, party, product or
 * warehouse that its own tenant does not have, or when its amounts break the rules. A guard is a
 * name, the event it stands before, and pairs of an SQL condition and a message; the row is
 * refused where a condition is true. `completeTenantGuards` first runs the audits: a broken row
 * makes them insert 0 into a table that accepts only 1, and the script fails there. Only then come
 * the guards, and after them the indexes.
 */
import { createGuards, type Guard, missing, missingIfGiven, notWhole, replaceGuards } from './guard.ts';
import { immutablePostedEntry, validPostedEntries } from './ledger-guards.ts';

/**
 * Guards that keep the rows of a book within one business. There are two sets, since each migration stays as it was released:
 * `tenantRelationships` (version 15, `…_relationships_…`) came first, `completeTenantGuards` (version 16, `…_relations_…`) tests
 * more and stands beside them.
 */

const SAME_CURRENCY = 'currency = NEW.currency';
/**
 * `IS NULL` yields 0 or 1 and never null, so `<>` works here as an exclusive or. A sale without a
 * purchase gives 0 <> 1, which is true; neither of them gives 1 <> 1 and both give 0 <> 0, which
 * are false. The guards refuse on `NOT` of it. The audit of `payment_allocations` has no `NEW` row
 * and spells the same rule out on the bare columns, so a change here has to be made there too.
 */
const ONE_DOCUMENT = '(NEW.sale_id IS NULL) <> (NEW.purchase_id IS NULL)';

/** Sales and purchases keep the same rules for their lines. */
const DOCUMENTS = [
  { word: 'sale', Word: 'Sale', lines: 'sale_items', parent: 'sales', key: 'sale_id', unit: 'unit_price_minor' },
  {
    word: 'purchase',
    Word: 'Purchase',
    lines: 'purchase_items',
    parent: 'purchases',
    key: 'purchase_id',
    unit: 'unit_cost_minor',
  },
] as const;

/**
 * A delete has no `NEW` row, hence `OLD.id`. The words make up both the trigger's name and its
 * message: `sale` and `lines` give `sale_with_lines_cannot_be_deleted`. Whoever removes a document
 * has to delete its lines or allocations first, and the document after them. `lineGuards`,
 * `documentGuards` and `productionGuards` hold no guard for a delete, so these from the first set
 * must stay when the second is put beside them.
 */
const keepsItsRows = (parent: string, word: string, rows: string, rowsWord: string, key: string): Guard => ({
  name: `${word}_with_${rowsWord}_cannot_be_deleted`,
  before: `DELETE ON ${parent}`,
  refuse: [[`EXISTS (SELECT 1 FROM ${rows} WHERE ${key} = OLD.id)`, `${word} with ${rowsWord} cannot be deleted`]],
});

/** Lines, movements and allocations name rows of their own business. */
export const tenantRelationships = createGuards([
  {
    name: 'journal_line_relationships_insert',
    before: 'INSERT ON journal_lines',
    refuse: [
      [missing('journal_entries', 'journal_entry_id'), 'journal line parent must exist in the same tenant'],
      [missing('accounts', 'account_id'), 'journal account must exist in the same tenant'],
      [missingIfGiven('parties', 'party_id'), 'journal party must exist in the same tenant'],
      [
        'NEW.currency <> (SELECT currency FROM journal_entries WHERE id = NEW.journal_entry_id)',
        'journal line currency must equal entry currency',
      ],
      [
        `NEW.debit_minor < 0 OR NEW.credit_minor < 0 OR (NEW.debit_minor > 0) = (NEW.credit_minor > 0)`,
        'journal line must contain exactly one positive leg',
      ],
    ],
  },
  {
    name: 'journal_entry_currency_insert',
    before: 'INSERT ON journal_entries',
    refuse: [['length(NEW.currency) <> 3', 'journal currency must be a three-letter code']],
  },
  ...DOCUMENTS.map(
    ({ word, lines, parent, key }): Guard => ({
      name: `${word}_item_relationships_insert`,
      before: `INSERT ON ${lines}`,
      refuse: [
        [missing(parent, key), `${word} line parent must exist in the same tenant`],
        [missing('products', 'product_id'), `${word} line product must exist in the same tenant`],
        ['NEW.qty_scaled <= 0', `${word} quantity must be positive`],
        [
          `NEW.currency <> (SELECT currency FROM ${parent} WHERE id = NEW.${key})`,
          `${word} line currency must equal document currency`,
        ],
      ],
    }),
  ),
  {
    name: 'stock_movement_relationships_insert',
    before: 'INSERT ON stock_movements',
    refuse: [
      [missing('products', 'product_id'), 'stock product must exist in the same tenant'],
      [missing('warehouses', 'warehouse_id'), 'stock warehouse must exist in the same tenant'],
      ['NEW.qty_delta_scaled = 0', 'stock movement quantity cannot be zero'],
    ],
  },
  {
    name: 'payment_allocation_relationships_insert',
    before: 'INSERT ON payment_allocations',
    refuse: [
      [missing('payments', 'payment_id'), 'allocation payment must exist in the same tenant'],
      [`NOT (${ONE_DOCUMENT})`, 'allocation must target exactly one document'],
      [missingIfGiven('sales', 'sale_id'), 'allocation sale must exist in the same tenant'],
      [missingIfGiven('purchases', 'purchase_id'), 'allocation purchase must exist in the same tenant'],
      ['NEW.amount_minor <= 0', 'allocation amount must be positive'],
      [
        'NEW.currency <> (SELECT currency FROM payments WHERE id = NEW.payment_id)',
        'allocation currency must equal payment currency',
      ],
    ],
  },
  keepsItsRows('sales', 'sale', 'sale_items', 'lines', 'sale_id'),
  keepsItsRows('purchases', 'purchase', 'purchase_items', 'lines', 'purchase_id'),
  keepsItsRows('payments', 'payment', 'payment_allocations', 'allocations', 'payment_id'),
]);

/**
 * Shared by the insert and the update guard of journal lines, so a rule added here holds for both;
 * the insert guard adds the test of the party. A debit of 500 with a credit of 0 passes. 500 on
 * both sides, 0 on both, or -500 against 0 fit neither branch and are refused. The test for whole
 * numbers is needed beside these, since SQLite keeps 10.5 in an ordinary INTEGER column and 10.5
 * is greater than 0. The currency is compared inside the look-up of the entry, so a wrong currency
 * and a missing entry give the same message.
 */
const JOURNAL_LINE: Guard['refuse'] = [
  [
    `${notWhole('debit_minor', 'credit_minor')} OR NOT (
      (NEW.debit_minor > 0 AND NEW.credit_minor = 0) OR (NEW.credit_minor > 0 AND NEW.debit_minor = 0))`,
    'Journal line must use exact minor units on exactly one side.',
  ],
  [
    missing('journal_entries', 'journal_entry_id', SAME_CURRENCY),
    'Journal entry is missing or belongs to another tenant/currency.',
  ],
  [missing('accounts', 'account_id'), 'Journal account is missing or belongs to another tenant.'],
];

/** The warehouse test of a sale; it was narrowed later to sales that name a warehouse. */
export const SALE_WAREHOUSE_MISSING = missing('warehouses', 'warehouse_id');

/**
 * The customer is optional, but one that is given has to be a party of the type `customer`: a
 * supplier of the same tenant is refused. The warehouse is required here, as a null id matches no
 * row. `allowServiceSaleWarehouse` later searches the stored text of both sale guards for
 * `SALE_WAREHOUSE_MISSING` and narrows it there, so the constant has to stand in this list
 * unchanged, and once: only its first occurrence in each trigger is replaced.
 */
const SALE: Guard['refuse'] = [
  [
    missingIfGiven('parties', 'customer_id', "party_type = 'customer'"),
    'Sale customer is missing, wrong type, or belongs to another tenant.',
  ],
  [SALE_WAREHOUSE_MISSING, 'Sale warehouse is missing or belongs to another tenant.'],
];

/**
 * Built like the list for sales, with the party type turned round: a purchase without a supplier
 * passes, one that names a customer as its supplier does not. The warehouse stays required for
 * each purchase, since the later change for sales of services rewrites the two sale guards alone.
 */
const PURCHASE: Guard['refuse'] = [
  [
    missingIfGiven('parties', 'supplier_id', "party_type = 'supplier'"),
    'Purchase supplier is missing, wrong type, or belongs to another tenant.',
  ],
  [missing('warehouses', 'warehouse_id'), 'Purchase warehouse is missing or belongs to another tenant.'],
];

/**
 * Both references are optional, and a null in either passes. No `party_type` is asked, unlike in
 * sales and purchases, so a customer and a supplier are equally accepted, and neither is the type
 * of the account tested. The amount is left out because it is no relation; the insert guard
 * appends that test to a copy of this list.
 */
const PAYMENT: Guard['refuse'] = [
  [missingIfGiven('parties', 'party_id'), 'Payment party is missing or belongs to another tenant.'],
  [missingIfGiven('accounts', 'cash_account_id'), 'Payment account is missing or belongs to another tenant.'],
];

/**
 * Both accounts are required, unlike the account of a payment: a null id finds no row and is
 * refused. The two look-ups are joined by OR under one message, so an expense whose own account is
 * right but whose `paid_from_account_id` belongs to another tenant is refused with the same words
 * as the reverse. The type of the accounts is not tested.
 */
const EXPENSE: Guard['refuse'] = [
  [
    `${missing('accounts', 'expense_account_id')}
      OR ${missing('accounts', 'paid_from_account_id')}`,
    'Expense accounts are missing or belong to another tenant.',
  ],
];

/**
 * Both halves are needed. 1500 passes; 0 and -1 are caught by the comparison; 10.5 is greater than
 * 0 and is caught only by the test for whole numbers. The result is a bare OR without brackets:
 * callers may join it to more conditions with OR, but before an AND it would have to be put in
 * brackets. It reads `NEW`, so it fits guards of inserts and updates, not those of deletes and not
 * the audits.
 */
const notPositive = (column: string) => `${notWhole(column)} OR NEW.${column} <= 0`;

/**
 * `DOCUMENTS` yields an insert and an update guard for sale lines and again for purchase lines;
 * allocations and stock movements follow with a pair each. The insert guards give most faults a
 * message of their own, while the update guards gather the relations under one. A line's parent is
 * looked up together with its currency, so a EUR line finds no parent in a USD sale. A stock
 * movement may be negative, as goods also leave: -2000 passes and 0 does not. Its costs may be
 * null, but 12.5 is refused, as its `typeof` is `real`.
 */
const lineGuards: readonly Guard[] = [
  ...DOCUMENTS.flatMap(({ word, Word, lines, parent, key, unit }): Guard[] => [
    {
      name: `${word}_item_relations_insert`,
      before: `INSERT ON ${lines}`,
      refuse: [
        [missing(parent, key, SAME_CURRENCY), `${Word} line parent is missing or belongs to another tenant/currency.`],
        [missing('products', 'product_id'), `${Word} line product is missing or belongs to another tenant.`],
        [
          `${notPositive('qty_scaled')} OR ${notWhole(unit, 'line_total_minor')}`,
          `${Word} line quantity and money must be exact positive integers.`,
        ],
      ],
    },
    {
      name: `${word}_item_relations_update`,
      before: `UPDATE ON ${lines}`,
      refuse: [
        [
          `${missing(parent, key, SAME_CURRENCY)}
      OR ${missing('products', 'product_id')}`,
          `${Word} line has an invalid tenant-aware relationship.`,
        ],
      ],
    },
  ]),
  {
    name: 'payment_allocation_relations_insert',
    before: 'INSERT ON payment_allocations',
    refuse: [
      [
        missing('payments', 'payment_id', SAME_CURRENCY),
        'Payment allocation parent is missing or belongs to another tenant/currency.',
      ],
      [`NOT (${ONE_DOCUMENT})`, 'Allocation must target exactly one sale or purchase.'],
      [
        missingIfGiven('sales', 'sale_id', SAME_CURRENCY),
        'Allocated sale is missing or belongs to another tenant/currency.',
      ],
      [
        missingIfGiven('purchases', 'purchase_id', SAME_CURRENCY),
        'Allocated purchase is missing or belongs to another tenant/currency.',
      ],
      [notPositive('amount_minor'), 'Allocation amount must be positive exact minor units.'],
    ],
  },
  {
    name: 'payment_allocation_relations_update',
    before: 'UPDATE ON payment_allocations',
    refuse: [
      [
        `${missing('payments', 'payment_id', SAME_CURRENCY)} OR NOT (${ONE_DOCUMENT})`,
        'Payment allocation has an invalid tenant-aware relationship.',
      ],
    ],
  },
  {
    name: 'stock_movement_relations_insert',
    before: 'INSERT ON stock_movements',
    refuse: [
      [missing('products', 'product_id'), 'Stock product is missing or belongs to another tenant.'],
      [missing('warehouses', 'warehouse_id'), 'Stock warehouse is missing or belongs to another tenant.'],
      [
        `${notWhole('qty_delta_scaled')} OR NEW.qty_delta_scaled = 0
      OR typeof(NEW.unit_cost_minor) NOT IN ('integer', 'null')
      OR typeof(NEW.total_cost_minor) NOT IN ('integer', 'null')`,
        'Stock quantity and value must use exact non-zero scaled integers.',
      ],
    ],
  },
  {
    name: 'stock_movement_relations_update',
    before: 'UPDATE ON stock_movements',
    refuse: [
      [
        `${missing('products', 'product_id')}
      OR ${missing('warehouses', 'warehouse_id')}`,
        'Stock movement has an invalid tenant-aware relationship.',
      ],
    ],
  },
];

/**
 * An insert and an update guard for each kind of document, built on the shared lists above.
 * `UPDATE OF` makes a trigger fire only when the statement sets one of the named columns, so a
 * change of a sale's `status` alone costs no look-ups. A new reference that is to be tested needs
 * its column named there as well as its condition in the list. `allowServiceSaleWarehouse` finds
 * `sale_relations_insert` and `sale_relations_update` by these names and throws if either is
 * absent, so they cannot be renamed here alone.
 */
const documentGuards: readonly Guard[] = [
  { name: 'sale_relations_insert', before: 'INSERT ON sales', refuse: SALE },
  {
    name: 'sale_relations_update',
    before: 'UPDATE OF tenant_id, customer_id, warehouse_id ON sales',
    refuse: SALE,
  },
  { name: 'purchase_relations_insert', before: 'INSERT ON purchases', refuse: PURCHASE },
  {
    name: 'purchase_relations_update',
    before: 'UPDATE OF tenant_id, supplier_id, warehouse_id ON purchases',
    refuse: PURCHASE,
  },
  {
    name: 'payment_relations_insert',
    before: 'INSERT ON payments',
    refuse: [...PAYMENT, [notPositive('amount_minor'), 'Payment amount must be positive exact minor units.']],
  },
  {
    name: 'payment_relations_update',
    before: 'UPDATE OF tenant_id, party_id, cash_account_id, amount_minor ON payments',
    refuse: PAYMENT,
  },
  {
    name: 'expense_relations_insert',
    before: 'INSERT ON expenses',
    refuse: [...EXPENSE, [notPositive('amount_minor'), 'Expense amount must be positive exact minor units.']],
  },
  {
    name: 'expense_relations_update',
    before: 'UPDATE OF tenant_id, expense_account_id, paid_from_account_id, amount_minor ON expenses',
    refuse: EXPENSE,
  },
];

/**
 * These stand before inserts. An order has to be stored before its issues and completions, which
 * look it up by `production_order_id`. Its BOM must be of the same tenant and also of the same
 * product: an order for product B that names the BOM of product A is refused. The warehouse of an
 * order is optional. A completion names no product that is tested here; its product is settled by
 * the order. Quantities must be above 0, so an issue of 0 is refused, while costs are tested by
 * `notWhole` alone.
 */
const productionGuards: readonly Guard[] = [
  {
    name: 'production_order_relations_insert',
    before: 'INSERT ON production_orders',
    refuse: [
      [missing('products', 'product_id'), 'Production product is missing or belongs to another tenant.'],
      [
        missing('boms', 'bom_id', 'product_id = NEW.product_id'),
        'Production BOM is missing or belongs to another tenant/product.',
      ],
      [missingIfGiven('warehouses', 'warehouse_id'), 'Production warehouse is missing or belongs to another tenant.'],
    ],
  },
  {
    name: 'production_issue_relations_insert',
    before: 'INSERT ON production_material_issues',
    refuse: [
      [
        `${missing('production_orders', 'production_order_id')}
      OR ${missing('products', 'product_id')}`,
        'Material issue has an invalid tenant-aware relationship.',
      ],
      [
        `${notPositive('quantity_scaled')} OR ${notWhole('unit_cost_minor', 'total_cost_minor')}`,
        'Material issue quantity and value must be exact positive integers.',
      ],
    ],
  },
  {
    name: 'production_completion_relations_insert',
    before: 'INSERT ON production_completions',
    refuse: [
      [
        missing('production_orders', 'production_order_id'),
        'Production completion order is missing or belongs to another tenant.',
      ],
      [
        `${notPositive('quantity_scaled')} OR ${notWhole('unit_cost_minor', 'total_cost_minor')}`,
        'Production completion quantity and value must be exact positive integers.',
      ],
    ],
  },
];

/** Rows that the guards would refuse today. One of them stops the migration: guards never stand over a broken book. */
const AUDITS: readonly (readonly [table: string, broken: readonly string[]])[] = [
  [
    'journal_lines',
    [
      missing('journal_entries', 'journal_entry_id', '', 'journal_lines'),
      missing('accounts', 'account_id', '', 'journal_lines'),
      missingIfGiven('parties', 'party_id', '', 'journal_lines'),
    ],
  ],
  ...DOCUMENTS.map(
    ({ lines, key, parent }) =>
      [
        lines,
        [missing(parent, key, `currency = ${lines}.currency`, lines), missing('products', 'product_id', '', lines)],
      ] as const,
  ),
  [
    'payment_allocations',
    [
      missing('payments', 'payment_id', 'currency = payment_allocations.currency', 'payment_allocations'),
      '(sale_id IS NULL) = (purchase_id IS NULL)',
      missingIfGiven('sales', 'sale_id', '', 'payment_allocations'),
      missingIfGiven('purchases', 'purchase_id', '', 'payment_allocations'),
    ],
  ],
  [
    'stock_movements',
    [
      missing('products', 'product_id', '', 'stock_movements'),
      missing('warehouses', 'warehouse_id', '', 'stock_movements'),
    ],
  ],
  [
    'sales',
    [
      missingIfGiven('parties', 'customer_id', "party_type = 'customer'", 'sales'),
      missing('warehouses', 'warehouse_id', '', 'sales'),
    ],
  ],
  [
    'purchases',
    [
      missingIfGiven('parties', 'supplier_id', "party_type = 'supplier'", 'purchases'),
      missing('warehouses', 'warehouse_id', '', 'purchases'),
    ],
  ],
  [
    'payments',
    [
      missingIfGiven('parties', 'party_id', '', 'payments'),
      missingIfGiven('accounts', 'cash_account_id', '', 'payments'),
    ],
  ],
  [
    'expenses',
    [
      missing('accounts', 'expense_account_id', '', 'expenses'),
      missing('accounts', 'paid_from_account_id', '', 'expenses'),
    ],
  ],
];

/**
 * The complete guards: whole numbers, one business, one currency, valid posted entries, unique line numbers. First it makes
 * sure that no row of today breaks them.
 */
export const completeTenantGuards = `
CREATE TABLE _migration_016_guard (ok INTEGER NOT NULL CHECK (ok = 1));
${AUDITS.map(
  ([table, broken]) =>
    `INSERT INTO _migration_016_guard SELECT 0 WHERE EXISTS (SELECT 1 FROM ${table} WHERE ${broken.join('\n  OR ')});`,
).join('\n')}
DROP TABLE _migration_016_guard;
${replaceGuards([
  immutablePostedEntry,
  {
    name: 'journal_line_relations_insert',
    before: 'INSERT ON journal_lines',
    refuse: [
      ...JOURNAL_LINE,
      [missingIfGiven('parties', 'party_id'), 'Journal party is missing or belongs to another tenant.'],
    ],
  },
  { name: 'journal_line_relations_update', before: 'UPDATE ON journal_lines', refuse: JOURNAL_LINE },
])}
${validPostedEntries}
${replaceGuards([...lineGuards, ...documentGuards, ...productionGuards])}

CREATE UNIQUE INDEX IF NOT EXISTS idx_journal_lines_entry_line ON journal_lines (tenant_id, journal_entry_id, line_no);
CREATE UNIQUE INDEX IF NOT EXISTS idx_sale_items_sale_line ON sale_items (tenant_id, sale_id, line_no);
CREATE UNIQUE INDEX IF NOT EXISTS idx_purchase_items_purchase_line ON purchase_items (tenant_id, purchase_id, line_no);
CREATE INDEX IF NOT EXISTS idx_alloc_sale ON payment_allocations (tenant_id, sale_id);
CREATE INDEX IF NOT EXISTS idx_alloc_purchase ON payment_allocations (tenant_id, purchase_id);
CREATE INDEX IF NOT EXISTS idx_prod_issue_order ON production_material_issues (tenant_id, production_order_id);
CREATE INDEX IF NOT EXISTS idx_prod_completion_order ON production_completions (tenant_id, production_order_id);
`;
