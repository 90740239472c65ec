/*
 * Explains to developers how to use a service key, how to stay within the limits and how to check
 * a webhook signature. guideMarkup() gives the fixed text with an empty place for the permissions,
 * and serveGuide() fills that place from the server. The markup must be in the page before
 * serveGuide() runs, because it looks its elements up there. Two flags shared by its calls keep
 * the list from being read twice.
 */
import type { Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, tell } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { fieldsOf, isList } from '../../services/answers/answer-reading.ts';
import { ApiError } from '../../shared/api-error.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { scopeMarkup } from './markup.ts';

/**
 * Shown as text and not run here. It must agree with the sentence above it in the guide:
 * timestamp, point, raw body, in that order.
 */
const SIGNATURE = '"sha256=" + createHmac("sha256", secret).update(timestamp + "." + rawBody).digest("hex")';

/** For whoever writes the other software. */
export function guideMarkup(): string {
  // Taken from the address of the page, so the curl example can be copied as it stands, apart from
  // the key.
  const base = `${location.origin}/api/v1`;
  return html`<details class="card" data-guide>
    <summary>${inMarkup('Using a service key')}</summary>
    <h3>${inMarkup('Authentication')}</h3>
    <p>${inMarkup('Send the key you copied when it was created as a bearer token. Keys are read only and stop working when they expire or are revoked.')}</p>
    ${codeBlock(`curl -H "Authorization: Bearer YOUR_KEY" ${base}/ledger/trial-balance`)}
    <h3>${inMarkup('What each permission can read')}</h3>
    <p>${inMarkup('Only GET requests under this address are allowed:')} ${code(base)}</p>
    <p>${inMarkup('Anything else is refused with 403')} ${code('INTEGRATION_SCOPE_DENIED')}</p>
    <div data-scopes>${inMarkup('Open this section to load the list.')}</div>
    <h3>${inMarkup('Rate limits')}</h3>
    <p>${inMarkup('Financial reports (paths under /ledger/): 60 requests a minute. Other reads: 600 requests a minute.')}</p>
    <p>${inMarkup('Over the limit the reply is 429 with a Retry-After header in seconds. Wait that long, then try again.')} ${code('RATE_LIMITED')}</p>
    <h3>${inMarkup('Webhook signatures')}</h3>
    <p>${inMarkup('Each delivery is a POST with these headers:')}
      ${code('X-Zarlen-Event')} ${code('X-Zarlen-Event-Id')} ${code('X-Zarlen-Timestamp')} ${code('X-Zarlen-Signature')}</p>
    <p>${inMarkup('The signature is HMAC-SHA256, keyed with the endpoint’s secret, over the timestamp, a point and the raw body.')}</p>
    ${codeBlock(SIGNATURE)}
    <p>${inMarkup('Compute it again, compare in constant time, refuse old timestamps, and use the event id to ignore a repeat.')}</p>
  </details>`;
}

const code = (text: string) => safeHtml(html`<code dir="ltr" data-no-i18n>${text}</code>`);
/**
 * The tabindex lets keyboard users reach a long line and scroll it.
 */
const codeBlock = (text: string) => safeHtml(html`<pre dir="ltr" data-no-i18n tabindex="0"><code>${text}</code></pre>`);

/** Reads the list of permissions when somebody first wants to see it. */
export function serveGuide(page: Page): void {
  const guide = part<HTMLDetailsElement>(page.root, '[data-guide]');
  const place = part(guide, '[data-scopes]');
  let isRead = false;
  let isReading = false;

  guide.addEventListener('toggle', async () => {
    // The event comes on closing too, and may come again while a request is under way; neither
    // starts another.
    if (!guide.open || isRead || isReading) return;
    isReading = true;
    tell(place, 'Loading…');
    try {
      const { scopes } = fieldsOf(await page.get('/integrations/credential-scopes'));
      // An array is an Object as well, so it has to be ruled out by itself. Null and plain values
      // fail the first test.
      if (!(scopes instanceof Object) || isList(scopes)) throw new Error(NO_LIST);
      place.innerHTML = html`<ul>${safeHtml(Object.entries(scopes).map(scopeLine).join(''))}</ul>`;
      // Set after success alone: a failed reading is tried again the next time the section is
      // opened.
      isRead = true;
    } catch (error) {
      // The page may have been left during the wait, and then no message is drawn. `finally` still
      // clears the flag.
      if (!page.active()) return;
      const isBarred = error instanceof ApiError && error.status === 403;
      const reason = isBarred ? 'Only an owner or admin can see the permission list.' : reasonOf(error) || NO_LIST;
      place.innerHTML = html`<p class="report-error" role="alert">${inMarkup(reason)}</p>`;
    } finally {
      isReading = false;
    }
  });
}

const NO_LIST = 'The permission list is unavailable';

/**
 * For 'products.read' with the one path '/products' the line reads "Read products products.read:
 * GET /products". If the paths aren't a list, the permission is still named, with nothing after
 * the colon.
 */
function scopeLine([scope, paths]: readonly [string, unknown]): string {
  const reads = isList(paths) ? paths.map((path) => html`${code(`GET ${path}`)}`) : [];
  return html`<li>${scopeMarkup(scope)}: ${safeHtml(reads.join(', '))}</li>`;
}
