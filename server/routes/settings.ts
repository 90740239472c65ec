/*
 * Reads and saves the settings of a business, with its time zone on a path of its own. Reading and
 * both ways of saving end in `tell`, which adds a flag worked out from the taxes, so the forms get
 * one shape from all three. The time zone is saved in the profile instead.
 */
import { isConcernedByTax } from '../../packages/accounting-core/tax-review.ts';
import { businessDay } from '../../packages/shared/business-day.ts';
import { recordChange } from '../business/audit.ts';
import {
  countryZones,
  oneTaxNumber,
  readChanges,
  readSettings,
  type Settings,
  saveSettings,
  settingsMigration,
} from '../business/settings.ts';
import { record } from '../http/read.ts';
import { timeZone } from '../http/read-place.ts';
import { defineRoutes, get, post, put, type ReadCall } from '../http/route.ts';
import { wake } from '../ledger/sync/listeners.ts';
import { presentTaxes } from '../ledger/tax/held-taxes.ts';
import { saveProfile } from '../store/businesses.ts';

export const migrations = [settingsMigration, countryZones, oneTaxNumber];

export default defineRoutes(
  get('/settings', (call) => tell(call, readSettings(call.tenant))),
  put('/settings', { body: readChanges }, (call) => tell(call, saveSettings(call, call.body))),
  post('/settings', { body: readChanges }, (call) => tell(call, saveSettings(call, call.body))),

  put('/settings/timezone', { body: record({ timezone: timeZone }) }, (call) => {
    const { book, tenant, now, body } = call;
    // Sending the zone that is already set saves nothing, leaves no entry in the audit and wakes
    // no device.
    if (body.timezone !== tenant.timezone) {
      saveProfile(book, { timezone: body.timezone });
      recordChange(call, {
        entity: 'setting',
        id: tenant.id,
        action: 'update',
        before: { timezone: tenant.timezone },
        after: { timezone: body.timezone },
      });
      // Devices read the settings together with the taxes.
      wake(tenant.id, 'tax');
    }
    // The day goes by the zone that was sent, as one moment can have two dates: 20:00 UTC is 01:00
    // of the next day five hours further east.
    return { timezone: body.timezone, today: businessDay(now, body.timezone) };
  }),
);

/** The settings with what the forms of staff need to know of the taxes. */
function tell(call: ReadCall, settings: Settings): Settings {
  const { rates, locations } = presentTaxes(call);
  // The flag stands after the spread, so it wins over a member of that name in `settings`.
  return { ...settings, asks_for_tax: isConcernedByTax(locations, rates, call.today) ? '1' : '0' };
}
