/*
 * Checks the steps of the sign-up, draws the review of what was entered, and puts messages beside
 * a field or above a form. What was typed stays in the page: the methods get a finder and read the
 * fields afresh at every call. `stepProblem` reports and `showStep` switches, and neither calls
 * the other, so the order is up to the caller. The advice about a short passphrase is the one
 * thing remembered here, as a single element that goes when the session, business or passphrase
 * changes.
 */
import { countryOf } from '../../../packages/shared/countries.ts';
import { describe, endDescription } from '../../core/described-by.ts';
import { element } from '../../core/element.ts';
import { icons } from '../../core/icons.ts';
import { html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { inMarkup } from '../../core/phrases.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import {
  isLongPassphrase,
  PASSPHRASE_TOO_SHORT,
  type SaysShortest,
  SHORTEST_PASSPHRASE,
} from '../../shared/passphrase.ts';
import { publish } from '../../shared/publish.ts';
import { administers } from '../../shared/roles.ts';
import { hasScreen } from '../staff/hosted-menu.ts';
import { openOwnPassword } from './own-password.ts';

/** How the shell finds its own elements. */
export interface ShellFinder {
  $<Found extends HTMLElement = HTMLElement>(selector: string): Found | null;
  $$<Found extends HTMLElement = HTMLElement>(selector: string): Found[];
}

export interface StepProblem {
  message: string;
  /** The id of the field that it is about. */
  focus: string;
}

/** The form with which a business begins, and how every form of the account says what is wrong. */
export interface SignUpForm {
  /** What keeps the person from the step, if anything. */
  stepProblem(shell: ShellFinder, step: number): StepProblem | null;
  /**
   * Switches without checking anything. Ask `stepProblem` first where a step has to be complete.
   */
  showStep(shell: ShellFinder, step: number): void;
  renderReview(shell: ShellFinder): void;
  /** Says it beside the field, until something is typed there; an empty message takes back what the step says. */
  fieldError(shell: ShellFinder, selector: string, message: string): void;
  /** Says it above the form; an empty message takes it back. `asks`: nothing is wrong, the form waits for something. */
  showError(shell: ShellFinder, id: string, message: string, asks?: 'asks'): void;
  /** Advises a longer passphrase when it has fewer than `SHORTEST_PASSPHRASE` characters. Callers tell 0 or that, never how long it is. */
  advisePassphrase(characters: number): void;
}

declare global {
  var DodevaVhellSignup: SignUpForm | undefined;
}

const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]{2,}$/;

/** What the business is created with, in the order of the form. */
const REVIEW: readonly (readonly [label: string, field: string])[] = [
  ['Full name', '#uName'],
  ['Email', '#uEmail'],
  ['Phone', '#uPhone'],
  ['Business', '#uBiz'],
  ['Legal name', '#uLegal'],
  ['Tax / NTN', '#uNtn'],
  ['Business type', '#uType'],
  ['Tax country', '#uCountry'],
  ['Tax jurisdiction', '#uSubdivision'],
  ['Tax registration', '#uTaxStatus'],
  ['Base currency', '#uCur'],
  ['Fiscal year end', '#uFy'],
];

/**
 * 40 looks, 150 ms apart, make about 6 seconds before the search for the password field is given
 * up.
 */
const LOOK_EVERY_MS = 150;
const LOOKS = 40;

