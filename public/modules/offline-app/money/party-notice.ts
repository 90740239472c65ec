import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup } from '../../../core/phrases.ts';
import { fieldId, typedIn } from '../../../services/forms/shell-form-runtime.ts';
import type { Party } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { normName } from '../lookups.ts';
import type { Movement, PartyForm } from './money-movements.ts';

/** A party whose balance the money moves. Without a form it is a refund, which belongs to the returns. */
interface PartyMatch {
  party: Party;
  label: string;
  form: PartyForm | undefined;
}

/** The customer or supplier whom the form names as the counterparty; undefined for whoever isn't in the khata. */
export function partyMatch(shell: Shell, { parties }: Movement): PartyMatch | undefined {
  const name = normName(typedIn(fieldId('party'), shell));
  if (!name) return undefined;
  for (const [list, label, form] of parties) {
    const party = shell.D[list].find(({ n, arch }) => !arch && normName(n) === name);
    if (party) return { party, label, form };
  }
  return undefined;
}

/** Says in the form that this money belongs to a party's khata, with the way there. Gives the party. */
export function showPartyNotice(shell: Shell, movement: Movement): PartyMatch | undefined {
  const { $ } = shell;
  const area = $(`#${fieldId('heard')}`);
  const match = partyMatch(shell, movement);
  if (!match) $('[data-party-notice]', area ?? undefined)?.remove();
  if (!match || !area) return match;
  const { party, label, form } = match;
  const sentence = form
    ? `{name} is in your khata. Record this as a ${label}, so their balance changes, not as ${movement.isNot}.`
    : `{name} is in your khata. Record this as a ${label} from their khata (Returns / refunds), not as ${movement.isNot}.`;
  const button =
    form && html`<button type="button" class="btn" data-record-party>${inMarkup(`Record ${label}`)}</button>`;
  area.innerHTML = html`<div class="note" role="alert" data-party-notice>
    <p>${inMarkup([sentence, { name: party.n }])}</p>${safeHtml(button)}
  </div>`;
  return match;
}
