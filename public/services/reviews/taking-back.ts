import { part } from '../../core/part.ts';
import type { Transport } from '../../shared/http-client.ts';
import type { Consent, HeldForm } from './held-form.ts';
import { consentField } from './held-form-markup.ts';
import type { ReviewedRequest } from './held-submission.ts';
import { reversalDayMarkup, reversalTerms, type TakenBack } from './reversal-day.ts';

/** The answer to the question after a count, which stands there at first. */
export const COUNT_STAYS = 'These goods were counted since. The stock stays as it was counted';

const KEEPS_COUNT: Consent = {
  name: 'keeps_count',
  label: COUNT_STAYS,
  isGiven: true,
};

/**
 * What all forms have in common that take something back: they say on which day, and where the stock was counted since, they ask
 * whether it stays so. Until the server has said it, nothing can be sent.
 */
export function takingBack<Request extends ReviewedRequest>(given: HeldForm<Request>, document: TakenBack) {
  let { known } = document;
  const form: HeldForm<Request> = {
    ...given,
    preview: (sheet) => known !== undefined && (given.preview?.(sheet) ?? true),
    async request(fields, reason) {
      const request = await given.request(fields, reason);
      if (!known?.isCounted) return request;
      return { ...request, body: { ...request.body, [KEEPS_COUNT.name]: fields.has(KEEPS_COUNT.name) } };
    },
  };

  async function ask(place: Pick<Transport, 'get'>, sheet: HTMLFormElement): Promise<void> {
    known ??= await reversalTerms(place, document);
    part(sheet, '[data-reversal-day]').innerHTML = reversalDayMarkup(known.date, document.day);
    if (known.isCounted) part(sheet, '[data-review-fields]').insertAdjacentHTML('beforeend', consentField(KEEPS_COUNT));
  }

  return { form, ask };
}
