import { answers, button, choice, field, mainButton, note, sentence, sub, tick } from './parts.ts';
import { emailField, passwordField, publicPages } from './sign-in-fields.ts';

/** Text, value where it is another one, and the currency of a country. */
type Option = readonly [text: string, value?: string, currency?: string];

const businessTypes: readonly Option[] = [
  ['Retail / Trading', 'retail'],
  ['Manufacturing', 'manufacturing'],
  ['Service', 'service'],
];
const countries: readonly Option[] = [
  ['Select country', ''],
  ['Pakistan', 'PK', 'PKR'],
  ['United Arab Emirates', 'AE', 'AED'],
  ['Saudi Arabia', 'SA', 'SAR'],
  ['Bahrain', 'BH', 'BHD'],
  ['Kuwait', 'KW', 'KWD'],
  ['Oman', 'OM', 'OMR'],
  ['Qatar', 'QA', 'QAR'],
  ['United Kingdom', 'GB', 'GBP'],
];
const taxRegistrations: readonly Option[] = [
  ['Not confirmed — configure before taxable trading', 'unconfigured'],
  ['Not registered — do not charge tax', 'not_registered'],
  ['Registered — configure reviewed rates in Settings', 'registered'],
];
/** The first three letters are the code. */
const currencies: readonly Option[] = [
  ['PKR — Pakistani Rupee'],
  ['USD — US Dollar'],
  ['AED — UAE Dirham'],
  ['GBP — Pound Sterling'],
  ['SAR — Saudi Riyal'],
  ['BHD — Bahraini Dinar'],
  ['KWD — Kuwaiti Dinar'],
  ['OMR — Omani Rial'],
  ['QAR — Qatari Rial'],
  ['EUR — Euro'],
];
const fiscalYearEnds: readonly Option[] = [['30 June'], ['31 December'], ['31 March'], ['30 September']];

const options = (list: readonly Option[]) =>
  list
    .map(([text, value = text, currency]) => {
      const attributes = currency ? ` data-currency="${currency}"` : '';
      return `<option value="${value}"${attributes} data-i18n="${text}">${text}</option>`;
    })
    .join('');

const step = (number: 1 | 2 | 3, title: string, lead: string, content: string) => `
  <div class="pane${number === 1 ? '' : ' hide'}" id="up${number}">
    <small class="step">Step ${number} of 3</small>
    <h1 tabindex="-1">${title}</h1>
    ${sub(lead)}
    ${content}
  </div>`;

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
    ${field('uPhone', 'Phone', 'type="tel" inputmode="tel" maxlength="40" autocomplete="tel" placeholder="+92 300 1234567"')}
    ${passwordField('uPass', 'Password', 'autocomplete="new-password" placeholder="At least 15 characters"')}
    ${field('uPass2', 'Confirm password', 'type="password" autocomplete="new-password" placeholder="Repeat password"')}
    ${answers(mainButton('Continue', 'data-step="2"'))}`,
  )}
  ${step(
    2,
    'Your business',
    'This is your business account. Every record you create belongs to it.',
    `${field('uBiz', 'Business name', 'type="text" maxlength="200" autocomplete="organization" placeholder="Korvel Traders"')}
    ${field('uLegal', optional('Legal name'), 'type="text" maxlength="200" placeholder="Korvel Traders (Pvt) Ltd"')}
    ${field('uNtn', 'Tax / NTN number', 'type="text" maxlength="40" placeholder="1234567-8"')}
    ${choice('uType', 'Business type', options(businessTypes), 'aria-describedby="uTypeHint"')}
    <p class="hint" id="uTypeHint">A restaurant, pharmacy, workshop or rental finds its own tools afterwards, under Capabilities.</p>
    ${choice('uCountry', 'Tax country', options(countries), 'required')}
    ${field(
      'uSubdivision',
      optional('Province / emirate / tax jurisdiction'),
      'type="text" maxlength="100" autocomplete="address-level1"',
    )}
    ${choice('uTaxStatus', 'Tax registration', options(taxRegistrations), 'aria-describedby="uTaxHint"')}
    <p class="hint" id="uTaxHint">While this is not confirmed, the till can’t complete a sale. You can answer it later, under Settings.</p>
    <p class="hint">Country selects the tax location. Rates depend on registration, supply and date; no legal rate is assumed.</p>
    ${choice('uCur', 'Base currency (fixed after creation)', options(currencies))}
    <input type="hidden" id="uGst" value="0%">
    ${choice('uFy', 'Fiscal year end', options(fiscalYearEnds))}
    ${answers(button('Back', 'data-step="1"'), mainButton('Continue', 'data-step="3"'))}`,
  )}
  ${step(
    3,
    'Confirm & create',
    'Check the details — the business name and tax number appear on every invoice.',
    `<div class="review" id="upReview"></div>
    ${note(
      sentence(
        'Your business is created on the <b>Dodevav server</b>: it holds your login, your chart of accounts and your ledger, and every record you upload is filed under this business and no other. The books start at zero. <b>Base currency cannot be changed later</b> — it decides how every posting is read.',
      ),
    )}
    ${publicPages}
    ${tick('terms', 'I agree to the terms and privacy policy')}
    ${answers(button('Back', 'data-step="2"'), mainButton('Create account', 'id="btnCreate"'))}`,
  )}`;
