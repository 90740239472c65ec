/*
 * Draws the agenda page: a filter form with two days and a person, and under it one card for each
 * booking that fits. The form is the state the parts share: reading takes its days from there, and
 * a saved booking may move them before the list is read again. The staff list is read once per
 * drawing, so changes to staff redraw the whole page, while changes to bookings only reload the
 * list.
 */
import { actionButton, moreActions, rowAction, serveActions } from '../components/actions.ts';
import { filterBar, watchFilters } from '../components/filters.ts';
import { showOfflineChanges } from '../components/offline-changes.ts';
import { definePage } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { readPermissions } from '../components/permissions.ts';
import { recordCards } from '../components/record-cards.ts';
import { type Listed, openRegister, type Register, unavailable } from '../components/register.ts';
import { part } from '../core/part.ts';
import { inMarkup, say } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';
import { fieldsOf } from '../services/answers/answer-reading.ts';
import { addCalendarDays, fiscalToday } from '../services/fiscal-date.ts';
import { weekFrom } from '../services/values/calendar-days.ts';
import { type Booking, readStaff, type StaffMember, timesMarkup } from './calendar/booking-row.ts';
import { newBooking } from './calendar/new-booking.ts';
import { openBooking } from './calendar/open-booking.ts';
import { readBookings } from './calendar/read-bookings.ts';
import { newStaffMember, openWorkingHours } from './calendar/staff.ts';
import { statusBadge } from './jobs/job-status.ts';

/**
 * The longest stretch in days that a saved booking may widen the list to. From 1 March the limit
 * is 1 April; a last day of 2 April is too far.
 */
const MOST_DAYS = 31;

