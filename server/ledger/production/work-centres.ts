/*
 * Adds work centres to the book and tells them to callers, singly or as a searchable list. Rates
 * are stored in minor units beside the tenant's currency. The list and the single read share one
 * function that turns a row into major amounts, so a centre has the same shape in both.
 */
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { recordChange } from '../../business/audit.ts';
import { listOf } from '../../http/list.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import { majorText } from '../amounts.ts';
import { tell } from '../record.ts';

/** Where a step of the work is done, and what an hour there costs. */
export interface WorkCentre {
  readonly code: string;
  readonly name: string;
  readonly capacityScaled: number;
  readonly laborMinor: number;
  readonly machineMinor: number;
  readonly overheadMinor: number;
}

export function addWorkCentre(call: Call, id: string, centre: WorkCentre): void {
  const { book, tenant } = call;
  // Looks at the code alone, whatever state the row is in, so the code of a centre that is no
  // longer active stays taken.
  if (book.get('SELECT 1 FROM work_centers WHERE tenant_id = ? AND code = ?', [tenant.id, centre.code])) {
    refuse(409, 'WORK_CENTER_EXISTS', ['There is a work centre with the code {code} already.', { code: centre.code }]);
  }
  insert(book, 'work_centers', {
    id,
    tenant_id: tenant.id,
    code: centre.code,
    name: centre.name,
    capacity_units_scaled: centre.capacityScaled,
    labor_rate_minor: centre.laborMinor,
    machine_rate_minor: centre.machineMinor,
    overhead_rate_minor: centre.overheadMinor,
    currency: tenant.currency,
  });
  recordChange(call, { entity: 'work_center', id, action: 'create' });
}

/**
 * The arrow around `tellWorkCentre` matters: that constant is declared further down, and naming it
 * directly here would fail while the module loads.
 */
export const WORK_CENTRES = listOf(
  'work_centers',
  { search: ['r.code', 'r.name'], codes: ['r.code'], order: 'r.code, r.id' },
  (call) => (row) => tellWorkCentre(call, row),
);

/**
 * Finds the row through the list above and refuses with 404 where there is none.
 */
export const readWorkCentre = (call: Call, id: string) => {
  const row = WORK_CENTRES.find(call, id);
  return row ? tellWorkCentre(call, row) : refuse(404, 'WORK_CENTER_NOT_FOUND', 'There is no such work centre.');
};

const tellWorkCentre = (call: ReadCall, row: SqlRow) => ({
  ...tell(row, 'id code name capacity_units currency active'),
  labor_rate: majorText(call, String(row.labor_rate_minor)),
  machine_rate: majorText(call, String(row.machine_rate_minor)),
  overhead_rate: majorText(call, String(row.overhead_rate_minor)),
});
