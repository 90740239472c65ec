/*
 * Leads through the steps of the sign-up form and makes an account, a business and its settings of
 * what was typed. create works in two stages: uploader.signUp makes the business, then saveProfile
 * sends the details. In between they lie in local storage, bound to the tenantId or, when no id
 * came back, to the email. saveProfile removes them only after the server has saved them.
 * enterShell calls sendSignUpProfile, which sends what still lies there, so a later sign-in can
 * finish the second stage.
 */
import { COUNTRIES, listedCountry } from '../../../../packages/shared/countries.ts';
import { isRecord } from '../../../../packages/shared/record.ts';
import { busy } from '../../../core/busy-button.ts';
import { tell } from '../../../core/phrases.ts';
import { phoneTimeZone } from '../../../services/session/uploader/account.ts';
import { ApiError, gotNoAnswer } from '../../../shared/api-error.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { isLongPassphrase, PASSPHRASE_TOO_SHORT } from '../../../shared/passphrase.ts';
import { codeOf, reasonOf } from '../../../shared/reason-of.ts';
import type { BusinessSettings } from '../../../shared/shell-records.ts';
import { businessKey, businessKeys, localKeys } from '../../../shared/storage-keys.ts';
import type { TenantIdentity } from '../../../shared/tenant-identity.ts';
import type { Uploader } from '../../../shared/uploader.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';

/** Creating an account and a business. */
export interface SignUpFunctions {
  upStep(step: number): void;
  /** Greets the owner of a business that was created just now, in its own books. */
  enterNewBusiness(): void;
  /** Sends what was entered at sign-up if the server hasn't saved it yet. False when it still waits. */
  sendSignUpProfile(): Promise<boolean>;
}

declare module '../context.ts' {
  interface ShellFunctions extends SignUpFunctions {}
}

/**
 * It doesn't say that sign-up failed, because a request may have done its work though the answer
 * was lost. A second try could then meet an account that exists.
 */
const NO_ANSWER = 'The server did not answer. The account may exist all the same: try to sign in with it first.';

