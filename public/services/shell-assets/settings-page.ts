/*
 * Puts the settings page together as one string of markup, from blocks that are made once when the
 * module loads. The blocks call small helpers while they are being made, so a helper has to stand
 * above the first block that uses it; the page function may come before the blocks because it
 * reads them only when called. No click is handled here: ids and data attributes are the hooks by
 * which scripts find the controls.
 */
import type { SaysMost } from '../../shared/csv-records.ts';
import { LIST_FILES } from '../files/list-text.ts';
import { icons } from './icons.ts';
import { alternatives, block, button, field, lines, note, option, page, sentence } from './parts.ts';

/** How the business is set up and how the application looks. Further cards are added while it runs. */
export const settingsPage = () =>
  page(
    'settings',
    { title: 'Settings', subtitle: 'Business profile, appearance, currencies and data' },
    businessType,
    appearance,
    tax,
    currencies,
    newBusiness,
    clearData,
    masters,
  );

/** Shown for some types of business only. */
const panel = (id: string, title: string, lead: string, content: string, isShown = false) =>
  block(title, lead, content, `class="set${isShown ? '' : ' hide'}" id="${id}"`);

/** On for good: it comes with the type of business. */
const given = (title: string, line: string) =>
  `<div class="opt lock" data-i18n-auto>${lines(title, line)}<i class="sw"></i></div>`;

/**
 * The values retail, manufacturing and service are spelled as in the sign-up form, and needsOf in
 * shell-build-actions.ts compares S.biz with two of them, so a new spelling has to be carried
 * there too. All panels are in the markup from the start, but only panelRetail passes isShown and
 * goes without the hide class.
 */
const businessType = [
  block(
    'Business Type',
    'Modules across the app adapt to this choice.',
    alternatives('biz', 'Business Type', [
      ['bizRetail', 'retail', 'Retail', 'Shop, trading'],
      ['bizMfg', 'manufacturing', 'Manufacturing', 'Production, BOM'],
      ['bizSvc', 'service', 'Service', 'Consulting, repairs'],
    ]) +
      '<button type="button" class="btn" data-go="capabilities">Restaurant, pharmacy, workshop and other trades</button>',
  ),
  panel(
    'panelRetail',
    'Retail Modules',
    '',
    given('Point of Sale', 'Counter billing, receipts, barcode') +
      given('Inventory', 'Stock, reorder, FIFO / LIFO / WAC') +
      note('<p>These papers are for shops that make things.</p>'),
    true,
  ),
  panel(
    'panelMfg',
    'Inventory Documents',
    'Enable one or both.',
    option('Goods Received Note (GRN)', 'For goods that come in', { toggle: 'grn' }) +
      option('Goods Dispatch Note (GDN)', 'For goods that leave without an invoice', { toggle: 'gdn' }),
  ),
  panel(
    'panelClasses',
    'Inventory Classes',
    '',
    option('Raw Material', 'A/c 1210', { toggle: 'raw' }) +
      option('Work in Process', 'A/c 1220', { toggle: 'wip' }) +
      option('Finished Inventory', 'A/c 1230', { toggle: 'fin' }),
  ),
  panel(
    'panelSvc',
    'Service Modules',
    '',
    note(
      sentence(
        '<b>Inventory disabled.</b> Stock, GRN, GDN and Production hidden. Payroll, Fixed Assets and full reporting stay on.',
      ),
    ),
  ),
].join('');

/** The name of these choices is that of their block, which stands above them already. */
const named = (name: string) => `aria-label="${name}" data-i18n-aria-label="${name}"`;

/**
 * The theme and interface choices are written out here, whereas the language select has no options
 * until a script fills it by its id. Both selects get their name from named, because a block title
 * is not tied to a control as a label is.
 */
