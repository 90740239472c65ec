// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { drawAudit } from '../../../public/modules/ledger/audit-trail.ts';
import type { StatementTab } from '../../../public/modules/ledger/statement-tab.ts';

test('what others write while the trail is read brings no entry twice', async () => {
  // Every answer lists ids from the newest down and then lets two more entries in. The first page
  // is 1200 to 701; with latest now 1202, a page at offset 500 starts at 702, so 702 and 701 come
  // a second time.
  let latest = 1_200;
  const get = async (path: string) => {
    const offset = Number(new URLSearchParams(path.split('?')[1]).get('offset'));
    const logs = Array.from({ length: Math.min(500, latest - offset) }, (_, at) => ({ id: latest - offset - at }));
    const pagination = { total: latest, limit: 500, offset };
    latest += 2;
    return { logs, pagination };
  };
  const host = document.body.appendChild(document.createElement('div'));
  const report = vi.fn();
  const open = (work: (place: object) => Promise<void>) => () => work({ get });
  await drawAudit({ host, open, report } as unknown as StatementTab);
  while (host.querySelector('[data-more-logs]')) {
    // The click returns before its page has come, so a further report call is the sign that the
    // longer list is drawn.
    const before = report.mock.calls.length;
    host.querySelector<HTMLElement>('[data-more-logs]')?.click();
    await vi.waitFor(() => expect(report.mock.calls.length).toBeGreaterThan(before));
  }
  const ids = report.mock.lastCall?.[0].data.map(({ id }: { id: number }) => id);
  // Equal counts mean no id stands twice; a last id of 1 means paging reached the oldest entry.
  expect([new Set(ids).size, ids.at(-1)]).toEqual([ids.length, 1]);
  // A list that still stands there would look at its page again when that is gone.
  host.replaceChildren();
});
