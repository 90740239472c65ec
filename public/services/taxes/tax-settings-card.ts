import { element } from '../../core/element.ts';
import { focusIfLost } from '../../core/persons-place.ts';
import { type Phrase, tell } from '../../core/phrases.ts';
import { toast } from '../../core/toast.ts';
import type { Platform } from '../../platform/platform.ts';
import { ApiError } from '../../shared/api-error.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { onRelease } from '../../shared/release-events.ts';
import { administers } from '../../shared/roles.ts';
import { notifySettingsSave } from '../api/settings-save-notice.ts';
import { getFromServer, postOnceToServer } from '../api.ts';
import { documentLease } from '../document-delivery.ts';
import { fiscalToday } from '../fiscal-date.ts';

/** A card of the tax settings, on its host for as long as its business is open. */
export interface TaxCard {
  /** False once the card has gone: what arrives then is for nobody. */
  active(): boolean;
  /** Ends the requests and listeners of the card. */
  readonly signal: AbortSignal;
  /** Leaves the host empty. */
  dispose(): void;
}

/** `isOutdated`: it proposes an earlier day as today, and nobody has begun to enter anything. */
const cards = new WeakMap<HTMLElement, TaxCard & { isOutdated(): boolean }>();

/** Null where the host has a live card already, and where nobody may see one. */
export function openTaxCard(host: HTMLElement, title: string, { page, clock }: Platform): TaxCard | null {
  const known = cards.get(host);
  if (known?.active() && !known.isOutdated()) return null;
  known?.dispose();
  const lease = documentLease(page);
  if (!lease() || !host.isConnected) return null;
  const life = new AbortController();
  const { signal } = life;
  const heading = element('h3', {}, title);
  const today = () => fiscalToday(clock.now());
  const day = today();
  let isBegun = false;
  host.addEventListener('input', () => (isBegun = true), { signal });
  const card: TaxCard = {
    signal,
    // Without a connection the settings page writes a notice in place of the card.
    active: () => !signal.aborted && heading.isConnected && lease(),
    dispose() {
      if (signal.aborted) return;
      life.abort();
      host.replaceChildren();
    },
  };
  host.replaceChildren(heading);
  onRelease(page, 'document', card.dispose, { signal });
  cards.set(host, { ...card, isOutdated: () => !isBegun && today() !== day });
  return card;
}

/** Belongs where the page of a card is left: it listens for as long as nobody ends it. What is being saved goes on. */
export function closeTaxCard(host: HTMLElement): void {
  if (!host.querySelector('fieldset:disabled')) cards.get(host)?.dispose();
}

/** Where the rules of one kind are listed and reviewed. */
export interface ReviewList<Page> {
  readonly path: string;
  read(answer: unknown, day: string): Page;
}

/** One page of the rules that cover a day, with the terms to review. */
export async function readReviewPage<Page>(
  { signal }: TaxCard,
  { path, read }: ReviewList<Page>,
  { day, limit, cursor }: { readonly day: string; readonly limit: number; readonly cursor: string | null },
): Promise<Page> {
  const query = new URLSearchParams({ date: day, limit: String(limit), ...(cursor && { cursor }) });
  return read(await getFromServer(`${path}?${query}`, { signal }), day);
}

/** The others see how the business is taxed, and can't change it. */
export function maySetTaxes(): boolean {
  const { role } = globalThis.ZarlenTenantSession?.context() ?? globalThis.__ZARLEN_ME__ ?? {};
  return administers(role);
}

/** Facts in one line. */
export const factsOf = (name: 'li' | 'span', ...facts: readonly Phrase[]): HTMLElement =>
  element(
    name,
    {},
    ...facts.flatMap((fact, at) => (at === 0 ? [worded('span', fact)] : [' · ', worded('span', fact)])),
  );

export function choice(value: string, label: Phrase): HTMLOptionElement {
  const option = worded('option', label);
  option.value = value;
  return option;
}

/** Its words follow the person when the language is switched. */
function worded<Name extends keyof HTMLElementTagNameMap>(name: Name, phrase: Phrase): HTMLElementTagNameMap[Name] {
  const made = element(name, {});
  tell(made, phrase);
  return made;
}

export function pressing(text: string, press: () => void): HTMLButtonElement {
  const button = element('button', { type: 'button', class: 'btn' }, text);
  button.addEventListener('click', press);
  return button;
}

type Control = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;

