import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import { html, icons, safeHtml, ui } from '../../core.ts';
import type { ConflictList, ConflictStats, SyncConflict } from '../../services/api/conflict-api.ts';

const REASONS: Readonly<Record<string, readonly [inList: string, whole: string]>> = {
  pending_outbox: ['Pending Local', 'Pending local changes'],
  version_mismatch: ['Version Mismatch', 'Version mismatch between device and server'],
};
const REFUSED = ['Rejected', 'Operation rejected by server'] as const;

const reasonOf = ({ reason }: SyncConflict) => (Object.hasOwn(REASONS, reason) && REASONS[reason]) || REFUSED;

const head = (title: string, subtitle: string, before = '') =>
  html`<header class="page-head">
    <div>
      ${safeHtml(before)}
      <h1 class="page-title">${inMarkup(title)}</h1>
      <p class="page-sub">${safeHtml(subtitle)}</p>
    </div>
  </header>`;

const listHead = () => head('Sync Conflicts', html`${inMarkup('Resolve conflicts between device and server')}`);

export const failureMarkup = (message: string) =>
  html`${safeHtml(listHead())}
    <div class="report-error" role="alert" data-reading-failed>
      <b>${inMarkup('Failed to load conflicts')}</b>
      <p>${message}</p>
      <button type="button" class="btn" data-reload>${inMarkup('Retry')}</button>
    </div>`;

export function listMarkup({ conflicts }: ConflictList, { by_reason }: ConflictStats, now: number): string {
  if (conflicts.length === 0) {
    const title = say('All Conflicts Resolved');
    const hint = say('No unresolved sync conflicts. Device is in sync with server.');
    return listHead() + ui.empty({ icon: 'check', title, hint });
  }
  const kinds = new Set(conflicts.map(({ entity_type }) => entity_type));
  const ofKind = (kind: string) => conflicts.filter(({ entity_type }) => entity_type === kind);
  const counts = Object.entries(by_reason).map(
    ([reason, count]) => html`<span class="badge" data-no-i18n>${reason}: ${count}</span> `,
  );
  return html`${safeHtml(listHead())}
    <section class="card">
      <h2>${inMarkup(['Unresolved Conflicts: {count}', { count: conflicts.length }])}</h2>
      <p>${safeHtml(counts.join(''))}</p>
    </section>
    ${safeHtml([...kinds].map((kind) => groupMarkup(kind, ofKind(kind), now)).join(''))}`;
}

const groupMarkup = (kind: string, rows: readonly SyncConflict[], now: number) =>
  html`<section class="card">
    <h2 data-no-i18n>${kind} (${rows.length})</h2>
    ${safeHtml(rows.map((conflict) => rowMarkup(conflict, now)).join(''))}
  </section>`;

function rowMarkup(conflict: SyncConflict, now: number): string {
  const { id, entity_type, op_id, created_at, server_message, original_payload } = conflict;
  return html`<button type="button" class="conflict" data-conflict="${id}">
    <span><b data-no-i18n>${entity_type} #${op_id}</b> <span class="badge">${inMarkup(reasonOf(conflict)[0])}</span>
      <small class="muted">${inMarkup(ageOf(created_at, now))}</small></span>
    <span>${inMarkup('Server message:')} <bdi data-no-i18n>${preview(server_message || original_payload)}</bdi></span>
  </button>`;
}

export function detailMarkup(conflict: SyncConflict): string {
  const { entity_type, op_id, reason, created_at, original_payload, server_message } = conflict;
  const back = html`<button type="button" class="mini-btn" data-back aria-label="${say('Back')}">${safeHtml(icons.arrowLeft)}</button>`;
  const facts: readonly (readonly [name: string, value: string])[] = [
    ['Type:', html`<bdi data-no-i18n>${entity_type}</bdi>`],
    ['Operation:', html`<bdi data-no-i18n>${op_id}</bdi>`],
    ['Reason:', html`${inMarkup(reasonOf(conflict)[1])}`],
    ['Created:', html`<bdi data-no-i18n>${timeOf(created_at)}</bdi>`],
  ];
  const panel = (title: string, text: string) =>
    html`<section class="card"><h2>${inMarkup(title)}</h2><pre class="request-text" data-no-i18n>${text}</pre></section>`;
  const action = (resolution: string, icon: string | undefined, label: string, kind = 'btn') =>
    html`<button type="button" class="${kind}" data-resolution="${resolution}">${safeHtml(icon)}${inMarkup(label)}</button> `;
  return html`${safeHtml(head('Resolve Conflict', html`<bdi data-no-i18n>${entity_type} #${op_id}</bdi>`, back))}
    <section class="card">
      ${safeHtml(facts.map(([name, value]) => html`<p><b>${inMarkup(name)}</b> ${safeHtml(value)}</p>`).join(''))}
    </section>
    <div class="grid2">
      ${safeHtml(panel('Original Payload', indented(original_payload)) + panel('Server Message', server_message || say('N/A')))}
    </div>
    <div class="toolbar">
      ${safeHtml(action('accepted', icons.download, 'Accept Server', 'btn btn--primary'))}
      ${safeHtml(action('ignored', icons.x, 'Ignore'))}
      ${safeHtml(reason === 'rejected' ? action('retry', icons.refresh, 'Retry') : '')}
      <button type="button" class="btn" data-back>${inMarkup('Cancel')}</button>
    </div>`;
}

/** The beginning of a text, or of a value as JSON. */
export function preview(value: unknown): string {
  if (typeof value === 'string') return value.slice(0, 80);
  const text = JSON.stringify(value) ?? '';
  return text.length > 80 ? `${text.slice(0, 77)}...` : text;
}

function indented(payload: unknown): string {
  try {
    return JSON.stringify(typeof payload === 'string' ? JSON.parse(payload) : payload, null, 2) ?? '';
  } catch {
    return String(payload);
  }
}

/** How long ago, in the largest whole unit. */
export function ageOf(createdAt: string, now: number): Phrase {
  const minutes = Math.floor((now - Date.parse(createdAt)) / 60_000);
  // Also for what can't be read as a moment, and for a clock that runs behind the server's.
  if (!(minutes >= 1)) return 'now';
  if (minutes < 60) return ['{count}m ago', { count: minutes }];
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? ['{count}h ago', { count: hours }] : ['{count}d ago', { count: Math.floor(hours / 24) }];
}

function timeOf(createdAt: string): string {
  const moment = new Date(createdAt);
  return Number.isNaN(moment.getTime()) ? createdAt : moment.toLocaleString();
}
