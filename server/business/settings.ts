import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { COUNTRIES, countryOf } from '../../packages/shared/countries.ts';
import type { YEAR_ENDS } from '../../public/shared/fiscal-periods.ts';
import { Misfit } from '../http/read.ts';
import { zoneOfCountry } from '../http/read-place.ts';
import { refuse } from '../http/refusal.ts';
import type { Call } from '../http/route.ts';
import { bankAccounts, findBankAccount, setMainBankAccount } from '../ledger/money/bank-accounts.ts';
import { saveProfile, type Tenant } from '../store/businesses.ts';
import type { Migration } from '../store/migrations.ts';
import { HIDDEN, recordChange } from './audit.ts';
import { permissionsOf } from './roles.ts';
import { labelOf, SAME_SETTING, SETTING_FIELDS } from './settings-fields.ts';

/** The settings of a business as the screens know them: one flat record of texts, a switch being "1" or "0". */
export type Settings = Readonly<Record<string, string>>;

/** Settled elsewhere. The screens send them along, which is fine as long as they say what holds already. */
const SETTLED = ['currency', 'functional_currency', 'base_currency', 'timezone'];

/**
 * Pages get these with the settings and send them back, which changes nothing: the role is that of the membership, the country and
 * `asks_for_tax` follow from where tax is due, and the account from the main bank.
 */
const IGNORED = ['role', 'country_code', 'asks_for_tax', 'main_bank_account_id'];

/** What the trail only says of these is that they changed: personal details, and a picture. */
const UNTOLD = ['owner_name', 'phone', 'address', 'business_email', 'logo'];

/** One stored setting. */
export function storedSetting(book: SqliteLike, name: string): string | undefined {
  const row = book.get('SELECT value FROM server_settings WHERE name = ?', [name]);
  return row && String(row.value);
}

/** When the year ends. Books for which nobody chose that have ended it with June or December ever since, and go on so. */
export function yearEndOf({ book, countryCode }: Tenant): keyof typeof YEAR_ENDS {
  const chosen = storedSetting(book, 'fiscal_year_end') as keyof typeof YEAR_ENDS | undefined;
  return chosen ?? (countryOf(countryCode) === COUNTRIES.PK ? '30 June' : '31 December');
}

/** The whole record. */
export function readSettings(tenant: Tenant): Settings {
  const { book, name, currency, timezone, countryCode } = tenant;
  const stored = Object.fromEntries(
    book.all('SELECT name, value FROM server_settings').map((row) => [String(row.name), String(row.value)]),
  );
  const banks = bankAccounts({ book, tenant });
  const [taxNumber] = countryOf(countryCode).taxNumbers;
  const settings: Record<string, string> = {
    currency_symbol: symbolOf(currency),
    // Nobody has chosen yet: the screens place the symbol as fits it.
    currency_format: 'symbol_first',
    language: 'en',
    dark_mode: '0',
    fiscal_year_end: yearEndOf(tenant),
    // The tax number given at sign-up is the one that documents carry.
    ...(taxNumber && stored.tax_id ? { [taxNumber.setting]: stored.tax_id } : {}),
    ...stored,
    business_name: name,
    currency,
    functional_currency: currency,
    timezone,
    ...(countryCode && { country_code: countryCode }),
    main_bank_id: banks.find(({ bank }) => bank.is_main)?.bank.id ?? '',
    // A till without a connection puts there what is paid by bank.
    main_bank_account_id: banks.find(({ method, is_usual }) => method === 'bank' && is_usual)?.id ?? '',
  };
  for (const [other, main] of Object.entries(SAME_SETTING)) {
    if (settings[main] !== undefined) settings[other] = settings[main];
  }
  return settings;
}

/** Reads what a screen wants changed: known names with fitting values, or a refusal that says what to mend. */
export function readChanges(body: unknown): Settings {
  if (typeof body !== 'object' || body === null || Array.isArray(body)) throw new Misfit('must be a record');
  const changes: Record<string, string> = {};
  for (const [given, value] of Object.entries(body)) {
    if (IGNORED.includes(given) || value === undefined) continue;
    const name = (Object.hasOwn(SAME_SETTING, given) && SAME_SETTING[given]) || given;
    if (name !== given && Object.hasOwn(body, name)) continue;
    changes[name] = SETTLED.includes(name) ? String(value) : readSetting(name, value);
  }
  return changes;
}

