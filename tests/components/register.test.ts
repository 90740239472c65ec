// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { filterBar, searchField, watchFilters } from '../../public/components/filters.ts';
import { definePage } from '../../public/components/page.ts';
import { recordCards } from '../../public/components/record-cards.ts';
import { type Listed, openRegister, type Register, unavailable } from '../../public/components/register.ts';

interface Job {
  readonly id: string;
}

/** Answers the server's part: what it is asked, and when it says what. */
let answer: (question: string, page: number) => Promise<Listed<Job>>;
let jobs: Register;

const cards = recordCards<Job>(({ id }) => ({ title: id, lines: [], buttons: `<button>Open ${id}</button>` }));

const jobsPage = definePage(async (page) => {
  page.root.innerHTML = `${filterBar(searchField('Search', ''))}<section></section>`;
  jobs = openRegister(page, page.root.querySelector('section') as HTMLElement, {
    read: (number) => answer(filters().q ?? '', number),
    draw: cards.draw,
    empty: () => ({ icon: 'box', title: 'No jobs on this page.' }),
    failure: unavailable('box', 'Jobs unavailable'),
  });
  const filters = watchFilters(page.root.querySelector('form') as HTMLFormElement, jobs.load);
  await jobs.load();
});

const list = () => document.querySelector('#host section') as HTMLElement;
const shown = () => [...list().querySelectorAll<HTMLElement>('[data-record]')].map(({ dataset }) => dataset.record);
/** What can be pressed to turn the page, and what stands between. */
const pager = () =>
  [...list().querySelectorAll('.pager > :not(:disabled)')].map((part) => part.textContent.trim()).join(' | ');
const button = (text: string) =>
  [...list().querySelectorAll('button')].find((one) => one.textContent.trim() === text) as HTMLButtonElement;

const jobsFrom = (first: number, count: number) =>
  Array.from({ length: count }, (_, at) => ({ id: `job-${first + at}` }));

async function open(): Promise<void> {
  document.body.innerHTML = '<div id="host"><div></div></div><div id="toasts"></div>';
  await jobsPage(document.querySelector('#host > div') as HTMLElement, new URLSearchParams());
}

function search(text: string): void {
  const field = document.querySelector('[name="q"]') as HTMLInputElement;
  field.value = text;
  field.dispatchEvent(new Event('change', { bubbles: true }));
}

beforeEach(() => {
  location.hash = '#/jobs';
  // happy-dom lays nothing out.
  Element.prototype.scrollIntoView = () => {};
});

test('the newest search is shown, however late the answer to an older one comes', async () => {
  const answers = new Map<string, (list: Listed<Job>) => void>();
  answer = async () => ({ rows: jobsFrom(0, 2) });
  await open();
  answer = (question) => new Promise((resolve) => answers.set(question, resolve));
  search('pump');
  search('pump house');
  answers.get('pump house')?.({ rows: jobsFrom(7, 1) });
  await vi.waitFor(() => expect(shown()).toEqual(['job-7']));
  answers.get('pump')?.({ rows: jobsFrom(0, 2) });
  await new Promise((done) => setTimeout(done));
  expect(shown()).toEqual(['job-7']);
});

test('a list that nobody counts is turned until a page is empty, and back', async () => {
  answer = async (_question, page) => ({ rows: jobsFrom(page * 20, page < 3 ? 20 : 0), hasMore: page < 3 });
  await open();
  expect(pager()).toBe('1 | Next');
  button('Next').click();
  await vi.waitFor(() => expect(pager()).toBe('Previous | 2 | Next'));
  button('Next').focus();
  button('Next').click();
  await vi.waitFor(() => expect(pager()).toBe('Previous | 3'));
  expect([shown(), document.activeElement]).toEqual([[], button('Previous')]);
  button('Previous').click();
  await vi.waitFor(() => expect(shown()[0]).toBe('job-40'));
  search('pump');
  await vi.waitFor(() => expect(pager()).toBe('1 | Next'));
});

test('a counted list goes one page back when the last record of its last page has gone', async () => {
  let total = 41;
  answer = async (_question, page) => {
    const first = (page - 1) * 20;
    return { rows: jobsFrom(first, Math.max(0, Math.min(20, total - first))), total, pageSize: 20 };
  };
  await open();
  for (const page of [2, 3]) {
    button('Next').click();
    await vi.waitFor(() => expect(pager()).toContain(`Page ${page} of 3`));
  }
  total = 40;
  await jobs.reload();
  expect([pager(), shown()[0]]).toEqual(['Prev | Page 2 of 2', 'job-20']);
});

test('a list that can’t be read says why, and is tried again', async () => {
  answer = async () => {
    throw new Error('The server is being restarted');
  };
  await open();
  expect(list().textContent).toContain('The server is being restarted');
  expect(list().dataset.readingFailed).toBe('');
  answer = async () => ({ rows: jobsFrom(0, 2) });
  button('Retry').focus();
  button('Retry').click();
  await vi.waitFor(() => expect(shown()).toHaveLength(2));
  expect([document.activeElement, list().dataset.readingFailed]).toEqual([button('Open job-0'), undefined]);
});
