/*
 * Builds the form for a new account as one string at load: a progress bar, one error box shared by
 * the steps, and three panes of which the first is in sight. The buttons name the pane they lead
 * to in data-step, and the last pane ends in btnCreate instead. All fields stay on the page while
 * the steps change, so going back loses nothing that was typed. The choices come from shared
 * tables of countries, currencies and year ends.
 */
import { COUNTRIES, type CountryMoney } from '../../../packages/shared/countries.ts';
import { YEAR_ENDS } from '../../shared/fiscal-periods.ts';
import { PASSPHRASE_HINT } from '../../shared/passphrase.ts';
import { alternatives, answers, button, choice, field, mainButton, note, sentence, sub, tick } from './parts.ts';
import { emailField, passwordField, publicPages } from './sign-in-fields.ts';

/** Text, and value where it is another one. */
type Option = readonly [text: string, value?: string];

/**
 * Each value differs from its text, so both are given. The values are the same three that the
 * settings page offers as business types.
 */
const businessTypes: readonly Option[] = [
  ['Retail / Trading', 'retail'],
  ['Manufacturing', 'manufacturing'],
  ['Service', 'service'],
];
/**
 * The prompt comes first, so an untouched select shows it and not some country. The rest keep the
 * order of COUNTRIES, with each pair turned round: the key is the code and becomes the value,
 * while the name becomes the text.
 */
const countries: readonly Option[] = [
  ['Select country', ''],
  ...Object.entries(COUNTRIES).map(([code, { name }]) => [name, code] as const),
];
/** None is chosen at first: people have to answer, because it decides what their customers are charged. */
const taxRegistrations = [
  ['uTaxNone', 'not_registered', 'Not registered', 'You charge no tax.'],
  ['uTaxCharged', 'registered', 'Registered', 'You charge your customers tax.'],
  ['uTaxUnsure', 'unconfigured', 'I’m not sure', 'You sell without tax for now. Home reminds you to find out.'],
] as const;
/** The first three letters are the code. */
const currencies: Readonly<Record<CountryMoney | 'USD' | 'EUR', string>> = {
  PKR: 'PKR — Pakistani Rupee',
  USD: 'USD — US Dollar',
  AED: 'AED — UAE Dirham',
  GBP: 'GBP — Pound Sterling',
  SAR: 'SAR — Saudi Riyal',
  BHD: 'BHD — Bahraini Dinar',
  KWD: 'KWD — Kuwaiti Dinar',
  OMR: 'OMR — Omani Rial',
  QAR: 'QAR — Qatari Rial',
  EUR: 'EUR — Euro',
};

/**
 * Where no value is given, the text takes its place. The pair Service and service gives the value
 * service under the text Service, whereas the currencies are passed as text alone: the value is
 * then all of "PKR — Pakistani Rupee", and whoever reads the field has to cut the code from its
 * first three letters. The English text also goes into data-i18n, so rewording it changes that key
 * as well.
 */
const options = (list: readonly Option[]) =>
  list.map(([text, value = text]) => `<option value="${value}" data-i18n="${text}">${text}</option>`).join('');

/**
 * The number makes the id, the visible count and the first state: 2 gives up2, "Step 2 of 3" and
 * the hide class, while 1 alone goes without that class. A tabindex of -1 lets a script move the
 * focus to the heading when the step changes, without adding a stop for the Tab key.
 */
const step = (number: 1 | 2 | 3, title: string, lead: string, content: string) => `
  <div class="pane${number === 1 ? '' : ' hide'}" id="up${number}">
    <small class="step">Step ${number} of 3</small>
    <h1 tabindex="-1">${title}</h1>
    ${sub(lead)}
    ${content}
  </div>`;

/**
 * Returns markup, not plain text, for use as a field label. The label and the remark sit in spans
 * of their own, so the label stays a phrase by itself.
 */
const optional = (label: string) => `<span>${label}</span> <span class="optional">(optional)</span>`;

/** Three steps, of which one is in sight. */
export const createAccountPane = `
  <div class="steps" aria-hidden="true">
    <i class="stp2 on" data-s="1"></i><i class="stp2" data-s="2"></i><i class="stp2" data-s="3"></i>
  </div>
  <div class="err" id="upErr" role="alert"></div>
  ${step(
    1,
    'Your account',
    "This is how you'll sign in on every device.",
    `${field('uName', 'Full name', 'type="text" maxlength="120" autocomplete="name" placeholder="Ayesha Khan"')}
    <div class="trap" aria-hidden="true">
      ${field('uWebsite', 'Leave this field empty', 'type="text" name="website" tabindex="-1" autocomplete="off"')}
    </div>
    ${emailField('uEmail', 'autocomplete="email"')}
    ${field('uPhone', 'Phone', 'type="tel" inputmode="tel" maxlength="40" autocomplete="tel"')}
    ${passwordField('uPass', 'Password', `autocomplete="new-password" placeholder="${PASSPHRASE_HINT}"`)}
    ${field('uPass2', 'Confirm password', 'type="password" autocomplete="new-password" placeholder="Repeat password"')}
    ${answers(mainButton('Continue', 'data-step="2"'))}`,
  )}
  ${step(
    2,
    'Your business',
    'This is your business account. Every record you create belongs to it.',
    `${field('uBiz', 'Business name', 'type="text" maxlength="200" autocomplete="organization" placeholder="Korvel Traders"')}
    ${choice('uType', 'Business type', options(businessTypes), 'aria-describedby="uTypeHint"')}
    <p class="hint" id="uTypeHint">A restaurant, pharmacy, workshop or rental finds its own tools afterwards, under Capabilities.</p>
    ${choice('uCountry', 'Tax country', options(countries), 'required')}
    <div class="fld" id="uTaxStatus">
      <span class="fld-name">Tax registration</span>
      ${alternatives('uTaxStatus', 'Tax registration', taxRegistrations, { isOpen: true })}
    </div>
    <div class="hide" id="uGstRow">
      ${field('uGst', 'Sales tax that you charge, in %', 'type="text" inputmode="decimal" maxlength="5" aria-describedby="uGstHint"')}
      <p class="hint" id="uGstHint">The usual rate, on top of your prices. Other rates are set under Settings.</p>
    </div>
    <details id="uMore">
      <summary>Tax number, province, currency and year end</summary>
      <div class="pane">
        ${field('uLegal', optional('Legal name'), 'type="text" maxlength="200" placeholder="Korvel Traders (Pvt) Ltd"')}
        ${field('uNtn', optional('Tax / NTN number'), 'type="text" maxlength="40"')}
        ${field(
          'uSubdivision',
          optional('Province / emirate / tax jurisdiction'),
          'type="text" maxlength="100" autocomplete="address-level1"',
        )}
        ${choice('uCur', 'Base currency (fixed after creation)', options(Object.values(currencies).map((text) => [text])))}
        ${choice('uFy', 'Fiscal year end', options(Object.keys(YEAR_ENDS).map((day) => [day])))}
      </div>
    </details>
    ${answers(button('Back', 'data-step="1"'), mainButton('Continue', 'data-step="3"'))}`,
  )}
  ${step(
    3,
    'Confirm & create',
    'Check the details — the business name and tax number appear on every invoice.',
    `<div class="review" id="upReview"></div>
    ${note(
      sentence(
        'Your books start empty and are kept safely on the server, apart from every other business. <b>The currency can’t be changed later.</b>',
      ),
    )}
    ${publicPages}
    ${tick('terms', 'I agree to the terms and privacy policy')}
    ${answers(button('Back', 'data-step="2"'), mainButton('Create account', 'id="btnCreate"'))}`,
  )}`;