function readSetting(name: string, value: unknown): string {
  const reader = Object.hasOwn(SETTING_FIELDS, name) ? SETTING_FIELDS[name] : undefined;
  if (!reader) refuse(422, 'SETTING_UNKNOWN', ['There is no setting named "{name}".', { name }], { field: name });
  try {
    return reader(value);
  } catch (error) {
    if (!(error instanceof Misfit)) throw error;
    refuse(422, 'INVALID_FIELD', ['The {field} {fault}.', { field: [labelOf(name)], fault: error.fault }], {
      field: name,
    });
  }
}

/** Saves what differs and gives the whole record. */
export function saveSettings(call: Call, changes: Settings): Settings {
  const { role, tenant } = call;
  const present = readSettings(tenant);
  const changed = Object.entries(changes).filter(([name, value]) => {
    // Whoever confirms the usual year end has chosen it: another country doesn't change it any more.
    if (name === 'fiscal_year_end') return value !== storedSetting(tenant.book, name);
    if (!SETTLED.includes(name)) return value !== present[name];
    const settled = name === 'timezone' ? tenant.timezone : tenant.currency;
    if (value !== settled)
      refuse(422, 'SETTING_FIXED', ["The {field} of this business can't be changed here.", { field: [labelOf(name)] }]);
    return false;
  });

  if (!changed.every(([name]) => mayChange(role, name))) {
    refuse(403, 'FORBIDDEN', 'Only the owner or an administrator can change the settings of the business.');
  }
  for (const [name, value] of changed) keep(call, name, value);
  if (changed.length > 0) {
    const before = Object.fromEntries(changed.map(([name]) => [name, toldOf(name, present[name])]));
    const after = Object.fromEntries(changed.map(([name, value]) => [name, toldOf(name, value)]));
    recordChange(call, { entity: 'setting', id: tenant.id, action: 'update', before, after });
  }
  return readSettings({ ...tenant, name: changes.business_name ?? tenant.name });
}

function keep(call: Call, name: string, value: string): void {
  const { book } = call;
  if (name === 'business_name') saveProfile(book, { name: value });
  else if (name === 'main_bank_id') setMainBankAccount(call, findBankAccount(call, value).bank.id);
  else {
    const sql = 'INSERT INTO server_settings VALUES (?, ?) ON CONFLICT DO UPDATE SET value = excluded.value';
    book.run(sql, [name, value]);
  }
}

const toldOf = (name: string, value: string | undefined) => (UNTOLD.includes(name) ? HIDDEN : (value ?? null));

/** Whoever leads the business sets what the director's view is measured against; the rest is the owner's. */
function mayChange(role: string, name: string): boolean {
  const held = permissionsOf(role);
  return held.includes('settings.manage') || (name.startsWith('director_') && held.includes('correction.approve'));
}

const symbolOf = (currency: string) =>
  new Intl.NumberFormat('en', { style: 'currency', currency, currencyDisplay: 'narrowSymbol' })
    .formatToParts(0)
    .find(({ type }) => type === 'currency')?.value ?? currency;

export const settingsMigration: Migration = {
  id: '2026-12-26 settings',
  sql: 'CREATE TABLE server_settings (name TEXT PRIMARY KEY, value TEXT NOT NULL) WITHOUT ROWID',
};

/** Browsers that say UTC wherever they are had given it to businesses, whose sales before five in the morning counted for yesterday. */
export const countryZones: Migration = {
  id: '2027-01-01 zone of the country',
  run(book) {
    const business = book.get("SELECT country_code FROM server_business WHERE timezone = 'UTC' AND country_code <> ''");
    const timezone = business && zoneOfCountry(String(business.country_code));
    if (!timezone) return;
    saveProfile(book, { timezone });
    const nobody = { session: { personId: '', email: '' }, headers: { address: '' } };
    const change = {
      entity: 'setting',
      id: '',
      action: 'update',
      before: { timezone: 'UTC' },
      after: { timezone },
    } as const;
    recordChange({ book, now: new Date(), ...nobody }, change);
  },
};

/** Outside Pakistan, too, the profile had asked for an NTN and an STRN. Where a business has one number, it is kept as that. */
export const oneTaxNumber: Migration = {
  id: '2027-01-02 one tax number',
  run(book) {
    const country = book.get('SELECT country_code FROM server_business')?.country_code;
    if (countryOf(country).taxNumbers.length > 1) return;
    book.exec(`INSERT OR REPLACE INTO server_settings
      SELECT 'tax_id', value FROM server_settings
      WHERE name IN ('ntn', 'strn') AND value <> ''
        AND NOT EXISTS (SELECT 1 FROM server_settings WHERE name = 'tax_id' AND value <> '')
      ORDER BY name LIMIT 1`);
  },
};
