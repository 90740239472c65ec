import { isRecord } from '../../packages/shared/record.ts';
import { element } from '../core/element.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { codeOf, reasonOf } from '../shared/reason-of.ts';

const FAILURES = {
  unauthorized: ['Session expired', 'Then the figures are shown.'],
  restricted: ['Not for your role', 'Ask the owner if you need this.'],
  invalid: ['This report can’t be shown', 'The server’s answer was incomplete. Try again.'],
  offline: ['Report unavailable offline', 'Reconnect, or open a report that works from the books on this device.'],
  unavailable: ['This report can’t be shown', 'Try again in a moment.'],
} as const;

export type ReportFailureKind = keyof typeof FAILURES;

export function reportFailureKind(error: unknown): ReportFailureKind {
  const { status, code } = isRecord(error) ? error : {};
  if (status === 401) return 'unauthorized';
  if (status === 403) return 'restricted';
  if (code === 'INVALID_RESPONSE') return 'invalid';
  return browserPlatform().network.online() ? 'unavailable' : 'offline';
}

/** Puts the reason in the place of a report that didn't load, so that nobody reads an empty page as zero. */
export function renderReportFailure(target: Element, error: unknown, retry?: (() => unknown) | null): void {
  const kind = reportFailureKind(error);
  // An answer that was dropped because somebody signs in is no fault: the page goes, or is read again.
  if (codeOf(error) !== 'API_SESSION_CHANGED') console.error('[financial-report]', kind, error);
  const [title, text] = FAILURES[kind];
  const panel = element(
    'div',
    { class: 'empty', role: 'alert', 'data-report-state': kind },
    element('h2', {}, title),
    element('p', {}, text),
  );
  const reason = reasonOf(error, '');
  if (reason) panel.append(element('p', { class: 'muted' }, reason));
  if (retry) {
    const button = element('button', { type: 'button', class: 'btn', 'data-report-retry': '' }, 'Retry');
    button.addEventListener('click', () => void retry(), { once: true });
    panel.append(button);
  }
  target.replaceChildren(panel);
}
