/*
 * Builds the markup of the point-of-sale page as one string, with empty elements for the goods,
 * the bill, the totals and the ways of paying. The customer and payment parts are constants below
 * the function that uses them, which works because they are read when it is called, after the
 * module has run. The ids must stay unique across the shell, since `shellMarkup` puts this page
 * into the same markup as the others.
 */
import { narrowingField } from '../dialogs/narrow-choices.ts';
import { newItemParts, saleKinds } from '../till/till-parts.ts';
import { icons } from './icons.ts';
import { answers, button, card, choice, field, link, mainButton, page, section } from './parts.ts';

/** The till. Goods, bill and totals are drawn into it. */
export const counterPage = () =>
  page(
    'pos',
    {
      title: 'Point of Sale',
      subtitle: 'Select items, customer and payment',
      subtitleId: 'posSub',
      actions:
        button('Cashier session', 'id="posSession" hidden') +
        button('Sell services', 'id="posServices" data-go="salesnew" hidden') +
        button('<span>Hold</span> <span id="posHoldN">0</span>', 'id="posHoldBtn"'),
    },
    `<div class="pos-search" data-no-draft>
      <input type="text" id="posQ" placeholder="Search item or scan barcode…" autocomplete="off">
      <button type="button" class="icon-btn" id="posScan" title="Scan" aria-label="Scan">${icons.scan}</button>
    </div>
    <div class="tabs" id="posCats"></div>
    <div class="pgrid" id="posGrid"></div>
    <form class="card hide" id="posNew" data-no-draft data-coming novalidate>${newItemParts('<div id="posNewFields"></div>')}
    </form>
    ${section('<span>Current Bill</span><span id="posLines"></span>', link('Clear bill', 'id="posClear"'))}
    <div class="card" id="posCart"></div>
    ${section('Customer')}
    ${card(customer)}
    ${section('Bill Summary')}
    <div class="card" id="posTotals"></div>
    ${section('Receipt Mode')}
    ${card(payment)}
    <div class="pos-end">
      ${button('<span>Bill</span> <b id="posBillN" data-no-i18n></b>', 'id="posToBill"')}
      ${mainButton('Complete Sale', 'id="posComplete"')}
    </div>
    ${answers(button('Hold bill', 'id="posHold2"'), button('Recall held', 'id="posRecall"'))}`,
  );

/**
 * Two layers start hidden: the whole picker, and inside it the search box. Showing `posCustPick`
 * alone therefore still leaves the search out of sight. The empty value of the first option means
 * that no customer is chosen.
 */
const customer = `
  ${saleKinds}
  <div class="hide" id="posCustPick">
    <div class="fld hide" id="posCustSearch">${narrowingField('posCust')}</div>
    ${choice('posCust', 'Select customer', '<option value="" data-i18n="Select customer">Select customer</option>')}
    <div id="posCredit"></div>
    ${button('Add customer', 'data-sheet="customer"')}
  </div>`;

/**
 * The cash part starts hidden. The tendered amount is a text input with a decimal keypad, so the
 * browser doesn't check that it is a number. The warning can take focus from a script without
 * being a tab stop.
 */
const payment = `
  <div class="paygrid" id="posPay"></div>
  <div id="posBanks"></div>
  <div class="hide" id="posCash">
    ${field('posTender', 'Cash tendered', 'type="text" inputmode="decimal" autocomplete="off" placeholder="0"')}
    <div class="totals__row"><span>Change due</span><b class="num" id="posChange">0</b></div>
    <div class="chips" id="posQuickCash"></div>
  </div>
  <div id="posPayWarn" role="alert" tabindex="-1"></div>`;
