/*
 * Prepares new appointments and moved ones from a command that has already been split into parts.
 * Names are looked up in the lists of customers, staff and services, the start and the length are
 * worked out, and the posting is rehearsed before a draft is returned. Whatever is missing is
 * asked for through the preparation, and the preparer then returns undefined. The helpers also
 * write back to the command: the start in its settled form, and names that stood in the wrong
 * place. findBooking is exported as well, to find the appointment that a command means.
 */
import { businessDaySpan, businessTime } from '../../../packages/shared/business-day.ts';
import { plainSentence } from '../../../public/shared/instructions/amounts.ts';
import { ASK_TIME } from '../../../public/shared/instructions/booking-command.ts';
import { comingTime, startText } from '../../../public/shared/instructions/coming-time.ts';
import { folded } from '../../../public/shared/instructions/grammar-words.ts';
import type { Operation } from '../../../public/shared/instructions/workflows.ts';
import { isOpenBooking } from '../../../public/shared/work-orders.ts';
import { mayRead } from '../../business/access.ts';
import { shift } from '../accounts/periods.ts';
import { listBookings, readBooking } from '../jobs/bookings.ts';
import { listPractitioners } from '../jobs/practitioners.ts';
import { SERVICES } from '../services.ts';
import { showPage } from './assets.ts';
import { findNamed, type Named } from './names.ts';
import { numberOf } from './payments.ts';
import { figureIn, type Posting, type Preparation, type Preparer } from './preparation.ts';
import { findParty, partiesOf } from './records.ts';

/** Times with somebody for a customer: new ones, and those that are moved. */
export const APPOINTMENTS = {
  'service.booking': {
    request: () => ['POST', '/appointments'],
    prepare(preparation) {
      const { call } = preparation;
      // A command without service details only names the subject, so the calendar is shown and
      // nothing is prepared.
      if (!preparation.command.service) return showPage(preparation, { label: 'Appointments', route: '/calendar' });
      const services = servicesOf(preparation);
      const staff = practitionersOf(preparation);
      // This has to come before the command is taken apart: it may swap the party and the item,
      // and it puts a new service object in place of the old one.
      sortOut(preparation, services, staff);
      const { service, lines } = preparation.command;
      const customer = findParty(preparation, 'customer');
      const practitioner = preparation.find({
        key: 'staff',
        kind: 'Staff member',
        said: service?.staff_name,
        rows: staff,
        usual: staff.length === 1 ? staff[0] : undefined,
      });
      // Silence about the service means the time alone, and that choice is turned back into a null
      // service_id below.
      const item = preparation.find({
        key: 'line:0',
        kind: 'Service',
        said: lines[0]?.item_name,
        rows: [ANY_WORK, ...services],
        usual: ANY_WORK,
      });
      // The start and the length are worked out before the check below, so that a missing customer
      // doesn't hide a missing time.
      const starts_at = startOf(preparation);
      const minutes = minutesOf(preparation, item?.minutes ?? null);
      if (!customer || !practitioner || !item || !starts_at || !minutes) return undefined;
      const service_id = item === ANY_WORK ? null : item.id;
      const terms = { customer_id: customer.id, staff_id: practitioner.id, starts_at, duration_minutes: minutes };
      // The rehearsal needs complete terms, which is why it comes last.
      if (!isFree(preparation, { path: '/appointments', body: { ...terms, service_id } })) return undefined;
      return {
        draft: {
          action: 'booking',
          currency: call.tenant.currency,
          ...terms,
          customer_name: customer.name,
          staff_name: practitioner.name,
          ...(service_id && { service_name: item.name, lines: [{ ...line(item), quantity: '1', unit_price: '0' }] }),
        },
      };
    },
  },

  'service.reschedule': {
    request: () => ['PATCH', '/appointments/-/reschedule'],
    prepare(preparation) {
      const { call } = preparation;
      const id = findBooking(preparation);
      if (!id) return undefined;
      const { revision, reference, customer_name, staff_name, service_name, starts_at, ends_at } = readBooking(
        call,
        id,
      );
      // The day of the present start, in the business's own time zone, is the fallback: "at 4"
      // moves the time and keeps the day.
      const start = startOf(preparation, businessTime(new Date(starts_at), call.tenant.timezone).slice(0, 10));
      // Unless a new length is said, the old one stays: from 10:00 to 10:45 is 2,700,000
      // milliseconds, divided by 60,000 gives 45 minutes.
      const minutes = minutesOf(preparation, (Date.parse(ends_at) - Date.parse(starts_at)) / 60_000);
      if (!start || !minutes) return undefined;
      // The request wants an end and not a length, so the end follows from the new start. The
      // draft keeps the length, beside the original times.
      const end = new Date(Date.parse(start) + minutes * 60_000).toISOString();
      const move = { path: '/appointments/:id/reschedule', params: { id }, body: { starts_at: start, ends_at: end } };
      if (!isFree(preparation, { method: 'PATCH', ...move })) return undefined;
      return {
        draft: {
          action: 'reschedule',
          currency: call.tenant.currency,
          source_id: id,
          source_label: reference,
          expected_revision: revision,
          starts_at: start,
          duration_minutes: minutes,
          original_starts_at: starts_at,
          original_ends_at: ends_at,
          customer_name: customer_name ?? '',
          staff_name: String(staff_name),
          service_name: service_name ?? '',
        },
      };
    },
  },
} satisfies Partial<Record<Operation, Preparer>>;

