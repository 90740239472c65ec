/*
 * Shows the audit log as a table that can be searched, with the latest entries first. Reading and
 * drawing are separate: load fetches pages into logs, and draw filters what is there, fills the
 * table and reports the result. Typing in the search field therefore only draws again, while the
 * button for earlier entries raises wanted and reads again from the start. The header with the
 * search field is put up once and kept through later readings.
 */
import { recordTable } from '../../components/record-table.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import { fmt, html, icons, safeHtml, ui } from '../../core.ts';
import { type Fields, fieldsOf, isPresent } from '../../services/answers/answer-reading.ts';
import { changesMarkup, inWords } from '../../services/record-history.ts';
import { validators } from '../../services/response-validators.ts';
import { textFinder } from '../../shared/search-text.ts';
import { type StatementTab, showStatement } from './statement-tab.ts';

/** So many of the latest are read at once. */
const MOST = 500;
const PATH = 'GET /audit-logs';

/** Who changed what in the books, the latest first. It is searched on the device, among what was read. */
export async function drawAudit({ host, open, report }: StatementTab): Promise<void> {
  let searched = '';
  let logs: readonly Fields[] = [];
  let total = 0;
  /** Another reading shows as many again. */
  let wanted = MOST;

  const load = open(async ({ get }) => {
    // While others write, the last entries of a page come once more with the next.
    const read = new Map<unknown, Fields>();
    // Counts the rows received, repeated ones included, because the server's offset counts them
    // too. The size of the map would be too small once an entry has come twice.
    let asked = 0;
    do {
      const from = asked > 0 ? `&offset=${asked}` : '';
      const answer = validators.object(await get(`/audit-logs?limit=${MOST}${from}`), PATH, {
        logs: [],
        pagination: {},
      });
      const page = validators.requiredArray(answer.logs, `${PATH}.logs`).map(fieldsOf);
      const { total: all } = validators.object(answer.pagination, `${PATH}.pagination`, {
        total: 0,
        limit: 0,
        offset: 0,
      });
      total = Number(all);
      // An id that is already known keeps its place in the map and only its content is replaced,
      // so the order of the first reading holds.
      for (const log of page) read.set(log.id, log);
      asked += page.length;
      // Without this a total larger than what the server really gives would keep the loop asking
      // for ever.
      if (page.length === 0) break;
    } while (asked < Math.min(total, wanted));
    // Swapped in only when all pages have come, so a search typed meanwhile still runs over the
    // complete earlier list.
    logs = [...read.values()];
    // What was written since the first page isn't earlier than what was read.
    total -= asked - read.size;
    // Drawn only when it isn't there yet. Replacing it on each renewal would take the focus and
    // the cursor out of the search field while someone types.
    if (!host.querySelector('[data-logs]')) showStatement(host, head(HEAD.title, HEAD.about, searchField(searched)));
    draw();
  });

  function draw(): void {
    const holds = textFinder(searched);
    const found = searched ? logs.filter((log) => textsOf(log).some((text) => holds(String(text ?? '')))) : logs;
    const place = part(host, '[data-logs]');
    place.replaceChildren();
    // The table needs its id as text, so each row is copied with the id converted. The entries in
    // logs stay as they came.
    if (found.length === 0) TABLE.drawMessage(place, NONE());
    else TABLE.draw(place, { rows: found.map((log) => ({ ...log, id: String(log.id) })), isSearched: true });
    part(host, '[data-logs-read]').innerHTML = logs.length < total ? moreMarkup(logs.length, total) : '';
    // Reports what the search has left, not all that was read, so an export holds the same entries
    // as the table.
    report({ data: found });
  }

  host.addEventListener('input', ({ target }) => {
    if (!(target instanceof HTMLInputElement) || target.id !== 'auditSearch') return;
    searched = target.value.trim();
    draw();
  });
  host.addEventListener('click', ({ target }) => {
    if (!(target instanceof Element) || !target.closest('[data-more-logs]')) return;
    // With 500 entries shown this asks for 1000, which load reads as two pages with the offsets 0
    // and 500. The limit stays raised, so a later renewal doesn't shorten the list again.
    wanted = logs.length + MOST;
    void load();
  });
  await load();
}