/** Gives labelled controls whose ids belong to this card alone: it may stand on two screens at once. */
export function labeller({
  random,
}: Platform): (name: string, label: string | HTMLElement, control: Control) => HTMLElement {
  const prefix = `tax-${random.uuid().slice(0, 8)}`;
  return (name, label, control) => {
    control.id = `${prefix}-${name}`;
    control.name = name;
    if (control.type === 'checkbox') return element('label', { class: 'check' }, control, element('span', {}, label));
    return element('div', { class: 'f' }, element('label', { for: control.id }, label), control);
  };
}

/** The form of a card: its fields stand in one `fieldset`, its button behind them. */
export interface TaxForm {
  readonly card: TaxCard;
  readonly platform: Platform;
  readonly form: HTMLFormElement;
  readonly fields: HTMLFieldSetElement;
  readonly save: HTMLButtonElement;
  readonly status: HTMLElement;
  readonly path: string;
  /** `correct` and `retry` are what the button says after a failure. */
  readonly texts: Readonly<Record<'offline' | 'saving' | 'correct' | 'retry', string>>;
  /** What is sent. `entered` gives what stands in a field now, without the blanks around it. */
  read(entered: (name: string) => string): object;
  /** What a failure means here. */
  explain(message: string, code: unknown): readonly Phrase[];
  /** Called as a sending begins and as it has failed. */
  busy?(isBusy: boolean): void;
  /** Fails on an answer that doesn't show what was saved: the outcome stays open then. */
  prove?(answer: unknown, sent: object): void;
  saved(): void;
  /** The server has taken nothing of it, so another request may be made. Without it: it found fault with the request. */
  isRefused?(error: unknown): boolean;
}

/** Tells the settings page how far a save is, and the person when it is done. `values`: what it covers, by field. */
export async function announceSave(
  { card, platform: { page } }: Pick<TaxForm, 'card' | 'platform'>,
  values: object,
  save: () => Promise<unknown>,
): Promise<void> {
  const notice = notifySettingsSave(page, 'saving', values);
  try {
    await save();
  } catch (error) {
    notifySettingsSave(page, 'failed', values, notice);
    throw error;
  }
  if (!card.active()) return;
  notifySettingsSave(page, 'saved', values, notice);
  toast('Saved successfully.');
}

/** The server found fault with the request itself: only then can it be corrected, and is another one. */
const FAULTY: readonly unknown[] = [400, 422];

/**
 * Sends the form when it is submitted. Until the outcome is known, the very same request is sent again under its key, so
 * that nothing is recorded twice.
 */
export function sendOnSubmit(tax: TaxForm): void {
  const { card, platform, form, fields, save, status, path, texts } = tax;
  let pending: { readonly key: string; readonly body: object; readonly values: object } | null = null;
  let isBusy = false;

  function prepare() {
    const values = new FormData(form);
    const entered = (name: string) => String(values.get(name) ?? '').trim();
    return { key: platform.random.uuid(), body: tax.read(entered), values: Object.fromEntries(values) };
  }

  function setBusy(isNow: boolean): void {
    isBusy = isNow;
    save.disabled = isNow;
    tax.busy?.(isNow);
  }

  async function submit(): Promise<void> {
    if (isBusy || !card.active() || !form.reportValidity()) return;
    if (!platform.network.online()) {
      tell(status, texts.offline);
      return;
    }
    try {
      pending ??= prepare();
    } catch (error) {
      tell(status, reasonOf(error));
      return;
    }
    const { key, body, values } = pending;
    setBusy(true);
    fields.disabled = true;
    status.setAttribute('role', 'status');
    tell(status, texts.saving);
    try {
      await announceSave(tax, values, async () => {
        const answer = await postOnceToServer(path, body, key, { signal: card.signal });
        tax.prove?.(answer, body);
      });
    } catch (error) {
      if (card.active()) fail(error);
      return;
    }
    if (card.active()) tax.saved();
  }

  function fail(error: unknown): void {
    const { status: answer, code } = error instanceof ApiError ? error : {};
    const isFaulty = tax.isRefused?.(error) ?? FAULTY.includes(answer);
    if (isFaulty) pending = null;
    fields.disabled = !isFaulty;
    tell(save, isFaulty ? texts.correct : texts.retry);
    setBusy(false);
    tell(status, ...tax.explain(reasonOf(error), code));
    // Somebody has to do something else first, and would go on pressing the button.
    if (answer !== 403 && code !== 'STEP_UP_CANCELLED') return;
    status.setAttribute('role', 'alert');
    status.tabIndex = -1;
    focusIfLost(status);
  }

  form.addEventListener('submit', (event) => {
    event.preventDefault();
    void submit();
  });
}
