// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { renderReportFailure, reportFailureKind } from '../../public/services/report-state.ts';

// The `void` keeps the mock from being returned, since Vitest would run a function returned by
// this hook as cleanup.
beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}));

test('the answer decides before the connection does', () => {
  const errors = [{ status: 401 }, { status: 403 }, { code: 'INVALID_RESPONSE' }, new Error('No answer'), undefined];
  const connection = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false);
  const answered = ['unauthorized', 'restricted', 'invalid'];
  // Only the last two errors, which carry neither a status nor a code, change with the connection.
  expect(errors.map(reportFailureKind)).toEqual([...answered, 'offline', 'offline']);
  connection.mockReturnValue(true);
  expect(errors.map(reportFailureKind)).toEqual([...answered, 'unavailable', 'unavailable']);
});

test('the panel takes the place of the report and retries once', () => {
  const target = document.createElement('div');
  target.innerHTML = '<p>0.00</p>';
  const retry = vi.fn();
  renderReportFailure(target, new Error('Book <b>7</b> is damaged'), retry);

  expect(target.children).toHaveLength(1);
  const panel = target.querySelector('[role=alert][data-report-state=unavailable]');
  // The tags in the message must show up as text; parsed as markup, they would be missing from
  // `textContent`.
  expect([...(panel?.children ?? [])].map((part) => part.textContent)).toEqual([
    'This report can’t be shown',
    'Try again in a moment.',
    'Book <b>7</b> is damaged',
    'Retry',
  ]);
  const button = target.querySelector<HTMLButtonElement>('[data-report-retry]');
  // The second click must do nothing, so a hasty double click can't load the report twice.
  button?.click();
  button?.click();
  expect(retry).toHaveBeenCalledOnce();

  // Replaces the earlier panel. No retry was passed, so the text ends without a button label.
  renderReportFailure(target, { status: 401 });
  expect(target.textContent).toBe('Session expiredThen the figures are shown.');
});