const HEAD = {
  title: 'Financial Audit Trail & System Log',
  about: 'Who changed what, and when. Nobody can change this list',
};

/** The header of what has no days and no currency. By its class a print knows that it is a statement. */
function head(title: string, about: string, right: string): string {
  return html`<header class="stmt-header stmt-head">
      <div class="stmt-header__title"><h2>${inMarkup(title)}</h2><p class="stmt-header__sub">${inMarkup(about)}</p></div>
      <div class="stmt-header__controls" data-statement-controls>${safeHtml(right)}</div>
    </header>
    <div data-logs></div>
    <div class="toolbar" data-logs-read></div>`;
}

const searchField = (typed: string) => {
  const hint = say('Search audit logs (user, table, action)...');
  return html`<div class="search">${safeHtml(icons.search)}<input type="search" id="auditSearch" autocomplete="off" dir="auto"
    aria-label="${hint}" placeholder="${hint}" value="${typed}"></div>`;
};

const moreMarkup = (count: number, total: number) =>
  html`<span class="muted">${inMarkup(['Latest {count} of {total} entries', { count: fmt.num(count), total: fmt.num(total) }])}</span>
    <button type="button" class="btn" data-more-logs>${inMarkup('Read earlier entries')}</button>`;

const NONE = () => ui.empty({ icon: 'shield', title: 'No audit logs found matching criteria' });

/**
 * Uses || rather than ??, so an empty address also gives way to the user id, and an empty id to
 * "system".
 */
const actorOf = ({ user_email, user_id }: Fields) => String(user_email || user_id || 'system');
/**
 * The changes as one text, so a search also finds a value that was altered within a record.
 */
const changeOf = ({ before, after }: Fields) => JSON.stringify({ before, after });

/**
 * Turns an action such as "price_change" into "PRICE CHANGE", the form that the table shows and
 * the search compares with.
 */
const actionOf = ({ action }: Fields) => String(action).replaceAll('_', ' ').toUpperCase();
const entityOf = ({ entity_type: type }: Fields) => (type ? inWords(String(type)) : 'N/A');

/** What is searched is what stands in the row, also in the words of the books. */
function textsOf(log: Fields): readonly unknown[] {
  const { id, user_id, action, entity_type, reference, entity_id } = log;
  // The shown words go in translated, the raw ones follow below. A search for the term in the
  // books and one for the name in the database both find the entry.
  const shown = [`#${id}`, actorOf(log), say(actionOf(log)), say(entityOf(log)), reference];
  return [...shown, user_id, action, entity_type, entity_id, changeOf(log)];
}

/**
 * The keys are in capitals because the table raises the action to capitals before it looks here.
 */
const TONES: Readonly<Record<string, string>> = {
  INSERT: 'chip--ok',
  CREATE: 'chip--ok',
  DELETE: 'chip--out',
  ERASE: 'chip--out',
  UPDATE: 'badge--info',
};

type Row = Fields & { readonly id: string };
const text = (value: Phrase) => inMarkup(value);

const TABLE = recordTable<Row>('Financial statement rows', [
  { title: 'ID', cell: ({ id }) => `#${id}`, isCode: true },
  { title: 'Timestamp', cell: ({ created_at }) => (created_at ? fmt.moment(created_at) : ''), isCode: true },
  { title: 'Who', cell: actorOf },
  {
    title: 'Action',
    cell: (log) =>
      safeHtml(html`<span class="chip ${TONES[String(log.action).toUpperCase()]}">${inMarkup(actionOf(log))}</span>`),
  },
  {
    title: 'What',
    cell: (log) => inMarkup(entityOf(log)),
  },
  { title: 'Record ID', cell: ({ reference, entity_id }) => String(reference || entity_id || '—') },
  {
    title: 'Details',
    // One side is enough: a new record may have nothing before, and a deleted one nothing after.
    // Only when both are missing does the row say that there are no details.
    cell: (log) =>
      isPresent(log.before) || isPresent(log.after)
        ? safeHtml(html`<ul class="cell-below">${changesMarkup(log)}</ul>`)
        : text('No details'),
  },
]);