/** Whoever keeps no list of services books the time alone. */
const ANY_WORK: Work = { id: 'any', name: 'No particular service', minutes: null };

/**
 * With null here, as for ANY_WORK, the person has to say the length.
 */
interface Work extends Named {
  /** How long it usually takes. */
  readonly minutes: number | null;
}

const line = ({ id, name }: Named) => ({ service_id: id, service_name: name });

/**
 * Whoever may not read the services gets an empty list, and so can book the time alone.
 */
const servicesOf = ({ call }: Preparation): Work[] =>
  mayRead(call, '/services')
    ? SERVICES.rows(call).map(({ id, name, code, duration_minutes: minutes }) => ({
        id,
        name,
        minutes: typeof minutes === 'number' ? minutes : null,
        secondary: code === null ? null : String(code),
        codes: [code],
      }))
    : [];

const practitionersOf = ({ call }: Preparation): Named[] =>
  mayRead(call, '/staff')
    ? listPractitioners(call).map(({ id, name, role_title: role }) => ({
        id: String(id),
        name: String(name),
        secondary: role === null ? null : String(role),
      }))
    : [];

/** "Book a facial for Sana", "facial Hina ke saath": only the lists tell who is who. */
function sortOut(preparation: Preparation, services: readonly Named[], staff: readonly Named[]): void {
  // Two repairs, in this order: first party and item are swapped back if they were taken for each
  // other, then a phrase that holds both service and staff member is split. Where the lists give
  // no clear answer, the command stays as it was.
  const { command } = preparation;
  const [work] = command.lines;
  if (!work) return;
  const isOne = (said: string, rows: readonly Named[]) => findNamed(said, rows).meant !== undefined;
  const [party, other] = [command.party_name, work.item_name];
  // The swap needs two signs: the item is clearly a customer, or with no item the party is clearly
  // a service, and the party resembles no customer. With "facial" as the party and a customer's
  // name as the item, both hold.
  if (party) {
    const customers = partiesOf(preparation, 'customer');
    const isTurned = other ? isOne(other, customers) : isOne(party, services);
    if (isTurned && findNamed(party, customers).likely.length === 0)
      [command.party_name, work.item_name] = [other, party];
  }
  const said = command.service?.staff_name;
  // The joint phrase may sit in the staff field with no item, or in the item field with no staff.
  // If both fields are filled, nothing needs splitting.
  const both = said && !work.item_name ? said : said ? null : work.item_name;
  // A phrase that fits its own list as a whole is left alone, so a name of several words isn't
  // torn apart.
  if (!both || isOne(both, said ? staff : services)) return;
  const words = both.split(' ');
  // Each cut is tried in both orders. For "facial" and a staff name, the cut after the first word
  // fits. The cut at 0 leaves one side empty, so the whole phrase can also be a staff name without
  // any service.
  for (const at of words.keys()) {
    const [first, second] = [words.slice(0, at).join(' '), words.slice(at).join(' ')];
    for (const [item, name] of [
      [first, second],
      [second, first],
    ] as const) {
      if ((item && !isOne(item, services)) || !isOne(name, staff)) continue;
      work.item_name = item || null;
      command.service = { ...command.service, staff_name: name };
      return;
    }
  }
}

/** The start as the person reads and changes it; whoever names only a time means the day `known`. */
function startOf(preparation: Preparation, known: string | null = null): string | undefined {
  const { call, command } = preparation;
  const said = command.service?.starts_at ?? '';
  const { timezone } = call.tenant;
  // The settled start goes back into the command even if it turns out to be past, so the person
  // corrects what was understood.
  const keep = (starts_at: string) => {
    command.service = { ...command.service, starts_at };
    // "Today at 10" may be said in the afternoon.
    const isPast = Date.parse(starts_at) < call.now.getTime() - HOUR;
    // An hour's grace: a start at 10:00 is still taken at 10:50, but not at 11:10.
    return isPast ? preparation.need('This time has passed. Say one that is still to come.') : starts_at;
  };
  // A full time with its offset is turned into business time and needs no reading of words. One
  // with the right shape but an impossible month gives NaN and goes on as words.
  if (ABSOLUTE.test(said) && !Number.isNaN(Date.parse(said))) return keep(businessTime(new Date(said), timezone));
  const { day, time, text, isUnclear } = comingTime(folded(plainSentence(said)), call.today);
  const start = startText({ day: day ?? known, time }, timezone);
  // A time is required even where the day is known. Words left over after the reading also lead to
  // the question, since part of what was said would otherwise be dropped unnoticed.
  if (!start || !time || isUnclear || /[^\s§]/.test(text)) return preparation.need(ASK_TIME);
  return keep(start);
}
const HOUR = 60 * 60_000;
const ABSOLUTE = /^\d{4}-\d\d-\d\dT\d\d:\d\d(?::\d\d(?:\.\d+)?)?(?:Z|[+-]\d\d:\d\d)$/i;

