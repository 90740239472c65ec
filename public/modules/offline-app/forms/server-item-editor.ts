/*
 * Returns a function that loads the product editor on demand and opens it for the given item, or
 * blank when there is none. Calls share one loading flag, which turns away a second call until the
 * first has settled. The write view captured at the start is asked again after each wait, so a
 * call that lost it leaves the shell alone.
 */
import type { ProductEditor } from '../../../shared/product-editor.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import type { StockItem } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

/** The form of the inventory, which edits stock items that the server knows. One opens at a time. */
export function serverItemEditor(shell: Shell): (item: StockItem | undefined) => Promise<void> {
  let stockEditorLoading = false;

  return async (item) => {
    if (stockEditorLoading || shell.bookLocked()) return;
    const isOwned = shell.captureWriteView();
    const adders = shell.$$<HTMLButtonElement>('#p-stock [data-sheet="item"]');
    const setLoading = (loading: boolean) => {
      stockEditorLoading = loading;
      for (const adder of adders) {
        adder.disabled = loading;
        adder.setAttribute('aria-busy', String(loading));
      }
    };

    // Asks twice, since the view can be lost while the news is fetched.
    async function saved(): Promise<void> {
      if (isOwned()) await shell.takeNews();
      if (isOwned()) shell.bookChanged();
    }

    setLoading(true);
    shell.toast('Opening the product form…');
    try {
      const editor: ProductEditor = await import('../../inventory/product-editor.ts');
      if (!isOwned()) return;
      if (item) await editor.openProductEditorByIdentity(item.uid ?? '', item.c, saved, isOwned);
      else await editor.openProductEditor(null, saved, isOwned);
    } catch (error) {
      if (isOwned()) shell.toast(reasonOf(error, String(error)));
    } finally {
      // Also runs after the early return and after a failure, so the buttons come back.
      setLoading(false);
    }
  };
}
