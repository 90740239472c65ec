/*
 * Reads one saved job or booking from the server and shows it with at most one button. nextStep
 * decides whether there is a button and which words it stands for. When it is pressed, goOn has
 * the server turn those words into a command and then into a draft, closes this view and hands the
 * draft to reviewServiceWorkflow, where the change itself is confirmed. The connection note and
 * the button follow the online and offline events for as long as the dialog lives.
 */
import { actionButton } from '../../components/actions.ts';
import type { Page } from '../../components/page.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import type { Modal } from '../../core/modal.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, tell } from '../../core/phrases.ts';
import { isAway, isOffline } from '../../core/state.ts';
import { html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { getFromServer, prepareCommand } from '../../services/api.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { readServiceRecord, type ServiceBooking, type ServiceJob } from '../../services/service-record-contract.ts';
import { listen } from '../../shared/events.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { isOpenBooking } from '../../shared/work-orders.ts';
import { moment, reviewServiceWorkflow, type ServiceDraft } from './workflow-review.ts';

/** Shows a saved job or booking as the server has it, with the one thing that can be done next. */
export async function showServiceRecord(page: Page, id: string, booking: boolean): Promise<Modal> {
  // The id goes into the path below as it is, so its form is checked before anything is asked for.
  if (!isDocumentId(id)) throw new Error('Choose a saved booking or job.');
  const dialog = page.dialog({ get: getFromServer });
  const path = `${booking ? '/appointments' : '/jobs'}/${id}`;
  // The view opens only after this read, so a record that can't be read leaves no half-drawn
  // dialog behind.
  const record = readServiceRecord(await dialog.get(path, { signal: page.signal }), id, booking);
  const next = nextStep(record, booking);

  const { el, close } = openRecordView(dialog, {
    title: booking ? 'Service booking' : 'Service job',
    // Only a booking has a reference; a job shows its job_no. The facts are for bookings and the
    // lines for jobs.
    draw(body) {
      body.innerHTML = html`<p>${ownText('reference' in record ? record.reference : record.job_no)} · ${inMarkup(record.status)}</p>
        <p>${ownText(String(record.customer_name ?? ''))}</p>
        ${safeHtml(factList(booking ? bookingFacts(record) : []))}
        ${safeHtml(booking ? '' : jobMarkup(record as ServiceJob))}
        ${safeHtml(record.sale_id && html`<a href="#/sales?id=${encodeURIComponent(record.sale_id)}">${inMarkup('Open sale')}</a>`)}
        <p class="muted" data-connection></p>
        <p role="status" data-status></p>`;
    },
    ...(next && { buttons: actionButton('next', next.label, { isMain: true }) }),
    actions: {
      async next() {
        // Asked again at the press, because the button itself changes only with the browser's
        // online and offline events.
        if (!next || (await isAway())) return;
        try {
          await goOn(next.words);
        } catch (error) {
          // Once the record has closed, only the page can say it.
          if (dialog.active()) tell(part(el, '[data-status]'), reasonOf(error));
          else page.toast(reasonOf(error), 'error');
        }
      },
    },
  });

  // Two calls in order: the first reads the words into a command, the second prepares that command
  // for exactly this record. If the dialog was closed while they ran, the draft is dropped without
  // a word.
  async function goOn(words: string): Promise<void> {
    const { command } = fieldsOf(await prepareCommand('/ai-entry/commands', { text: words, mode: 'deterministic' }));
    const prepared = fieldsOf(
      await prepareCommand('/ai-entry/commands/prepare', { command, selections: { entity: id } }),
    );
    if (!dialog.active()) return;
    // The requirements may be one text or a list of them; flat makes a single list of either.
    if (prepared.status !== 'ready') throw new Error([prepared.requirements].flat().join(' '));
    const draft = { ...fieldsOf(prepared.draft), command_review_id: prepared.command_review_id } as ServiceDraft;
    // This view goes before the review opens. The review therefore depends on the page being
    // active, not on this dialog, and redraws the page once something is saved.
    close();
    await reviewServiceWorkflow(draft, page.active, page.redraw);
  }

  /** What is shown was read before the connection went. */
  function showConnection(): void {
    const isOff = isOffline();
    tell(
      part(el, '[data-connection]'),
      isOff
        ? 'Offline: this is the last loaded server record. Reconnect and reopen before changing it.'
        : 'This is how it stands on the server. Open it again before you change more.',
    );
    // Without a next step there is no such button.
    const button = el.querySelector<HTMLButtonElement>('[data-act=next]');
    if (button) button.disabled = isOff;
  }

  const { signal } = dialog;
  // The dialog's signal takes these listeners away with it, so reopening records doesn't pile them
  // up.
  for (const event of ['online', 'offline'] as const) window.addEventListener(event, showConnection, { signal });
  listen(window, 'zarlen:voice-open', close, { signal });
  // The events only tell of changes, so the present state is drawn once by hand.
  showConnection();
  return { el, close };
}

interface NextStep {
  readonly label: string;
  /** The instruction that the server makes a draft of. */
  readonly words: string;
}

/**
 * No step is offered once there is a sale, when the server allows no action, or when the record is
 * over. A job that is 'completed' gets none, and an open booking with an allowed action gets its
 * cancellation.
 */
function nextStep({ id, status, sale_id, allowed_actions }: ServiceBooking | ServiceJob, booking: boolean) {
  const isOver = booking ? !isOpenBooking(status) : ['cancelled', 'completed', 'invoiced'].includes(status);
  if (sale_id || allowed_actions.length === 0 || isOver) return undefined;
  const step: NextStep = booking
    ? { label: 'Review cancellation', words: `Cancel service booking ${id}` }
    : { label: 'Review completion', words: `Set service job ${id} status completed` };
  return step;
}

/**
 * Facts without a value are left out, so a booking that wasn't cancelled shows no reason.
 */
const bookingFacts = ({ staff_name, service_name, starts_at, ends_at, cancelled_reason }: Fields) =>
  (
    [
      ['Staff member:', staff_name],
      ['Service:', service_name],
      ['Time:', `${moment(starts_at)} – ${moment(ends_at)}`],
      ['Cancellation reason:', cancelled_reason],
    ] as const
  ).flatMap(([name, value]) => (value ? [[name, String(value)] as const] : []));

const jobMarkup = ({ title, currency, lines }: ServiceJob) =>
  html`<p><b>${ownText(title)}</b></p>
    <ul>${safeHtml(
      lines
        .map(
          ({ service_name: name, quantity_exact: qty, unit_price: price }) =>
            html`<li data-no-i18n><bdi>${name}</bdi> · <span class="num">${qty} × ${price} ${currency}</span></li>`,
        )
        .join(''),
    )}</ul>`;
