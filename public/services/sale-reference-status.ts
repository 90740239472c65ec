/*
 * Gathers failed reads that share a cause into one message with one button.
 * `sharedReferenceFailure` picks the group, and the renderer hides the separate notes of its
 * members and fills a host element in the panel. That host also carries the state between calls:
 * its `data-cause` says what is drawn, so the renderer can be called after every change of a slot.
 */
import { element } from '../core/element.ts';
import { reasonOf } from '../shared/reason-of.ts';
import type { ReadFailure, ReferenceSlot } from './sale-reference-load.ts';

export type FailedSlot = Pick<ReferenceSlot, 'name' | 'status' | 'error'>;

export interface ReferenceRecovery {
  retry(names: string[]): void;
  reconnect(): void;
}

const SIGN_IN_CODES = ['AUTH_REQUIRED', 'OFFLINE_AUTH_REQUIRED', 'OFFLINE_PERMISSION_REFUSED'];

/** The largest group of at least two reads that failed for the same cause. */
export function sharedReferenceFailure<Slot extends FailedSlot>(slots: readonly Slot[]): Slot[] {
  const groups = new Map<string, Slot[]>();
  for (const slot of slots) {
    if (slot.status !== 'error' || !slot.error) continue;
    const cause = causeOf(slot.error);
    groups.set(cause, [...(groups.get(cause) ?? []), slot]);
  }
  const shared = [...groups.values()].filter((group) => group.length > 1);
  // Only a strictly larger group takes over, so of sizes 2, 3 and 3 the first group of 3 wins.
  // Without any shared cause the result is the empty start value.
  return shared.reduce((largest, group) => (group.length > largest.length ? group : largest), []);
}

/** Shows one message with one way out instead of the same message for each read. */
export function renderSharedReferenceFailure(
  panel: Element,
  slots: readonly FailedSlot[],
  labels: Readonly<Record<string, string>>,
  recovery: ReferenceRecovery,
): void {
  const shared = sharedReferenceFailure(slots);
  const [first] = shared;
  for (const slot of slots) {
    const note = panel.querySelector<HTMLElement>(`[data-sale-reference="${CSS.escape(slot.name)}"]`);
    // A failed read outside the group gets its own note back; notes of reads that haven't failed
    // are left as they are.
    if (note && slot.status === 'error') note.hidden = shared.includes(slot);
  }
  const refresh = panel.querySelector<HTMLElement>('#refreshSaleReferences');
  if (refresh) refresh.hidden = first !== undefined;

  const host = panel.querySelector<HTMLElement>('[data-shared-reference-error]') ?? addHost(panel);
  host.hidden = first === undefined;
  if (!first?.error) {
    host.replaceChildren();
    // Forgotten along with the content, so that the same failure is drawn again if it returns.
    delete host.dataset.cause;
    return;
  }
  const names = shared.map((slot) => slot.name);
  const cause = JSON.stringify([causeOf(first.error), names]);
  // The same cause for the same reads leaves the elements in place, which keeps the focus and an
  // opened list of names.
  if (host.dataset.cause === cause) return;
  host.dataset.cause = cause;
  // Asked before the children are replaced, because removing the focused button would lose the
  // focus.
  const hadFocus = host.contains(document.activeElement);
  const button = recoveryButton(first.error, names, recovery);
  host.replaceChildren(
    element(
      'p',
      { role: 'alert' },
      element('span', {}, reasonOf(first.error)),
      ' ',
      element('span', {}, 'Your invoice is kept.'),
    ),
    button,
    element(
      'details',
      {},
      element('summary', {}, 'Lists that are missing'),
      element('ul', {}, ...names.map((name) => element('li', {}, labels[name] ?? name))),
    ),
  );
  if (hadFocus) button.focus();
}

function recoveryButton(error: ReadFailure, names: string[], { retry, reconnect }: ReferenceRecovery) {
  const needsSignIn = SIGN_IN_CODES.includes(error.code ?? '');
  const label = needsSignIn ? 'Reconnect and sign in' : 'Load the lists again';
  const button = element('button', { type: 'button', class: 'btn' }, label);
  button.addEventListener('click', () => (needsSignIn ? reconnect() : retry(names)));
  return button;
}

function addHost(panel: Element): HTMLElement {
  const host = element('div', { class: 'report-error', 'data-shared-reference-error': '' });
  panel.prepend(host);
  return host;
}

function causeOf({ code, status, message }: ReadFailure): string {
  // A JSON array keeps the three parts apart, so text can't slip from one into another and make
  // different causes look equal.
  return JSON.stringify([code ?? '', status ?? '', message]);
}
