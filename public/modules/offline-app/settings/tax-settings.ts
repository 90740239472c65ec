import { percentOf } from '../../../services/taxes/shell-tax-state.ts';
import { listen } from '../../../shared/events.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import type { Shell } from '../context.ts';

/** The tax section of the settings page. */
export interface TaxSettingsFunctions {
  /** Draws the tax section, with the cards that hang on it. */
  gstUI(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends TaxSettingsFunctions {}
}

export function installTaxSettings(shell: Shell): TaxSettingsFunctions {
  const { $, S, root, platform, callIfThere } = shell;
  const gstUI = shellForwarder(() => globalThis.DodevaVhellGstUI, shell, {
    posAll: () => callIfThere('redrawPage', 'pos'),
  });
  const field = $<HTMLInputElement>('#gstCustom');
  const frame = $('#gstCustomWrap');
  /** A rate that is typed again, unchanged, is a choice too: it takes the price mode that was switched since. */
  let wasTyped = false;

  /** Whether a rate holds already: a new rule would have to be reviewed, though nothing changes. */
  function isInForce(rate: number): boolean {
    const { ppm, mode } = shell.taxOf({ t: 1 });
    return !S.gstUnsent && ppm !== null && percentOf(ppm) === rate && (mode === 'exclusive') === S.taxExcl;
  }

  function choose(rate: number): void {
    delete frame?.dataset.open;
    S.gst = rate;
    if (!isInForce(rate)) shell.syncTaxRateToServer(rate);
    shell.persist();
  }

  /** Shows the field for a rate of its own: nothing changes until one is typed and the field is left. */
  function openField(): void {
    if (frame) frame.dataset.open = '';
    gstUI();
    field?.focus();
    field?.select();
  }

  /** The rate in the field; null for an empty field, undefined for what is no rate. */
  function typedRate(): number | null | undefined {
    const text = field?.value.trim();
    // A number field gives no text either for what is no number.
    if (!text) return field?.validity.badInput ? undefined : null;
    const rate = Number.parseFloat(text);
    return rate >= 0 && rate <= 100 ? rate : undefined;
  }

  root.addEventListener('click', ({ target }) => {
    if (!(target instanceof Element)) return;
    const chip = target.closest<HTMLElement>('[data-gst]');
    if (chip) {
      shell.tap();
      if (chip.dataset.gst === 'custom') openField();
      else choose(Number(chip.dataset.gst));
    }
  });
  field?.addEventListener('input', () => {
    wasTyped = true;
    const isWrong = typedRate() === undefined;
    field.setAttribute('aria-invalid', String(isWrong));
    if (isWrong) shell.toast('Tax rate must be a number between 0 and 100 — left unchanged');
  });
  for (const event of ['change', 'blur'] as const) {
    field?.addEventListener(event, () => {
      const rate = wasTyped ? typedRate() : null;
      wasTyped = false;
      if (typeof rate === 'number') choose(rate);
    });
  }

  // The cards need a connection, and end with every change of the lock: also when somebody only sets a PIN.
  for (const event of ['online', 'zarlen:book-lock'] as const) {
    listen(platform.page, event, () => {
      platform.timers.after(0, () => {
        if ($('#p-settings.on') && !callIfThere('bookLocked')) gstUI();
      });
    });
  }

  return { gstUI };
}
