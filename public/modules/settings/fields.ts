import type { TrustedMarkup } from '../../core/markup.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import type { SettingsDesk } from './card.ts';

interface FieldLook {
  /** Attributes of the field as they stand in markup. */
  readonly is?: TrustedMarkup;
  readonly max?: number;
  /** What the setting changes, where its name doesn't say it. */
  readonly about?: string;
  readonly isLong?: true;
}

/** Markup of a setting that people type, as it is now. */
export function settingField(
  { value }: SettingsDesk,
  name: string,
  label: string,
  { is = safeHtml('dir="auto"'), max, about, isLong }: FieldLook = {},
): string {
  const length = safeHtml(max ? `maxlength="${max}"` : '');
  const hint = safeHtml(about && html`<small class="hint">${inMarkup(about)}</small>`);
  const field = isLong
    ? html`<textarea name="${name}" rows="2" ${length} ${is}>${value(name)}</textarea>`
    : html`<input name="${name}" autocomplete="off" ${length} ${is} value="${value(name)}">`;
  return html`<label class="f">${inMarkup(label)}${safeHtml(field)}${hint}</label>`;
}

export const saveButton = (label: string) =>
  html`<div><button type="submit" class="btn btn--primary">${inMarkup(label)}</button></div>`;

/** What was typed, as the server takes it: each setting a text. */
export const textsOf = (typed: FormData): Record<string, string> =>
  Object.fromEntries([...typed].map(([name, value]) => [name, String(value).trim()]));