export function createSignUpForm({ page, timers }: Pick<Platform, 'page' | 'timers'>): SignUpForm {
  // The advice now on the page, if any. Keeping hold of it lets a new one replace it instead of
  // standing beside it.
  let advice: HTMLElement | undefined;

  function endAdvice(): void {
    advice?.remove();
    advice = undefined;
  }

  // The advice speaks of one person's passphrase, so it mustn't outlast their session or stay once
  // the passphrase is changed.
  listen(page, 'zarlen:session-cleared', endAdvice);
  listen(page, 'zarlen:tenant-reset', endAdvice);
  listen(page, 'zarlen:passphrase-changed', endAdvice);

  /** The screen may still be on its way. */
  function openChangePassword(): void {
    // Without a session the role is undefined, and `administers` decides on that as well.
    if (!administers(globalThis.ZarlenTenantSession?.context()?.role)) {
      openOwnPassword();
      return;
    }
    globalThis.ZarlenOpeningBooks?.go?.('systemsettings');
    let looks = 0;
    const stop = timers.every(LOOK_EVERY_MS, () => {
      looks += 1;
      const fields = document.querySelectorAll<HTMLElement>('#changePasswordForm input');
      // A field that isn't laid out has no client rects, so a form inside a hidden screen is
      // passed over until it shows.
      const field = [...fields].find((one) => one.getClientRects().length > 0);
      if (!field && looks < LOOKS) return;
      // Reached when a field is found or at the 40th look. In the second case `field` is
      // undefined, and the two calls below do nothing.
      stop();
      field?.scrollIntoView({ block: 'center' });
      field?.focus();
    });
  }

  // Has a name so that the methods reach each other through `form` instead of `this`. They go on
  // working when taken off the object.
  const form: SignUpForm = {
    stepProblem({ $ }, step) {
      // Undefined until one of the choices is made, which is what the third rule of step 3 tests.
      const registration = $<HTMLInputElement>('[name="uTaxStatus"]:checked')?.value;
      const typed = (id: string) => $<HTMLInputElement>(`#${id}`)?.value ?? '';
      // The order within a step counts, as the first unmet rule is the one told. Names and the
      // email are judged without surrounding spaces, passwords exactly as typed. The rate matters
      // only for "registered"; with another choice its rule is met whatever the field holds.
      const rules: Readonly<Record<number, readonly (readonly [isMet: boolean, message: string, focus: string])[]>> = {
        2: [
          [typed('uName').trim() !== '', 'Enter your full name.', 'uName'],
          [EMAIL.test(typed('uEmail').trim()), 'Enter a valid email address, like name@example.com.', 'uEmail'],
          [isLongPassphrase(typed('uPass')), PASSPHRASE_TOO_SHORT, 'uPass'],
          [typed('uPass2') === typed('uPass'), 'The two passwords do not match.', 'uPass2'],
        ],
        3: [
          [typed('uBiz').trim() !== '', 'Enter your business name.', 'uBiz'],
          [typed('uCountry') !== '', 'Select the business tax country.', 'uCountry'],
          [registration !== undefined, 'Choose one of the three. “I’m not sure” is fine.', 'uTaxStatus'],
          [registration !== 'registered' || isTaxRate(typed('uGst')), 'Enter the rate, such as 18.', 'uGst'],
        ],
      };
      // With a name entered and "a@b" as email, the second rule is the first unmet one, so the
      // focus is "uEmail". A step without rules, such as 1, finds nothing and gives null.
      const [, message, focus] = rules[step]?.find(([isMet]) => !isMet) ?? [];
      return message && focus ? { message, focus } : null;
    },

    showStep(shell, step) {
      for (const number of [1, 2, 3]) shell.$(`#up${number}`)?.classList.toggle('hide', number !== step);
      // Marks stay lit for the steps already passed: at step 2, marks 1 and 2 are on, though only
      // the second panel is visible.
      for (const mark of shell.$$('.stp2')) mark.classList.toggle('on', Number(mark.dataset.s) <= step);
      if (step === 3) form.renderReview(shell);
      shell.$('#auth')?.scrollTo(0, 0);
    },

    // Draws a snapshot. A field changed afterwards shows its old value here until this runs again.
    renderReview({ $ }) {
      // A country with exactly one tax number lends its name to the label. With none or several,
      // the general label stays.
      const [taxNumber, another] = countryOf($<HTMLSelectElement>('#uCountry')?.value).taxNumbers;
      const rows = REVIEW.map(([name, selector]) => {
        const label = selector === '#uNtn' && taxNumber && !another ? taxNumber.name : name;
        if (selector === '#uTaxStatus') return reviewRow(label, chosenTax({ $ }));
        const field = $<HTMLInputElement | HTMLSelectElement>(selector);
        // A list shows the text of the chosen option, for its value may be a mere code.
        if (field instanceof HTMLSelectElement) return reviewRow(label, field.selectedOptions[0]?.text ?? '—');
        const none = label === 'Tax jurisdiction' ? 'Not specified' : '—';
        return field?.value
          ? reviewRow(label, safeHtml(html`<bdi data-no-i18n>${field.value}</bdi>`))
          : reviewRow(label, none);
      });
      const host = $('#upReview');
      if (host) host.innerHTML = [...rows, reviewRow('Your role', 'Owner — full access')].join('');
    },

    fieldError({ $, $$ }, selector, message) {
      const field = $(selector);
      if (!field) return;
      // Notes in other steps are left alone. A field outside such a panel has no step, and then
      // the notes everywhere are cleared.
      const step = field.closest<HTMLElement>('[id^="up"]');
      for (const note of $$('.fld-err')) {
        if (step && !step.contains(note)) continue;
        const other = $(`#${note.dataset.for}`);
        other?.removeAttribute('aria-invalid');
        if (other) endDescription(other, note.id);
        note.remove();
      }
      // Clearing is done by now, so an empty message needs nothing more.
      if (!message) return;
      const id = `${field.id}Err`;
      const note = element('p', { class: 'fld-err', id, 'data-for': field.id, role: 'alert' }, message);
      (field.closest('.fld') ?? field.parentElement)?.append(note);
      field.setAttribute('aria-invalid', 'true');
      describe(field, id);
      // The first keystroke calls this method again with an empty message, which takes the note,
      // the invalid mark and the description away together.
      field.addEventListener('input', () => form.fieldError({ $, $$ }, selector, ''), { once: true });
    },

    showError({ $ }, id, message, asks) {
      const host = $(`#${id}`);
      if (!host) return;
      // Set before the text goes in, because screen readers announce a change inside an element
      // that is an alert already.
      host.setAttribute('role', 'alert');
      host.innerHTML =
        message && html`<div class="warnbox">${safeHtml(asks ? icons.key : icons.alert)}<span>${message}</span></div>`;
      host.classList.toggle('asks', asks !== undefined);
      if (!message) return;
      // Scrolls only if the message is cut off at the top or bottom, so that a visible one doesn't
      // make the page jump.
      const { top, bottom } = host.getBoundingClientRect();
      if (top < 0 || bottom > globalThis.innerHeight) host.scrollIntoView({ block: 'center' });
    },

    advisePassphrase(characters) {
      // Runs before the checks below, so a call with a long enough passphrase simply removes
      // earlier advice.
      endAdvice();
      const main = document.querySelector('#zarlenRoot #main');
      if (characters >= SHORTEST_PASSPHRASE || !main || !hasScreen('/settings')) return;
      const change = textButton('Change password', 'btn btn--primary');
      const later = textButton('Later', 'btn');
      change.addEventListener('click', openChangePassword);
      later.addEventListener('click', endAdvice);
      const text =
        'Your password is shorter than 15 characters. A short sentence you will remember is stronger and easier to type.' satisfies SaysShortest;
      advice = element(
        'section',
        { class: 'note warn', role: 'status', 'aria-labelledby': 'passphraseAdvice' },
        element(
          'b',
          { id: 'passphraseAdvice', 'data-i18n': 'Choose a stronger passphrase' },
          'Choose a stronger passphrase',
        ),
        element('p', { 'data-i18n': text }, text),
        element('div', { class: 'answers' }, later, change),
      );
      main.prepend(advice);
    },
  };
  return form;
}

export const installSignUpForm = (platform: Platform) => publish('DodevaVhellSignup', createSignUpForm(platform));

/** Above 0, with two decimals at most. */
const isTaxRate = (text: string): boolean => /^\d{1,2}([.,]\d{1,2})?$/.test(text.trim()) && /[1-9]/.test(text);

/**
 * A hidden rate row counts as no rate, even if a number was left in its field. Otherwise a rate of
 * 18 is added to the chosen label as "· 18%".
 */
function chosenTax({ $ }: Pick<ShellFinder, '$'>): string | TrustedMarkup {
  const chosen = $('[name="uTaxStatus"]:checked + label b')?.textContent ?? '—';
  const rate = $('#uGstRow.hide') ? '' : ($<HTMLInputElement>('#uGst')?.value.trim() ?? '');
  return rate ? safeHtml(html`${inMarkup(chosen)} <bdi data-no-i18n>· ${rate}%</bdi>`) : chosen;
}

const reviewRow = (label: string, value: string | TrustedMarkup) =>
  html`<div><span data-i18n-auto>${label}</span><b>${value}</b></div>`;

const textButton = (text: string, className: string) =>
  element('button', { type: 'button', class: className, 'data-i18n': text }, text);