const appearance = [
  block(
    'Appearance',
    'Light, dark, or follow the device.',
    alternatives('thm', 'Appearance', [
      ['thL', 'light', 'Light', 'Bright'],
      ['thD', 'dark', 'Dark', 'Low light'],
      ['thS', 'system', 'System', 'Auto'],
    ]),
  ),
  block(
    'Language',
    'The language of the screens on this device. What you have entered stays as it is.',
    `<div class="fld"><select id="settingsLanguage" ${named('Language')}></select></div>
    <p class="hint" id="settingsLanguageScope"></p>`,
  ),
  block(
    'Interface',
    'Changes the layout only. Your books and permissions stay the same.',
    `<div class="fld"><select id="settingsInterface" ${named('Interface')}>
      <option value="professional" data-i18n="Professional">Professional</option>
      <option value="simple" data-i18n="Simple">Simple</option>
    </select></div>`,
  ),
].join('');

/**
 * The hosts, the chips and the note are bare places to be filled by id. The custom rate starts
 * under the hide class. Its step of 0.1 lets the browser accept 17.5 but not 17.25. The first
 * option hands in ids for its title and line, so that both can be found and reworded.
 */
const tax = block(
  '<span id="taxTitle">Tax & GST</span>',
  'This rate is charged on everything that isn’t marked otherwise.',
  `<div class="card" id="taxLocationHost"></div>
  <div class="card" id="taxRuleReviewHost"></div>
  <div class="lbl" id="taxRateLabel">Default GST rate</div>
  <div class="chips" id="gstChips"></div>
  <div class="hide" id="gstCustomWrap">
    ${field('gstCustom', 'Custom rate (%)', 'type="number" inputmode="decimal" step="0.1" placeholder="e.g. 17.5"')}
  </div>
  ${option('Prices exclude tax', 'GST is added on top of the listed price', {
    toggle: 'taxExcl',
    icon: icons.tag,
    ids: { title: 'taxModeT', line: 'taxModeS' },
  })}
  ${option('Allow zero-rated items', 'For goods that the law taxes at 0 %. Say so at each such item', {
    toggle: 'taxZero',
    icon: icons.check,
  })}
  ${note('<p id="gstNote"></p>')}`,
);

const currency = (code: string, name: string, line: string, rate: string) =>
  `<div class="standing"><span class="av">${code}</span>${lines(name, line)}<span class="num">${rate}</span></div>`;

/** Out of sight: nothing fills it with the currencies and rates of the business yet. */
const currencies = block(
  'Currencies',
  'Base plus any others you trade in.',
  currency('PKR', 'Pakistani Rupee', 'Base currency · 2 decimals', '1.0000') +
    currency('USD', 'US Dollar', 'Auto rate', '—') +
    currency('AED', 'UAE Dirham', 'Manual rate', '—') +
    button('Add currency', ''),
  'class="set" hidden',
);

/** Kind and label. */
type Kinds = readonly (readonly [kind: string, label: string])[];

/**
 * The attribute says what a click is for and its value which kind is meant: customers becomes
 * data-tpl="customers" in one group and data-imp="customers" in another. Kinds may therefore
 * repeat from group to group, which ids could not do.
 */
const buttons = (attribute: string, kinds: Kinds, look = 'btn') =>
  `<div class="pairs">${kinds
    .map(([kind, label]) => `<button type="button" class="${look}" data-${attribute}="${kind}">${label}</button>`)
    .join('')}</div>`;

/**
 * The same six kinds stand in imports, in the same order, so that each template has a button that
 * takes it back. A kind added to one list needs its partner in the other.
 */
const templates: Kinds = [
  ['customers', 'Customers .csv'],
  ['suppliers', 'Suppliers .csv'],
  ['items', 'Items .csv'],
  ['accounts', 'Accounts .csv'],
  ['journal', 'Journal .csv'],
  ['opening', 'Opening balances .csv'],
];
const currentLists: Kinds = [
  ['customers', 'Current customers .csv'],
  ['suppliers', 'Current suppliers .csv'],
];
/**
 * Pairs with masterImports, key by key. These buttons carry data-tpl just as the templates above
 * do, so no key may occur in both lists.
 */
