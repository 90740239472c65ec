import { setHidden } from '../../../core/attributes.ts';
import type { InterfaceModeName } from '../../../shared/interface-mode.ts';
import type { WorkspaceNeeds } from '../../../shared/workspace.ts';

/** Binds the choice on the settings page. Gives back what shows how it stands. */
export function bindInterfaceChoice(root: Element, { context }: WorkspaceNeeds): () => void {
  const choice = root.querySelector<HTMLSelectElement>('#settingsInterface');

  function paint(): void {
    const mode = globalThis.ZarlenInterfaceMode;
    if (!choice || !mode) return;
    choice.value = mode.get();
    choice.disabled = !context()?.userId;
    setHidden(choice.closest('.set'), !mode.isPhone());
  }

  choice?.addEventListener('change', () => {
    chooseInterface(choice.value as InterfaceModeName);
    paint();
  });
  return paint;
}

export function chooseInterface(mode: InterfaceModeName): void {
  try {
    globalThis.ZarlenInterfaceMode?.set(mode);
  } catch {
    // Nobody is signed in any more.
  }
}
