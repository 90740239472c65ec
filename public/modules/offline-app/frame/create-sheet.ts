import { shellForwarder } from '../../../shared/shell-function-module.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';

/** The sheet of the round + button, from which every record is begun. */
export interface CreateSheetFunctions {
  /** Fills it anew: what may be begun depends on the role, the business and the connection. */
  buildActions(): void;
  /** The simple layout is in force. */
  phoneSimple(): boolean;
}

declare module '../context.ts' {
  interface ShellFunctions extends CreateSheetFunctions {}
}

export function installCreateSheet(shell: Shell): CreateSheetFunctions {
  const { $ } = shell;
  const { onTap } = formControls(shell);
  const buildActions = shellForwarder(() => globalThis.DodevaVhellBuildActions, shell);
  const isOpen = () => $('#createSheet')?.classList.contains('on') === true;

  onTap('#zarlenFab', (button) => {
    const opens = !isOpen();
    buildActions();
    shell.closeSheets();
    shell.sheet('#createSheet', opens);
    button.classList.toggle('open', opens);
    button.setAttribute('aria-expanded', String(opens));
  });

  $('#createSheet')?.addEventListener('click', ({ target }) => {
    const tile = target instanceof Element ? target.closest('[data-go], [data-say-it]') : null;
    if (!tile) return;
    // The shell goes to the page of the tile once the click has reached it.
    shell.closeSheets();
    if (tile.matches('[data-say-it]')) $('#zarlenMic')?.click();
  });

  globalThis.ZarlenInterfaceMode?.subscribe(() => {
    if (isOpen()) buildActions();
  });

  return {
    buildActions,
    phoneSimple: () => globalThis.ZarlenInterfaceMode?.effective() === 'simple',
  };
}
