/*
 * Reads where the books are stored and shows it as labelled rows, with a button that reads it
 * again, and the product's name and version below. The first reading and the refresh both pass
 * through `databaseDetails`, so an answer is checked the same way each time before `rowsMarkup`
 * draws it.
 */
import { actionButton, serveActions } from '../../components/actions.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { validators } from '../../services/response-validators.ts';
import type { SettingsCard } from './card.ts';
import { sectionRead } from './desk.ts';

/**
 * The fields that an answer must have, given to the validator with an empty text or a zero as
 * sample values.
 */
const FIELDS = { engine: '', database: '', mode: '', schema_version: 0, expected_schema_version: 0 };

type Row = readonly [label: string, value: string];

/** What the books of the business are stored in, and which release is running. */
export const databaseCard: SettingsCard = {
  title: 'Database',
  async open({ page }) {
    const details = await sectionRead(page, '/db/info', databaseDetails);
    const { productName = 'Zarlen', version = '' } = globalThis.ZarlenProductIdentity ?? {};
    // No details means no card: undefined tells the page to leave it out.
    if (!details) return undefined;
    return {
      markup: html`<dl class="record-fields" data-details>${rowsMarkup(details)}</dl>
        <div>${safeHtml(actionButton('refresh', 'Refresh', { icon: 'refresh' }))}</div>
        <h4 aria-level="3">${inMarkup('About')}</h4>
        <dl class="record-fields">${rowMarkup('App', ownText(`${productName} ${version}`))}
          ${rowMarkup('Storage', ownText(details[0]?.[1] ?? ''))}</dl>`,
      serve(card) {
        serveActions(page, card, {
          async refresh() {
            // The answer is checked before the list is touched, so a failed refresh leaves the old
            // rows standing.
            const now = databaseDetails(await page.get('/db/info'));
            part(card, '[data-details]').innerHTML = html`${rowsMarkup(now)}`;
          },
        });
      },
    };
  },
};

/** Fails for an answer that lacks one of them. */
export function databaseDetails(answer: unknown): readonly Row[] {
  // The storage row has to stay first, since the card takes `details[0]` for its About list. The
  // schema row puts the present version before the expected one, as in "7 / 8".
  const info = validators.object(answer, 'GET /db/info', FIELDS);
  return [
    ['Storage', `${info.engine} · ${info.mode}`],
    ['Database', String(info.database)],
    ['Schema version', `${info.schema_version} / ${info.expected_schema_version}`],
  ];
}

const rowsMarkup = (rows: readonly Row[]): TrustedMarkup =>
  safeHtml(rows.map(([label, value]) => html`${rowMarkup(label, ownText(value))}`).join(''));

/**
 * Only the label is passed through `inMarkup` here; the value has to arrive as trusted markup,
 * which callers make with `ownText`.
 */
const rowMarkup = (label: string, value: TrustedMarkup): TrustedMarkup =>
  safeHtml(html`<div><dt>${inMarkup(label)}</dt><dd>${value}</dd></div>`);
