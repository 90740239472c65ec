import { isRecord } from '../../packages/shared/record.ts';
import { html, safeHtml } from '../core/markup.ts';
import { say } from '../core/phrases.ts';
import { ApiError } from '../shared/api-error.ts';

interface Location {
  id: string;
  name: string;
  is_default?: unknown;
}

export interface LocationOptions {
  /** The id of the location that was chosen before. */
  selected?: string | null;
  /** For a form that reads its fields by their names. */
  name?: string;
}

const UNAVAILABLE = 'The places of your stock aren’t on this device. Connect and sync.';
const GONE = 'The selected stock location is no longer available. Choose a current location and review the cart.';

/**
 * As `locationFieldRows`, with the locations that the business has now.
 * For other pages and the phone application: nothing here calls it.
 */
export async function locationField(id: string, label: string, options: LocationOptions = {}): Promise<string> {
  const client = globalThis.ZarlenHttpClient;
  if (!client) throw new Error(UNAVAILABLE);
  const locations = await client.get('/locations');
  if (Array.isArray(locations)) return locationFieldRows(id, label, locations, options);
  throw new ApiError('GET /locations returned an invalid response', { code: 'INVALID_RESPONSE', body: locations });
}

/**
 * Markup of the picker for the place where stock comes in or goes out; empty for a business with one place. Fails with
 * a sentence for the person when the locations can't be trusted, because goods must not move at a guessed place.
 */
export function locationFieldRows(
  id: string,
  label: string,
  locations: unknown,
  { selected, name }: LocationOptions = {},
): string {
  if (!Array.isArray(locations) || locations.length === 0 || !locations.every(isLocation)) throw new Error(UNAVAILABLE);
  if (selected && !locations.some((location) => location.id === selected)) throw new Error(GONE);
  if (locations.length < 2) return '';

  const chosen = selected || (locations.find((location) => location.is_default) ?? locations[0])?.id;
  const options = locations.map((location) => {
    const text = location.is_default ? say(['{name} (main)', { name: location.name }]) : location.name;
    return html`<option value="${location.id}" data-no-i18n${location.id === chosen ? safeHtml(' selected') : ''}>${text}</option>`;
  });
  return html`<label class="f">${label}<select id="${id}"${safeHtml(name && html` name="${name}"`)}>${safeHtml(options.join(''))}</select></label>`;
}

function isLocation(row: unknown): row is Location {
  return (
    isRecord(row) && typeof row.id === 'string' && row.id !== '' && typeof row.name === 'string' && /\S/.test(row.name)
  );
}
