import { narrowingField } from '../dialogs/narrow-choices.ts';
import {
  button,
  card,
  labelled,
  link,
  mainButton,
  note,
  num,
  page,
  register,
  section,
  sentence,
  sub,
  sums,
  table,
} from './parts.ts';

/** The pages that list the business's accounts, people, goods and documents. Their rows come from the book. */
export const registers = () =>
  [
    page(
      'coa',
      {
        title: 'Chart of Accounts',
        subtitleId: 'coaSub',
        actions: mainButton('New Account', 'data-sheet="account"'),
      },
      '<div class="tabs" id="coaTabs" role="group" aria-label="Filter accounts by classification"></div>',
      register('coaTable', 'Code', 'Account', 'Classification', num(['Balance', { meaning: 'in an account' }])),
    ),
    page(
      'customers',
      {
        title: 'Customers',
        subtitleId: 'custSub',
        actions:
          mainButton('Add Customer', 'data-sheet="customer"') +
          button('Archived', 'data-daily="archived-parties" data-value="customers"'),
      },
      register('custTable', 'Code', 'Customer', 'Phone', num('Balance'), 'Status', ''),
      note(
        sentence(
          'Every customer added here posts to control account <b>1100 Accounts Receivable</b> and appears in the Debtors ledger and ageing report.',
        ),
      ),
    ),
    page(
      'suppliers',
      {
        title: 'Suppliers',
        subtitleId: 'suppSub',
        actions:
          mainButton('Add Supplier', 'data-sheet="supplier"') +
          button('Archived', 'data-daily="archived-parties" data-value="suppliers"'),
      },
      register('suppTable', 'Code', 'Supplier', 'Phone', num('Balance'), 'Status', ''),
      note(
        sentence(
          'Every supplier added here posts to control account <b>2000 Accounts Payable</b> and appears in the Creditors ledger and ageing report.',
        ),
      ),
    ),
    page(
      'debtors',
      {
        title: 'Debtors (Accounts Receivable)',
        subtitle: 'What every customer owes you',
        actions: mainButton('Add Customer', 'data-sheet="customer"'),
      },
      sums([
        ['Total Debtors', 'debTotal', 'less what they paid ahead'],
        ['Over 90 days', 'deb90', 'needs chasing'],
        ['Customers', 'debCount', 'with balances'],
      ]),
      section('Customer Balances', link('Manage customers', 'data-go="customers"')),
      register('debTable', 'Customer', num('0–30'), num('31–60'), num('61–90'), num('90+'), num('Total')),
    ),
    page(
      'creditors',
      {
        title: 'Creditors (Accounts Payable)',
        subtitle: 'What you owe every supplier',
        actions: mainButton('Add Supplier', 'data-sheet="supplier"'),
      },
      sums([
        ['Total Creditors', 'credTotal', 'less what you paid ahead'],
        ['Over 90 days', 'cred90', 'overdue to pay'],
        ['Suppliers', 'credCount', 'with balances'],
      ]),
      section('Supplier Balances', link('Manage suppliers', 'data-go="suppliers"')),
      register('credTable', 'Supplier', num('0–30'), num('31–60'), num('61–90'), num('90+'), num('Total')),
    ),
    page(
      'assets',
      {
        title: 'Fixed Asset Register',
        subtitle: 'Cost, accumulated depreciation and written-down value',
        actions: mainButton('Add Asset', 'data-sheet="asset"'),
      },
      sums([
        ['Cost', 'faCost', 'gross block'],
        ['Acc. Depreciation', 'faAcc', 'to date'],
        ['Net Book Value', 'faNbv', 'All depreciation posted so far'],
        ['Assets', 'faCount', 'in register'],
      ]),
      section('Register', link('Depreciation schedule', 'data-rep="fa-sch"')),
      register('faTable', 'Code', 'Asset', 'Class', 'Acquired', num('Cost'), num('Acc. Dep'), num('NBV'), 'Rate (%)'),
    ),
    page(
      'payroll',
      {
        title: 'Payroll',
        subtitle: 'Employees, salary run and statutory deductions',
        actions: mainButton('Add Employee', 'data-sheet="employee"'),
      },
      link('Payroll operations', 'data-go="payrollops"'),
      `<div class="note hide" id="payGate">
      <b>Payroll is off for this business</b>
      <p>Turn it on to record employees, run payroll and post wages to the ledger.</p>
      ${mainButton('Enable Payroll', 'id="payGateBtn"')}
    </div>`,
      sums([
        ['Employees', 'prCount', 'active'],
        ['Gross Payroll', 'prGross', 'this month'],
        ['Deductions', 'prDed', 'tax + EOBI'],
        ['Net Payable', 'prNet', 'before withheld tax and advances'],
      ]),
      '<p class="muted hide" id="prRates"></p>',
      section('Salary Register', link('Payroll report', 'data-rep="pr-sum"')),
      register(
        'prTable',
        'Code',
        'Employee',
        'Designation',
        num('Basic'),
        num('Allowances'),
        num('Deductions'),
        num('Net'),
      ),
      button('Post salary run to journal', 'id="btnPostSalary"'),
      section('Attendance Register'),
      sub('', 'atSub'),
      register('atTable', 'Date', 'Employee', 'Status', num('Hours'), num('Overtime')),
    ),
    page(
      'stock',
      {
        title: 'Stock & Items',
        subtitleId: 'stockSub',
        actions:
          mainButton('Add item', 'id="stockAdd" data-sheet="item"') +
          button('Bring in a list', 'id="stockList" data-go="goodslist"'),
      },
      register(
        'stkTable',
        'Item',
        'Class',
        num('On hand'),
        num('Average cost of one'),
        num('Value'),
        'Open layers',
        'Costing method',
      ),
    ),
    page(
      'grn',
      {
        title: 'Goods Received Notes',
        subtitle: 'What came in from suppliers',
        actions: mainButton('New Purchase', 'data-sheet="grn"'),
      },
      register('grnTable', 'GRN #', 'Supplier', 'Date', num('Qty'), num('Value'), 'Status'),
    ),
    page(
      'gdn',
      {
        title: 'Goods Dispatch Notes',
        subtitle: 'What left the shop without an invoice',
        actions: mainButton('Dispatch Stock', 'data-sheet="gdn"'),
      },
      register('gdnTable', 'GDN #', 'Customer', 'Date', num('Qty'), num('Value'), 'Status'),
    ),
    page(
      'wip',
      { title: 'Production & WIP', subtitle: 'Raw Material → Work in Process → Finished Goods' },
      register(
        'wipTable',
        'Order',
        'Product',
        'Stage',
        num('Planned'),
        num(['Done', { meaning: 'a quantity' }]),
        num('Cost so far'),
      ),
    ),
    page(
      'invoices',
      {
        title: 'Sales Invoices',
        subtitleId: 'invSub',
        actions: `<a class="btn btn--primary" href="#/sales/new">+ New invoice</a>${button('Open POS', 'data-go="pos"')}`,
      },
      register('invTable', 'Invoice', 'Customer', 'Due date', num('Amount'), 'Status', ''),
    ),
    page(
      'bills',
      { title: 'Purchase Bills', subtitleId: 'billSub', actions: mainButton('+ New bill', 'data-go="billsserver"') },
      register('billTable', 'Bill', 'Supplier', 'Due date', num('Amount'), 'Status', ''),
    ),
    page(
      'payments',
      {
        title: 'Payments',
        subtitleId: 'paySub',
        actions: mainButton('+ Receipt', 'data-sheet="rcpt"'),
      },
      register('payTable', 'Ref', 'Party', 'Mode', num('Amount'), 'Status', ''),
    ),
    page(
      'ledger',
      {
        title: 'Account Ledger',
        subtitleId: 'ledSub',
        actions: button('CSV', 'id="ledCsv" data-report-source="gl" data-report-actions="export"'),
      },
      card(labelled('ledPick', 'Ledger account', `${narrowingField('ledPick')}<select id="ledPick"></select>`)),
      sums([
        ['Opening', 'ledOpen', 'brought forward', 'ledOpenD'],
        ['Closing', 'ledClose', 'carried forward', 'ledCloseD'],
        ['Debits', 'ledDr', '—', 'ledDrN'],
        ['Credits', 'ledCr', '—', 'ledCrN'],
      ]),
      register(
        'ledTable',
        'Date',
        'Ref',
        'Description',
        'Contra',
        num('Debit'),
        num('Credit'),
        num(['Balance', { meaning: 'in an account' }]),
      ),
    ),
    page(
      'journal',
      {
        title: 'Journal Entries',
        subtitleId: 'jvSub',
        actions:
          mainButton('+ Entry', 'data-sheet="jv" data-posts="/journal"') +
          button('Voucher', 'data-go="journalvoucher"'),
      },
      table('jvTable', 'Entry', 'Narration', num('Debit'), num('Credit')),
    ),
    page(
      'cashbook',
      { title: 'Cash & Bank', subtitleId: 'cashSub' },
      table('cashTable', 'Account', 'Type', num(['Balance', { meaning: 'in an account' }])),
    ),
  ].join('');
