/*
 * Lets the person choose which bank account is the main one. Opening the card reads the accounts
 * and marks the current choice from the account's own flag or from the saved setting; submitting
 * writes the chosen id back through the desk.
 */
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { serveForm } from '../../services/forms/saved-form.ts';
import { validators } from '../../services/response-validators.ts';
import type { SettingsCard } from './card.ts';
import { sectionRead } from './desk.ts';
import { saveButton } from './fields.ts';

const NONE = 'No bank accounts found. Add one under Cash & Bank';

/** Which account stands first where money is paid or received. */
export const mainBankCard: SettingsCard = {
  title: 'Main Bank Account & Banking Defaults',
  async open(desk) {
    const readList = (answer: unknown) => validators.requiredArray(answer, 'GET /bank-accounts').map(fieldsOf);
    const accounts = await sectionRead(desk.page, '/bank-accounts', readList);
    // Undefined means that the role may not read the accounts, and then there is no card. An empty
    // list still gives one, with a hint where to add an account.
    if (!accounts) return undefined;
    // The flag may come as 1, '1' or true. Ids are compared as text, since settings are read as
    // text.
    const isMain = ({ id, is_main }: Fields) => Number(is_main) === 1 || String(id) === desk.value('pay_bank');
    const options = accounts.map((account) => {
      const { id, name, bank_name: bank } = account;
      // Parts without a value drop out. The main account Till at the bank North reads as 'Till
      // (North) ★ [Primary Main]', and without a bank as 'Till ★ [Primary Main]'.
      const text = [name, bank && `(${bank})`, isMain(account) && `★ [${say('Primary Main')}]`]
        .filter(Boolean)
        .join(' ');
      return html`<option value="${id}" ${safeHtml(isMain(account) ? 'selected' : '')} data-no-i18n>${text}</option>`;
    });
    const none = html`<option value="" data-i18n="${NONE}">${say(NONE)}</option>`;
    return {
      markup: html`<form class="dialog">
        <p class="muted">${inMarkup('It stands first wherever you choose from which account money goes or comes, from the next form that you open. What is posted keeps its account.')}</p>
        <label class="f">${inMarkup('Primary Operating Main Bank Account')}<select name="pay_bank">${safeHtml(options.join('') || none)}</select></label>
        <p class="toolbar"><a class="btn" href="#/cashbook">${inMarkup('Manage Bank Accounts')}</a></p>
        ${safeHtml(saveButton('Save Main Bank Setting'))}
      </form>`,
      serve(card) {
        // Without accounts the only option has an empty value, which must not be saved as the main
        // bank.
        part<HTMLButtonElement>(card, '[type="submit"]').disabled = accounts.length === 0;
        serveForm(desk.page, part<HTMLFormElement>(card, 'form'), async (typed) => {
          const id = String(typed.get('pay_bank'));
          // Both settings get the same id in one save. The card itself reads back pay_bank.
          await desk.save({ main_bank_id: id, pay_bank: id });
          desk.page.toast('Primary Main Bank Account updated successfully');
        });
      },
    };
  },
};