/** How long it takes: as it was said, or as it usually does. */
function minutesOf(preparation: Preparation, usual: number | null): number | undefined {
  const said = preparation.command.service?.duration_minutes;
  // A length that was said wins over the usual one, even if it can't be used: then the question
  // follows, not the usual length.
  const minutes = said ? Number(figureIn(said)) : usual;
  // Whole minutes from 1 to 1440 pass. A usual length of null or 0 fails here like a bad answer.
  if (minutes && Number.isInteger(minutes) && minutes >= 1 && minutes <= 24 * 60) return minutes;
  return preparation.need('Say how many whole minutes it takes, at most a day.');
}

/** Whoever has promised the time already, or does not work then, is named before the person reviews the rest. */
function isFree(preparation: Preparation, posting: Posting): boolean {
  // A missing answer means that the booking was refused, and its warnings become things for the
  // person to settle.
  const { answer, entry } = preparation.rehearse(posting);
  if (answer === undefined) for (const reason of entry.warnings ?? []) preparation.need(reason);
  return answer !== undefined;
}

/**
 * Day and time are texts in the business's time zone, so that they can be compared with what was
 * said.
 */
interface Booked extends Named {
  readonly day: string;
  readonly time: string;
  readonly staff: string;
  readonly work: string;
}

/** The appointment that is meant, by its number or by all that was said of it. */
export function findBooking(preparation: Preparation): string | undefined {
  const { reference, party_name, service = {}, lines } = preparation.command;
  // Day and time are picked out separately, so either may be missing and the other still narrows
  // the search.
  const [day, time] = [/\d{4}-\d\d-\d\d/, /\d\d:\d\d/].map((part) => part.exec(service.booked_at ?? '')?.[0]);
  const [staff, work] = [service.staff_name, lines[0]?.item_name];
  // What wasn't said fits every appointment, and what was said needs no more than a likely match.
  const isSaid = (said: string | null | undefined, name: string) =>
    !said || findNamed(said, [{ id: '', name }]).likely.length > 0;
  const all = openBookings(preparation);
  const fitting = all.filter(
    (one) =>
      (!day || one.day === day) && (!time || one.time === time) && isSaid(staff, one.staff) && isSaid(work, one.work),
  );
  const others = [day, time, staff, work].filter(Boolean).join(' ');
  const said = reference ? numberOf(reference) : party_name;
  // If nothing fits all the details, the whole list is offered instead of none.
  const rows = fitting.length > 0 ? fitting : all;
  // With a customer's name and "10:00" where no appointment fits both, the text searched for
  // becomes the name followed by "10:00", not the name alone.
  return preparation.find({
    key: 'booking',
    kind: 'Appointment',
    rows,
    usual: rows.length === 1 ? rows[0] : undefined,
    // Nobody is chosen by a part of what was said.
    said: rows === fitting ? said : `${said ?? ''} ${others}`.trim() || null,
    words: `${said ?? ''} ${others}`.trim(),
  })?.id;
}

/** The appointments from today on that haven't come to their end. */
function openBookings({ call }: Preparation): Booked[] {
  const { timezone } = call.tenant;
  // The list starts where the business day starts, not at the present moment, so an appointment
  // from this morning can still be found.
  const { start } = businessDaySpan(call.today, timezone);
  const until = `${shift(call.today, { months: 24 })}T00:00:00.000Z`;
  return listBookings(call, { from: start.toISOString(), to: until })
    .filter(({ status }) => isOpenBooking(status))
    .map(({ id, reference, customer_name, starts_at, staff_name, service_name }) => {
      // The first 16 characters are the day and the time to the minute, with a T between them.
      const [day = '', time = ''] = businessTime(new Date(starts_at), timezone).slice(0, 16).split('T');
      return {
        id,
        name: String(customer_name),
        codes: [reference, numberOf(reference)],
        day,
        time,
        staff: String(staff_name),
        work: service_name ?? '',
        secondary: [`${day} ${time}`, service_name, staff_name, reference].filter(Boolean).join(' · '),
      };
    });
}
