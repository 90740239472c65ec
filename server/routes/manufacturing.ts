/*
 * Serves the settings of production, the work centres and the planning of materials. Each change
 * of the settings is followed by a fresh read, so the answer shows what is stored. Work centres
 * can be sent again under the same id without being added twice.
 */
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { emptyOr, flag, id, optional, record, text, whole } from '../http/read.ts';
import { defineRoutes, get, post, put } from '../http/route.ts';
import { amount, priceOf } from '../ledger/amounts.ts';
import { planMaterials } from '../ledger/production/planning.ts';
import {
  PRODUCTION_ACCOUNTS,
  productionSettingsMigration,
  readProductionSettings,
  saveProductionSettings,
  switchProduction,
} from '../ledger/production/production-settings.ts';
import { addWorkCentre, readWorkCentre, WORK_CENTRES } from '../ledger/production/work-centres.ts';
import { exact } from '../ledger/read-amounts.ts';
import { askedBefore } from '../ledger/versions.ts';

/** How a business makes its goods: what production posts to, where the work is done, what has to be bought or made next. */

export const migrations = [productionSettingsMigration];

/**
 * One optional-or-empty id is read for each name in PRODUCTION_ACCOUNTS, so a name added there is
 * accepted here as well.
 */
const settings = record({
  ...Object.fromEntries(PRODUCTION_ACCOUNTS.map((name) => [name, emptyOr(id)])),
  planning_horizon_days: optional(whole({ min: 1, max: 3650 })),
});

const workCentre = record({
  id: optional(id),
  code: text(40, { min: 1 }),
  name: text(120, { min: 1 }),
  capacity_units: emptyOr(exact(4)),
  labor_rate: emptyOr(amount),
  machine_rate: emptyOr(amount),
  overhead_rate: emptyOr(amount),
});

export default defineRoutes(
  get('/manufacturing/settings', readProductionSettings),

  put(
    '/manufacturing/settings',
    { body: (sent) => ({ ...settings(sent), ...record({ enabled: optional(flag) })(sent) }) },
    (call) => {
      // Saving the settings without the flag switches production on; only an explicit false leaves
      // it off. The flag is split off because it isn't one of the chosen settings.
      const { enabled = true, ...chosen } = call.body;
      saveProductionSettings(call, chosen, enabled);
      return readProductionSettings(call);
    },
  ),

  post('/manufacturing/enable', (call) => {
    switchProduction(call, true);
    return readProductionSettings(call);
  }),

  get('/work-centers', { query: WORK_CENTRES.query }, (call) => WORK_CENTRES.list(call, call.query)),

  post('/work-centers', { body: workCentre }, (call) => {
    const { id: centreId = uuidv7(), code, name, capacity_units, ...rates } = call.body;
    // A rate that is missing or null counts as zero.
    const rate = (text: string | null | undefined) => priceOf(call, text ?? '0');
    // A repeat of the request skips the adding and gets the stored work centre. Without an id of
    // its own, a second request gets a new uuid and isn't recognised.
    if (!askedBefore(call, centreId, call.body)) {
      addWorkCentre(call, centreId, {
        code: code.trim(),
        name: name.trim(),
        capacityScaled: capacity_units ?? 0,
        laborMinor: rate(rates.labor_rate),
        machineMinor: rate(rates.machine_rate),
        overheadMinor: rate(rates.overhead_rate),
      });
    }
    return readWorkCentre(call, centreId);
  }),

  post('/mrp/run', { body: record({ horizon_days: whole({ min: 1, max: 3650 }) }) }, (call) =>
    planMaterials(call, call.body.horizon_days),
  ),
);
