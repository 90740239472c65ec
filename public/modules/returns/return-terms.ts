import { type Choice, choicesOf, recordChoice } from '../../components/choices.ts';
import type { Place } from '../../components/page.ts';
import { setHidden } from '../../core/attributes.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import { unlessWithheld } from '../../services/api/unless-off.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { accountChoice } from '../../services/ledger/account-name.ts';
import { MAY_BE_SPOILT, SPOILT } from './return-reasons.ts';

/** The tills and bank accounts from which money can go back. Who may not see them gives it back as it came. */
export async function refundSources(place: Pick<Place, 'get'>): Promise<readonly Choice[]> {
  const sources = await unlessWithheld('/payment-sources', () => choicesOf(place, 'sources'));
  return (sources ?? []).filter(({ currency }) => currency === summaryCurrency());
}

/** Who isn't known gets the money at once. It had come into the account `paidInto`, and needn't go out of the same one. */
export function refundMarkup(sources: readonly Choice[], paidInto: string | undefined): string {
  if (!paidInto || sources.length === 0) return '';
  return recordChoice('cash_account_id', 'The money goes back from', sources, {
    none: 'Choose the account…',
    isRequired: true,
    // The account may have been closed since.
    saved: { id: sources.find(({ id }) => id === paidInto)?.id },
    textOf: (source) => accountChoice(source, sources),
  });
}

/** Asks whether goods can be sold again that may be spoilt. */
export const sellableMarkup = () => html`<label class="f" data-sellable hidden>${inMarkup('Can it be sold again?')}
  <select name="sellable" disabled required>
    <option value="" data-i18n="Select…">${say('Select…')}</option>
    <option value="yes" data-i18n="Yes">${say('Yes')}</option>
    <option value="no" data-i18n="${SPOILT}">${say(SPOILT)}</option>
  </select></label>`;

/** The question stands there with the reasons that lead to it. */
export function followReason(form: HTMLFormElement): void {
  const fields = new FormData(form);
  const isAsked = fields.get('type') !== 'supplier' && MAY_BE_SPOILT.includes(String(fields.get('reason')));
  const field = part(form, '[data-sellable]');
  setHidden(field, !isAsked);
  // What was sent stays as it is.
  if (!form.hasAttribute('data-submission-retained')) part<HTMLSelectElement>(field, 'select').disabled = !isAsked;
}
