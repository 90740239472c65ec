import { messageOf } from '../../shared/reason-of.ts';
import type { Shell, ShellFunctions } from './context.ts';

/** A redraw by its name, with what it takes. */
type Render = {
  [Name in keyof ShellFunctions]: ShellFunctions[Name] extends (...values: infer Given) => void
    ? readonly [name: Name, ...values: Given]
    : never;
}[keyof ShellFunctions];

/** Every list of the shell, in the order in which `renderAll` draws them. */
export const ALL_RENDERS: readonly Render[] = [
  ['renderStock'],
  ['renderGRN'],
  ['renderGDN'],
  ['renderWIP'],
  ['renderCashbook'],
  ['renderCOA'],
  ['renderParties'],
  ['renderLedger', 'deb'],
  ['renderLedger', 'cred'],
  ['renderAssets'],
  ['renderPayroll'],
  ['renderTxn'],
  ['buildLedgerPicker'],
  ['renderLedgerView'],
  ['renderDashboard'],
  ['posAll'],
  ['apply'],
  ['gstUI'],
  ['syncUI'],
];

/** What is drawn when the page starts, before anybody has signed in. */
export const BOOT_RENDERS: readonly Render[] = [
  ['gstUI'],
  ['renderCOA'],
  ['renderParties'],
  ['renderLedger', 'deb'],
  ['renderLedger', 'cred'],
  ['renderAssets'],
  ['renderPayroll'],
  ['renderTxn'],
  ['buildLedgerPicker'],
  ['renderLedgerView'],
  ['renderDashboard'],
  ['posAll'],
  ['apply'],
  ['syncUI'],
];

/**
 * Draws one after the other, whatever becomes of each: a list that was left out would go on showing what it showed before.
 * Gives the first failure that is more than a device book that isn't open yet.
 */
export function drawInTurn(shell: Shell, renders: readonly Render[], tag: string): unknown {
  let failure: unknown;
  for (const [name, ...values] of renders) {
    try {
      Reflect.apply(shell.callIfThere, undefined, [name, ...values]);
    } catch (error) {
      const isOrdinary = shell.isMissingCanonicalBook(error);
      const say = isOrdinary ? console.info : console.error;
      say(tag, name, 'failed:', messageOf(error));
      if (!isOrdinary) failure ??= error;
    }
  }
  return failure;
}