const masterTemplates: Kinds = [
  ['categories', 'Categories .csv'],
  ['dimensions', 'Dimensions .csv'],
  ['services', 'Services .csv'],
  ['taxcodes', 'Tax codes .csv'],
  ['taxrates', 'Tax rates .csv'],
  ['bankaccounts', 'Bank accounts .csv'],
  ['employees', 'Employees .csv'],
];
const imports: Kinds = [
  ['customers', 'Customers'],
  ['suppliers', 'Suppliers'],
  ['items', 'Items'],
  ['accounts', 'Accounts'],
  ['journal', 'Journal entries'],
  ['opening', 'Opening balances'],
];
const masterImports: Kinds = [
  ['categories', 'Categories'],
  ['dimensions', 'Dimensions'],
  ['services', 'Services'],
  ['taxcodes', 'Tax codes'],
  ['taxrates', 'Tax rates'],
  ['bankaccounts', 'Bank accounts'],
  ['employees', 'Employees'],
];

/**
 * The attributes go in as they are written, so the caller decides whether the row is found by an
 * id, as startFresh is, or opens a page through data-go, as the masters do.
 */
const row = (attributes: string, title: string, line: string, icon = '') =>
  `<button type="button" class="opt" ${attributes}>${icon}${lines(title, line)}<span class="chev">›</span></button>`;

/**
 * The satisfies check holds this sentence against SaysMost while compiling and leaves nothing
 * behind at run time. A rewording that no longer fits the type stops the build.
 */
const TEMPLATES =
  '<p>Download a template, fill it in a spreadsheet, then import it back. Items, customers and suppliers may also come as your own list, with its own headings. Up to 5,000 rows per file; split a larger file and import each part.</p>' satisfies SaysMost;

/**
 * One hidden file input serves all the import buttons. It carries no kind itself, so the kind has
 * to be taken from the data-imp value of the button that was pressed.
 */
const newBusiness = block(
  'Set Up A New Business',
  'Start from an empty set of books, or bring your existing lists in from a spreadsheet.',
  `${row(
    'id="startFresh"',
    'Start fresh',
    'Deletes all customers, suppliers, items, sales and balances. The accounts stay, at zero.',
    icons.refresh,
  )}
  <div class="lbl">Import templates</div>
  ${note(TEMPLATES)}
  ${buttons('tpl', templates)}
  <div class="lbl">Your lists, in the import format</div>
  ${buttons('cur', currentLists)}
  <div class="lbl">Master data</div>
  ${buttons('tpl', masterTemplates)}
  <div class="lbl">Import filled sheets</div>
  ${buttons('imp', imports, 'btn btn--primary')}
  <div class="lbl">Master data</div>
  ${buttons('imp', masterImports, 'btn btn--primary')}
  <input type="file" id="csvFile" accept="${LIST_FILES}" hidden>`,
);

const clearData = block(
  'Clear data',
  'Takes lists off THIS device. What was uploaded comes back with the next sync.',
  `${buttons('clear', [
    ['debtors', 'Debtors'],
    ['creditors', 'Creditors'],
    ['stock', 'Stock'],
  ])}
  <p class="hint" id="clearNote">Each button asks before it removes anything.</p>`,
);

/**
 * The as const keeps each entry a fixed triple, so that it can be taken apart by position. The
 * first part goes into data-go: sync, for one, is the id that syncPage gives its page.
 */
const masters = block(
  'Masters',
  'Open the registers directly.',
  (
    [
      ['coa', 'Chart of Accounts', 'All accounts of your books'],
      ['customers', 'Customers', 'Who buys from you'],
      ['suppliers', 'Suppliers', 'From whom you buy'],
      ['assets', 'Fixed Asset Register', 'Cost, depreciation, NBV'],
      ['payroll', 'Payroll', 'Employees and salary runs'],
      ['sync', 'Sync & Backup', 'Export / import / restore'],
    ] as const
  )
    .map(([target, title, line]) => row(`data-go="${target}"`, title, line))
    .join(''),
);
