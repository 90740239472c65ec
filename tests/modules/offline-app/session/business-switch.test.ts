// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installBusinessSwitch } from '../../../../public/modules/offline-app/session/business-switch.ts';
import { putOff } from '../../../../public/shared/put-off.ts';
import { openShell } from '../shell.ts';

// Each test stubs its own session and uploader, so the globals go back before the next one starts.
afterEach(() => void vi.unstubAllGlobals());

/**
 * Opens a shell for the owner of t1 in which one answer at a time can be made to stand in the way
 * of a switch. `pending` is a list because the queue is counted more than once: each call to
 * pendingCount takes the next entry, and 0 follows once the list is used up. So [0, 1] means that
 * the first look finds nothing and the second finds one record.
 */
function openShop({ locked = false, pending = [0], held = 0, saved = true, sessionOnly = false }) {
  const autoUpload = vi.fn();
  const switchShop = vi.fn(async () => {});
  vi.stubGlobal('ZarlenTenantSession', { context: () => null, generation: () => 1 });
  vi.stubGlobal('ZarlenUploader', { switchShop });
  // The real reload would take the test page away, so it is replaced and only counted.
  const reload = vi.spyOn(location, 'reload').mockReturnValue();
  const context = { role: 'owner', tenantId: 't1' };
  vi.stubGlobal('ZarlenTenantSession', { context: () => context, generation: () => 1 });
  const shell = openShell('', [
    installBusinessSwitch,
    () => ({
      bookLocked: () => locked,
      bookSessionOnly: () => sessionOnly,
      pendingCount: () => pending.shift() ?? 0,
      queueSnapshot: () => ({ pending: 0, held, retrying: 0, byType: {} }),
      saveBooks: async () => saved,
      autoUpload,
    }),
  ]);
  return { shell, switchShop, reload, autoUpload };
}

// The state in each row differs from the defaults in one point, and the refusal is matched by a
// part of its sentence. In the last row the first count gives 0 and the next gives 1, so the
// switch has to count again before it hands over. Whatever the reason, the uploader must not have
// been told to switch.
test.each([
  ['a locked book', { locked: true }, 'Unlock this book'],
  ['a record that waits', { pending: [1] }, 'Sync the pending records'],
  ['a book that is not saved', { saved: false }, 'could not be saved'],
  ['a record that came meanwhile', { pending: [0, 1] }, 'pending queue changed'],
])('%s keeps the person in the business', async (_case, state, sentence) => {
  const { shell, switchShop } = openShop(state);
  await expect(shell.switchBusiness('t2')).rejects.toThrow(sentence);
  expect(switchShop).not.toHaveBeenCalled();
});

test('who is in the wrong business right after the PIN goes on once its queue is known', async () => {
  const { shell, switchShop } = openShop({});
  let isRead = false;
  putOff(shell.D, 'invoices', () => []);
  vi.stubGlobal('D', shell.D);
  // The count is null, that is unknown, until documentsRead has run. The switch succeeds only if
  // it waits for that read and then counts again, instead of taking null for a refusal.
  Object.assign(shell, {
    documentsRead: async () => {
      isRead = true;
    },
    pendingCount: () => (isRead ? 0 : null),
  });
  await shell.switchBusiness('t2');
  expect(switchShop).toHaveBeenCalledOnce();
});

// The number in the question is a sum: 2 held records from the queue snapshot and 1 that
// keptByPage reports make the 3 in the sentence.
test('records that only this page holds are named before they are left behind', async () => {
  vi.stubGlobal('ZarlenOfflineCommands', { keptByPage: () => 1 });
  const { shell, switchShop, reload } = openShop({ held: 2, sessionOnly: true });
  const dialogs = document.createElement('div');
  dialogs.id = 'overlay-root';
  document.body.append(dialogs);
  const answer = async (choice: string) => {
    // The promise is not awaited yet, because it settles only after the dialog has been answered.
    const switching = shell.switchBusiness('t2');
    await vi.waitFor(() => expect(document.body.textContent).toContain('3 records were not accepted'));
    document.querySelector<HTMLElement>(`[data-c="${choice}"]`)?.click();
    await switching;
  };
  await answer('0');
  expect(switchShop).not.toHaveBeenCalled();
  // Without this the text of the first dialog could satisfy the second wait before the new
  // question is drawn.
  dialogs.replaceChildren();
  await answer('1');
  expect([switchShop.mock.calls, reload.mock.calls.length]).toEqual([[['t2', { reloads: true }]], 1]);
});

test('what waits when a role is taken away stays, and goes up once the role is back', async () => {
  // Two counts find a waiting record. After them the list is empty and gives 0, which lets the
  // last look as a cashier go through to the switch.
  const { shell, switchShop, autoUpload } = openShop({ pending: [1, 1] });
  shell.S.authed = true;
  const look = (role: string) => {
    vi.stubGlobal('ZarlenBusinessAccess', { snapshot: () => ({ role }) });
    // The role is looked up again when the window gets the focus, so a changed role needs both the
    // new snapshot and this event.
    shell.platform.page.window.dispatchEvent(new Event('focus'));
  };
  look('cashier');
  await vi.waitFor(() => expect(shell.$('#toast')?.textContent).toMatch(/^Not uploaded: your role was changed/));
  expect([switchShop, autoUpload].map(({ mock }) => mock.calls.length)).toEqual([0, 0]);
  look('owner');
  expect(autoUpload).toHaveBeenCalledOnce();
  // Nothing waits any more, and nobody can sell while the pages change.
  const isCovered = vi.fn(() => shell.root.inert);
  // The cover is read inside switchShop, at the moment of the switch. A check afterwards would not
  // show whether the page was inert in time.
  switchShop.mockImplementation(async () => void isCovered());
  look('cashier');
  await vi.waitFor(() => expect(switchShop).toHaveBeenCalledWith('t1', { reloads: true }));
  expect(isCovered).toHaveReturnedWith(true);
});