export function installSignUp(shell: Shell): SignUpFunctions {
  const { $, S, platform } = shell;
  const { local } = platform.storage;
  const { onTap, typed, fill, choose, isTicked, tick } = formControls(shell);
  const show = (message: string) => shell.err('upErr', message);
  // Looked up at each call, because the global may be absent. The optional calls then do nothing,
  // and stepProblem gives no problem.
  const form = () => globalThis.DodevaVhellSignup;
  // Empty while no choice is ticked.
  const registration = () => $<HTMLInputElement>('[name="uTaxStatus"]:checked')?.value ?? '';
  const upStep = (step: number) => form()?.showStep(shell, step);

  onTap('[data-step]', ({ dataset }) => {
    const step = Number(dataset.step);
    // The step is the one that the button leads to, and stepProblem says what stands in the way of
    // it.
    const problem = form()?.stepProblem(shell, step);
    show('');
    // Without a problem the empty message clears the error, and "#uPass" only fills the place of
    // the selector.
    form()?.fieldError(shell, problem ? `#${problem.focus}` : '#uPass', problem?.message ?? '');
    if (problem) $(`#${problem.focus}`)?.focus();
    else {
      upStep(step);
      // Who typed the last step goes on typing; the review is read first.
      ($(`#up${step} input`) ?? $(`#up${step} h1`))?.focus();
    }
  });
  onTap('#terms', () => tick('#terms', !isTicked('#terms')));
  onTap('#btnCreate', create);
  const country = $<HTMLSelectElement>('#uCountry');
  country?.addEventListener('change', followCountry);
  // Most people sign up where their shop is.
  const zone = phoneTimeZone();
  // The first country with the zone of this device. Where several share a zone, the order of
  // COUNTRIES decides, and the person can still choose another.
  const here = Object.entries(COUNTRIES).find(([, { timeZone }]) => timeZone === zone);
  // An entry is a pair of code and data; this writes only the code, the first part, into the
  // field.
  if (country && here) [country.value] = here;
  // A value set by a script fires no change event, so the fields that depend on the country are
  // brought in line by hand.
  followCountry();
  for (const radio of shell.$$('[name="uTaxStatus"]')) {
    radio.addEventListener('change', () => {
      form()?.fieldError(shell, '#uTaxStatus', '');
      // Only a registered business has a rate to enter. create ignores the field for the others in
      // the same way.
      $('#uGstRow')?.classList.toggle('hide', registration() !== 'registered');
    });
  }

  function followCountry(): void {
    const chosen = listedCountry(typed('#uCountry'));
    // Only a country listed with null has no sales tax. With no country chosen the value is
    // undefined, so the question stays.
    offerRegistration(chosen?.salesTax !== null);
    // Without a choice the examples of Pakistan fill the placeholders.
    const { currency, yearEnd, mobileExample, taxNumbers } = chosen ?? COUNTRIES.PK;
    const [taxNumber] = taxNumbers;
    $('#uPhone')?.setAttribute('placeholder', mobileExample);
    $('#uNtn')?.setAttribute('placeholder', taxNumber?.example ?? '');
    // Pakistan has two of them, each with a name of its own.
    tell($('[for="uNtn"] span'), taxNumbers.length === 1 && taxNumber ? taxNumber.name : 'Tax / NTN number');
    // Currency and year end are values that would be sent, not examples, so they are left alone
    // until a country is chosen.
    if (!chosen) return;
    // Compared by the text of the option, which has to begin with the currency code. If none fits,
    // the selection stays.
    const fitting = [...($<HTMLSelectElement>('#uCur')?.options ?? [])].find(({ text }) => text.startsWith(currency));
    if (fitting) fitting.selected = true;
    const year = $<HTMLSelectElement>('#uFy');
    if (year) year.value = yearEnd;
  }

  /** Where there is no tax on sales, nobody is asked for a registration. */
  function offerRegistration(isTaxed: boolean): void {
    const status = $('#uTaxStatus');
    const none = $<HTMLInputElement>('#uTaxNone');
    // Nothing to do when the question is shown or hidden as it should be. So a change from one
    // taxed country to another keeps the answer that was given.
    if (!status || !none || status.classList.contains('hide') === !isTaxed) return;
    status.classList.toggle('hide', !isTaxed);
    // Hiding the question ticks "none" for the person; showing it again takes that tick away, so
    // that it doesn't pass for an answer.
    none.checked = !isTaxed;
    // Ticking by script fires no change event, so the listener of the radios would not hide the
    // rate.
    $('#uGstRow')?.classList.add('hide');
  }

  /** What keeps the business from being created. */
  function problemOf(passphrase: string): string {
    // The first problem wins. The connection comes last, so somebody offline learns first what is
    // missing in the form.
    if (!isTicked('#terms')) return 'Please accept the terms to continue.';
    // Only a program fills in the field that nobody sees.
    if (typed('#uWebsite')) return 'We could not create the account. Please try again.';
    if (!typed('#uCountry')) return 'Select the business tax country.';
    if (!isLongPassphrase(passphrase)) return PASSPHRASE_TOO_SHORT;
    if (!globalThis.ZarlenUploader) return 'Signing in doesn’t work now. Choose Work offline and sign in later.';
    if (S.online) return '';
    return 'You are offline. Creating a business needs a connection.';
  }

  async function create(button: HTMLButtonElement): Promise<void> {
    const passphrase = typed('#uPass');
    const problem = problemOf(passphrase);
    show(problem);
    // The terms are the first thing problemOf checks, so the focus goes to the point that the
    // message names.
    if (!isTicked('#terms')) $('#terms')?.focus();
    const uploader = globalThis.ZarlenUploader;
    if (problem || !uploader) return;

    const done = busy(button, 'Creating…');
    const email = typed('#uEmail').trim();
    const name = typed('#uBiz').trim() || 'My Business';
    // The first three characters are the code: "usd dollar" gives "USD". An empty field falls back
    // to PKR.
    const currency = typed('#uCur').slice(0, 3).toUpperCase() || 'PKR';
    // A decimal comma is accepted: "17,5" gives 17.5. A business that isn't registered gets 0,
    // whatever the hidden field still holds.
    const rate = registration() === 'registered' ? Number(typed('#uGst').trim().replace(',', '.')) : 0;
    const biz = typed('#uType') as BusinessSettings['biz'];
    // This goes with the sign-up itself, while profile follows in saveProfile. A rate of 0 is left
    // out: spreading false adds nothing.
    const place = {
      country_code: typed('#uCountry'),
      subdivision: typed('#uSubdivision').trim(),
      registration_status: registration(),
      ...(rate > 0 && { sales_tax_percent: String(rate) }),
    };
    const fullName = typed('#uName').trim() || 'Owner';
    const profile = {
      full_name: fullName,
      phone: typed('#uPhone'),
      business_name: name,
      legal_name: typed('#uLegal'),
      tax_id: typed('#uNtn'),
      business_type: biz,
      base_currency: currency,
      gst_rate: rate,
      tax_percent: String(rate),
      fiscal_year_end: typed('#uFy'),
      role: 'owner',
      dark_mode: S.theme === 'dark' ? '1' : '0',
    };
    // The owner part says whose details these are, and isOf compares it later. The email is stored
    // in lower case because isOf compares it with a lowered one.
    const keepProfile = (owner: { tenantId: string } | { email: string }) =>
      local.write(localKeys.signUpProfile, JSON.stringify({ ...owner, ...profile }));
    try {
      const { tenantId, shopName, recoveryCodes } = await uploader.signUp(email, passphrase, name, currency, place);
      const userId = globalThis.ZarlenTenantSession?.context()?.userId;
      if (userId) globalThis.ZarlenInterfaceMode?.initialiseNewUser(userId);
      // The tenant is set before rememberUser stores it and enterNewBusiness names it in the
      // greeting.
      Object.assign(S, { tenant: shopName || name, gst: rate, biz, user: { email, name: fullName } });
      choose('biz', biz);
      shell.rememberUser(email);
      local.write(localKeys.signUpCurrency, currency);
      // Kept before anything is sent, so the details outlast a page that closes during
      // saveProfile.
      keepProfile({ tenantId });
      local.write(businessKey(businessKeys.setupOpen, tenantId), '1');
      fill('#uPass, #uPass2', '');
      tick('#terms', false);

      // Recovery codes are shown before the greeting; without codes the new business opens at
      // once.
      if (recoveryCodes.length > 0) shell.showRecoveryCodes(recoveryCodes, 'enter');
      else enterNewBusiness();
      // The person is past the form already, so a slow server holds up only the message below.
      const isSaved = await saveProfile(uploader, profile);
      // This tell hides the imported one within the block. While the codes are shown the message
      // goes to them, otherwise to a toast.
      const tell = recoveryCodes.length > 0 ? shell.sayInCodes : shell.toast;
      if (!isSaved) tell('Business details will be saved on your next sync');
    } catch (error) {
      // A refused passphrase leads back to its field. Without an answer nobody knows whether the
      // account exists, so that case gets its own sentence and a word about the codes.
      if (codeOf(error) === 'WEAK_PASSWORD') choosePassphraseAgain(reasonOf(error, 'Choose a different passphrase.'));
      else if (!gotNoAnswer(error)) show(reasonOf(error, 'Could not create the account. Try again.'));
      else {
        show(NO_ANSWER);
        shell.codesMayBeLost(email);
      }
      // The business may be there all the same. Whoever signs in to it brings the rest along.
      if (handOverCodes(error, name, email) || gotNoAnswer(error)) keepProfile({ email: email.toLowerCase() });
    } finally {
      done();
    }
  }

  /** True when the account was made, though it could not be opened: its codes are shown now or never. */
  function handOverCodes(error: unknown, tenant: string, email: string): boolean {
    // An error without a record as its body counts as one without codes.
    const body = error instanceof ApiError && isRecord(error.body) ? error.body : {};
    if (!Array.isArray(body.recovery_codes) || body.recovery_codes.length === 0) return false;
    // The account exists by now, so S takes over its business and person before the codes are
    // shown.
    Object.assign(S, { tenant, user: { email, name: email } });
    shell.showRecoveryCodes(body.recovery_codes.map(String));
    shell.sayInCodes(reasonOf(error, ''));
    return true;
  }

  function choosePassphraseAgain(reason: string): void {
    // The step comes first, because a field that isn't displayed cannot take the focus.
    upStep(1);
    form()?.fieldError(shell, '#uPass', reason);
    $('#uPass')?.focus();
    // With the old passphrase selected, the next key replaces it.
    $<HTMLInputElement>('#uPass')?.select();
  }

  function enterNewBusiness(): void {
    // Not awaited, so the greeting appears while the first pull still runs.
    shell.enterShell();
    if (globalThis.ZarlenInterfaceMode?.isPhone()) void shell.offerPin();
    shell.toast(['Business "{name}" created · books start at zero', { name: S.tenant }]);
  }

  async function saveProfile(uploader: Uploader, profile: object): Promise<boolean> {
    // Taken before the wait, to tell afterwards whether the same business is still open.
    const owner = businessOwner();
    const isSaved = await uploader.saveSettings({ ...profile });
    // If the business changed meanwhile, the kept details stay, because they may belong to the one
    // that is open now. The result still says whether the server saved.
    if (!isSaved || !owner.holds()) return isSaved;
    local.remove(localKeys.signUpProfile);
    // They come with the type of business.
    void shell.callIfThere('refreshMerchantModules');
    return true;
  }

  return {
    upStep,
    enterNewBusiness,
    async sendSignUpProfile() {
      const kept = local.readJson(localKeys.signUpProfile);
      const uploader = globalThis.ZarlenUploader;
      const open = globalThis.ZarlenTenantSession?.context();
      // True means that nothing waits for this business. Details of another one stay in storage
      // untouched.
      if (!open || !isRecord(kept) || !isOf(kept, open)) return true;
      const settings = await uploader?.fetchSettings();
      // Without the server's settings nobody can tell which fields are free, so nothing is sent
      // and the details go on waiting.
      if (!uploader || !settings) return false;
      // What was changed on a settings page since is newer.
      const { tenantId: _, email: __, ...profile } = kept;
      // Only fields that are empty on the server are sent. With a phone number there and no legal
      // name, the kept phone is dropped and the legal name goes. If nothing is left, an empty save
      // still clears the kept details.
      return saveProfile(uploader, Object.fromEntries(Object.entries(profile).filter(([name]) => !settings[name])));
    },
  };
}

/** Whether what was kept belongs to this new business. Until the server answered, nobody knew its id. */
const isOf = (kept: Record<string, unknown>, { tenantId, email, businessName }: TenantIdentity): boolean =>
  kept.tenantId === undefined
    ? kept.email === email.toLowerCase() && kept.business_name === businessName
    : kept.tenantId === tenantId;
