/*
 * Offers the British workspaces as buttons that stay hidden until `show` has read the tax
 * locations, and opens each in a dialog of its own. The code of a panel is imported only on
 * opening, and gets the dialog's signal and a way to object to being closed.
 */
import { taxLocationOn } from '../../../packages/accounting-core/tax-review.ts';
import { COUNTRIES, isUnderUKLaw } from '../../../packages/shared/countries.ts';
import { tell } from '../../core/phrases.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { readTaxLocations } from '../answers/tax-settings-contract.ts';
import { fiscalToday } from '../fiscal-date.ts';
import { pressing } from '../taxes/tax-settings-card.ts';
import { keepEnglish } from '../uk/keep-english.ts';
import type { UKMount } from '../uk/workspace-ground.ts';
import type { PreparationKind } from '../uk/workspace-words.ts';
import { openDialog, type Workspace } from './workspace-dialog.ts';

type Mount = (host: HTMLElement, mount: UKMount) => unknown;

/** The workspaces of a business in the United Kingdom, each fetched when somebody opens it. */
const PANELS: readonly (readonly [label: string, load: () => Promise<Mount>])[] = [
  ['UK Company', async () => (await import('../uk/company.ts')).mountUKCompany],
  ['UK VAT', async () => (await import('../uk/vat.ts')).mountUKVAT],
  ['UK accounts', () => preparationOf('accounts')],
  ['UK Corporation Tax', () => preparationOf('ct')],
];

async function preparationOf(kind: PreparationKind): Promise<Mount> {
  const { mountUKPreparation } = await import('../uk/preparation.ts');
  // `kind` comes last, so it wins over anything of that name in `mount`.
  return (host, mount) => mountUKPreparation(host, { ...mount, kind });
}

/** Their buttons, which nobody sees before `show` has found that the business is taxed there today. */
export function ukPanels(workspace: Workspace) {
  const buttons = PANELS.map(([label, load]) => {
    const button = pressing(label, () => void open(workspace, label, load));
    button.hidden = true;
    return button;
  });
  return {
    buttons,
    async show(): Promise<void> {
      const history = readTaxLocations(await workspace.get('/tax/location'));
      // The day is that of the British time zone, not of the device: 23:30 UTC on 30 June is
      // already 1 July there.
      const today = fiscalToday(workspace.platform.clock.now(), COUNTRIES.GB.timeZone);
      const isBritish = isUnderUKLaw(taxLocationOn(history, today));
      for (const button of buttons) button.hidden = !isBritish;
    },
  };
}

async function open(workspace: Workspace, label: string, load: () => Promise<Mount>): Promise<void> {
  // Until a panel sets a guard, the dialog may be closed freely.
  let mayClose = async () => true;
  const { el, fields, status, signal, current } = openDialog(workspace, label, {
    leave: `Close ${label}`,
    // Wrapped in a function so that the guard in force at closing is asked; passing `mayClose`
    // itself would fix the first one for good.
    mayLeave: () => mayClose(),
  });
  const guard: UKMount['guard'] = (ask) => {
    mayClose = ask;
  };
  keepEnglish(el);
  // Reading and the keyboard begin at its top, not at the way out.
  fields.tabIndex = -1;
  fields.focus();
  try {
    const mount = await load();
    // The dialog may have been closed during the import; then nothing is mounted.
    if (current()) await mount(fields, { signal, isCurrent: current, platform: workspace.platform, guard });
  } catch (error) {
    if (current()) tell(status, reasonOf(error));
  }
}
