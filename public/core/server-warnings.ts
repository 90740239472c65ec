import { isRecord } from '../../packages/shared/record.ts';
import { CASH_CODE } from '../shared/events.ts';
import { fmt } from './fmt.ts';
import { html, safeHtml } from './markup.ts';
import { createModal } from './modal.ts';
import { inMarkup } from './phrases.ts';
import { refusalText } from './refusal-text.ts';

/** Shows what the server advises about a write that it has accepted. False when it advises nothing. */
export function showServerWarnings(answer: unknown): boolean {
  const warnings = warningsOf(answer);
  if (warnings.length === 0) return false;
  const { el, close } = createModal(
    html`<div class="dialog" role="alertdialog" aria-labelledby="warnTitle">
      <h3 id="warnTitle">Saved — please check</h3>
      ${safeHtml(warnings.map(describe).join(''))}
      <div class="dialog__actions">
        <button type="button" class="btn btn--primary" data-c="1">I will check</button>
      </div>
    </div>`,
    { small: true },
  );
  const seen = el.querySelector<HTMLElement>('[data-c="1"]');
  seen?.addEventListener('click', close);
  seen?.focus();
  return true;
}

/** The answer belongs to a write that has happened: whatever its shape, this must not look like a failure. */
function warningsOf(answer: unknown): readonly unknown[] {
  const warnings: readonly unknown[] = isRecord(answer) && Array.isArray(answer.warnings) ? answer.warnings : [];
  // In many a shop that is so every day until the takings are entered: a short note is enough.
  return warnings.filter((warning) => !isRecord(warning) || warning.code !== CASH_CODE);
}

function describe(warning: unknown): string {
  const { message, code, matches, phrase } = isRecord(warning) ? warning : {};
  const items = (Array.isArray(matches) ? matches.filter(isRecord) : []).map(
    ({ kind, number, id, date }) => html`<li>${kind || 'document'} ${number || id} · ${fmt.date(date)}</li>`,
  );
  const list = items.length > 0 ? html`<ul>${safeHtml(items.join(''))}</ul>` : '';
  const text = refusalText({ error: String(message || code || 'Review this document'), phrase });
  return html`<p>${inMarkup(text ?? '')}</p>${safeHtml(list)}`;
}
