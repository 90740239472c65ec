/*
 * Checks the editor of rights that editSelections opens over a configuration. choices tells how
 * the switches of a feature stand in one view and why some are locked, choose changes one of them,
 * and policy gives the whole result for the server. In the view of the business a feature is a
 * single switch; in that of a role each action has its own.
 */
import { expect, test } from 'vitest';
import { type Configuration, editSelections } from '../../../public/services/rights/business-features/selections.ts';

const feature = (id: string, mandatory = false) => ({
  id,
  mandatory,
  group: 'Sales',
  label: id,
  description: '',
  module: 'core',
  requires: [],
  actions: ['view', 'create'],
});
const [sales, settings] = [feature('sales.invoices'), feature('administration.business', true)];

/**
 * gone.view belongs to no feature in the catalogue, and policy has to leave it out.
 */
const open = () =>
  editSelections({
    catalogue: [sales, settings],
    policy: { version: 1, revision: 4, disabled: [], role_denied: { owner: ['gone.view'], cashier: ['gone.view'] } },
    role_compatibility: { owner: ['sales.invoices.view'], cashier: ['sales.invoices.view', 'sales.invoices.create'] },
    modules: ['core'],
  } satisfies Configuration);

// Each expected text joins the name of the switch, its state and the reason for its lock; without
// a reason it can be changed. The viewer has no entry in role_compatibility, so both actions are
// off and locked.
test.each([
  ['business', settings, ['Enabled on required']],
  ['business', sales, ['Enabled on']],
  ['cashier', sales, ['view on', 'create on']],
  ['cashier', settings, ['view off required', 'create off required']],
  ['owner', sales, ['view on owner access', 'create off owner access']],
  ['viewer', sales, ['view off outside role permissions', 'create off outside role permissions']],
] as const)('%s can change no more than there is to change', (view, of, expected) => {
  const told = open().choices(of, view);
  expect(told.map(({ text, isOn, locked }) => [text, isOn ? 'on' : 'off', locked].filter(Boolean).join(' '))).toEqual(
    expected,
  );
});

test('what is chosen in one view is still chosen after a look at another, and goes to the server whole', () => {
  const selections = open();
  selections.choose('business', 'sales.invoices', false);
  selections.choose('cashier', 'sales.invoices.create', false);
  selections.choose('cashier', 'sales.invoices.view', false);
  selections.choose('cashier', 'sales.invoices.view', true);
  // The business has switched the feature off, yet view stays on for the cashier: the two levels
  // are kept apart.
  expect(selections.choices(sales, 'cashier').map(({ isOn }) => isOn)).toEqual([true, false]);
  // Switching view off and on again leaves no trace, so create is all that is denied. The revision
  // stays the one that was opened.
  expect(selections.policy()).toEqual({
    version: 1,
    revision: 4,
    disabled: ['sales.invoices'],
    role_denied: { owner: [], cashier: ['sales.invoices.create'] },
  });
});