/** Who is expected when and by whom. */
export const calendarPage = definePage(async (page) => {
  const { root } = page;
  const may = await readPermissions(page);
  // Without the permission the staff isn't asked for at all. The list is then empty, and the
  // filter offers only "All staff".
  const staff = may('staff.manage') ? readStaff(await page.get('/staff')) : [];
  const addStaff = actionButton('staff', 'Add staff member', { isOff: !may('staff.manage') });
  root.innerHTML = html`${safeHtml(
    pageHead({
      title: 'Appointments',
      about: 'Agenda and staff working hours. Bookings create no invoice or payment.',
      buttons: [
        actionButton('new', 'New booking', {
          icon: 'plus',
          isMain: true,
          isOff: !may('appointment.manage', 'staff.manage', 'service.view', 'customer.view'),
        }),
        // Without staff there is nobody to book, so this button comes first.
        staff.length === 0 ? addStaff : '',
        moreActions(
          staff.length === 0 ? '' : addStaff,
          actionButton('hours', 'Working hours', { isOff: !may('staff.manage') }),
          actionButton('refresh', 'Refresh', { icon: 'refresh' }),
        ),
      ].join(''),
    }),
  )}<div data-offline></div>${safeHtml(toolbar(staff))}<section data-list></section>`;

  // The callbacks use days, filters and showSaved, which are declared further down. That is why
  // the first load stands at the very end of this function.
  const bookings: Register = openRegister<Listed<Booking>>(page, part(root, '[data-list]'), {
    async read() {
      const { from = '', to = '', staff_id: id = '' } = filters();
      // Days are written year first, so comparing them as text also compares them in time.
      if (!from || !to || from > to) throw new Error('Choose a valid date range.');
      const known = await readBookings(page, { from, to, staffId: id });
      // Days of which nothing is known don't pass for free ones.
      const through = part<HTMLInputElement>(days, '[name="to"]');
      // Somebody may have picked another day during the wait, and that choice stays. A value set
      // by code fires no change event, so this starts no second reading.
      if (through.value === to) through.value = known.to;
      return known;
    },
    draw: cards.draw,
    empty: () => ({ icon: 'users', title: 'No appointments in this period.' }),
    failure: unavailable('users', 'Calendar data is unavailable.'),
    actions: { open: ({ id }) => openBooking(page, id, may, showSaved) },
  });
  const days = part<HTMLFormElement>(root, 'form');
  const filters = watchFilters(days, bookings.load);
  /** Whoever has saved a booking sees it, whatever days and person the list was for. */
  const showSaved = (booking?: unknown) => {
    const { starts_at: start, staff_id } = fieldsOf(booking);
    // Empty if there was no booking in the answer or no start in it. The list is then just read
    // again as it stands.
    const day = start ? fiscalToday(Date.parse(String(start))) : '';
    const { from = '', to = '', staff_id: shown } = filters();
    // True only where the list is narrowed to one person and the booking belongs to another.
    const isOther = Boolean(shown) && shown !== staff_id;
    if (!day || !from || !to || (from <= day && day <= to && !isOther)) return bookings.reload();
    // Sorting puts the three days in order, whichever side the booking falls on. From 10 March to
    // 16 March with a booking on 20 March gives 10 to 20 March; one on 5 March gives 5 to 16
    // March.
    const [first = day, , last = day] = [from, day, to].sort();
    // Next year's check-up doesn't bring all visits until then.
    const isFar = last > addCalendarDays(first, MOST_DAYS);
    // Too far off, the list leaves its old days and shows the week that begins with the booking.
    const wanted = isFar ? weekFrom(day) : { from: first, to: last };
    // An empty staff_id stands for "All staff". It is set only if the filter would hide the
    // booking.
    for (const [name, value] of Object.entries({ ...wanted, ...(isOther && { staff_id: '' }) })) {
      part<HTMLInputElement | HTMLSelectElement>(days, `[name="${name}"]`).value = value;
    }
    // Fields filled by code announce nothing, so the form gets one change event after all of them
    // are set. One per field would ask for half-changed days.
    days.dispatchEvent(new Event('change'));
    return undefined;
  };
  serveActions(page, root, {
    new: () => newBooking(page, staff, showSaved),
    // The filter's options and the order of the buttons come from the staff list, so a reload of
    // the bookings wouldn't be enough here.
    staff: () => newStaffMember(page, page.redraw),
    // With "All staff" chosen nobody is found, and openWorkingHours answers that with its request
    // to choose somebody.
    hours: () =>
      openWorkingHours(
        page,
        staff.find(({ id }) => id === filters().staff_id),
        page.redraw,
      ),
    refresh: page.redraw,
  });
  showOfflineChanges(
    page,
    { appointment: 'new', 'appointment status': null, 'appointment time': null },
    bookings.reload,
  );
  await bookings.load();
});

/**
 * Starts with the week from today, the same days that readKept later looks for among the weeks
 * read earlier.
 */
function toolbar(staff: readonly StaffMember[]): string {
  const today = fiscalToday();
  const day = (name: string, label: string, value: string) =>
    safeHtml(html`<input type="date" name="${name}" value="${value}" aria-label="${label}">`);
  const options = staff.map(({ id, name }) => html`<option value="${id}" dir="auto" data-no-i18n>${name}</option>`);
  return filterBar(
    html`<span class="date-range">${day('from', 'From day', today)} ${inMarkup('to')} ${day('to', 'Through day', weekFrom(today).to)}</span>`,
    html`<select name="staff_id" aria-label="Staff filter">
      <option value="" data-i18n="All staff">${say('All staff')}</option>${safeHtml(options.join(''))}</select>`,
  );
}

/**
 * Without a customer the staff member's name moves up into the title. It is left out of the second
 * line then, so it doesn't stand there twice.
 */
const cards = recordCards<Booking>((booking) => {
  const { staff_name, customer_name, service_name, reference, status } = booking;
  return {
    title: customer_name || staff_name,
    lines: [[timesMarkup(booking)], [service_name, customer_name && staff_name, statusBadge(status)]],
    buttons: rowAction('open', 'Open booking', { hint: ['Open booking: {name}', { name: reference }] }),
  };
});
