/*
 * Runs a table of English, Roman Urdu and Urdu sentences through readInstruction and compares each
 * outcome with one line of shorthand. casesOf turns the table into pairs of words and expected
 * shorthand, the reader gets the words with a fixed day, and inShort flattens the resulting
 * command into the same notation. Where the reader gives no command, the outcome is "?". The
 * comparison is on the full string, so a wrong value, a lost one and an extra one that inShort
 * prints all fail the row. A new field of a command stays untested here until inShort prints it.
 */
import { describe, expect, test } from 'vitest';
import type { Command } from '../../../public/shared/instructions/command.ts';
import { readInstruction } from '../../../public/shared/instructions/read-instruction.ts';
import { casesOf } from './sentence-table.ts';

/**
 * Sentences about appointments, jobs and production, each with what it must give: the operation, then whom, with whom (~),
 * when, which booking (@), how long and of what. "?" stands for a question to the person.
 */
const SENTENCES = `
# New appointments
book Sana for a facial with Hina tomorrow at 4 => service.booking Sana ~Hina 2026-12-29T16:00 [facial]
book a facial for Sana with Hina tomorrow 4pm => service.booking Sana ~Hina 2026-12-29T16:00 [facial]
Book an appointment for Sana with Hina on friday at 11 am for haircut => service.booking Sana ~Hina 2027-01-01T11:00 [haircut]
appointment for Sana Khan tomorrow at 16:30 => service.booking Sana Khan 2026-12-29T16:30
sana appointment tommorow 5 pm hair color 45 minutes => service.booking Sana 2026-12-29T17:00 45min [hair color]
book Sana for hair color with Hina on 5 jan at 10:15 for 45 minutes => service.booking Sana ~Hina 2027-01-05T10:15 45min [hair color]
book sana with hina today at 6 for half an hour => service.booking Sana ~Hina 2026-12-28T18:00 30min
schedule Ali with Dr Hina for checkup day after tomorrow at noon => service.booking Ali ~Dr Hina 2026-12-30T12:00 [checkup]
Sana ko kal 4 baje facial ke liye Hina ke saath book karo => service.booking Sana ~Hina 2026-12-29T16:00 [facial]
sana ka facial kal shaam sarhe chaar baje hina ke sath book kar do => service.booking Sana ~Hina 2026-12-29T16:30 [facial]
sana ka facial kal shaam sawa chaar baje book kar do => service.booking Sana 2026-12-29T16:15 [facial]
sana ki kal subah 9 baje hina ke saath facial ki appointment => service.booking Sana ~Hina 2026-12-29T09:00 [facial]
sana ko kal paanch baje ki appointment de do => service.booking Sana 2026-12-29T17:00
ثنا کی کل شام 4 بجے حنا کے ساتھ فیشل کی اپائنٹمنٹ => service.booking ثنا ~حنا 2026-12-29T16:00 [فیشل]
ثنا کو کل 11 بجے فیشل کے لیے حنا کے ساتھ بک کریں => service.booking ثنا ~حنا 2026-12-29T11:00 [فیشل]
book Sana for a facial with Hina => service.booking Sana ~Hina [facial]
new appointment => service.booking
book Sana with Hina tomorrow => service.booking Sana ~Hina 2026-12-29
book Sana with Hina at 3 => service.booking Sana ~Hina 15:00
book Ali at 6 this evening with Hina for a beard trim => service.booking Ali ~Hina 2026-12-28T18:00 [beard trim]

# Read in two ways
book Sana with Hina yesterday at 4 => ?
book Sana with Hina on 20/12/2026 at 4 => ?
book Sana with Hina tomorrow at 8 => ?
book Sana with Hina next friday at 11 => ?
book Sana with Hina on monday at 11 => ?
book Sana with Hina tomorrow or friday at 11 => ?
book Sana with Hina tomorrow at 4 and 5 => ?
book Sana and Ali with Hina tomorrow at 4 => ?
book Sana with Hina in 2 hours => ?
book Sana with Hina about 4 tomorrow => ?
don't book Sana with Hina tomorrow at 4 => ?
book him with Hina tomorrow at 4 => ?

# Moved
move Sana's appointment to friday 11 => service.reschedule Sana 2027-01-01T11:00
reschedule Sana's booking to tomorrow at 5pm => service.reschedule Sana 2026-12-29T17:00
reschedule APT-000012 to friday 3 pm => service.reschedule #APT-000012 2027-01-01T15:00
shift Sana's appointment from tomorrow to saturday 2 pm => service.reschedule Sana @2026-12-29 2027-01-02T14:00
move Sana's 4 pm appointment to 5 pm => service.reschedule Sana @16:00 17:00
postpone Sana's appointment to 31 december => service.reschedule Sana 2026-12-31
reschedule Sana to friday 11 am => service.reschedule Sana 2027-01-01T11:00
sana ki appointment jumme ko 11 baje shift kar do => service.reschedule Sana 2027-01-01T11:00
sana ki kal ki booking parson 5 baje par shift karo => service.reschedule Sana @2026-12-29 2026-12-30T17:00
sana ki appointment kal 4 baje kar do => ?
postpone Sana's appointment by 1 hour => ?

# Cancelled
cancel Ali's booking => service.bookingcancel Ali
cancel the appointment of Ali Raza => service.bookingcancel Ali Raza
cancel Ali's appointment tomorrow => service.bookingcancel Ali @2026-12-29
cancel APT-12 => service.bookingcancel #APT-12
cancle booking 12 => service.bookingcancel #12
ali ki booking cancel kar do => service.bookingcancel Ali
علی کی بکنگ منسوخ کر دیں => service.bookingcancel علی
dont cancel Ali's booking => ?
delete Ali's booking => service.bookingcancel Ali
cancel Ali's booking and Sana's booking => ?
mark Ali's appointment as completed => ?

# Jobs
new job for Bilal: AC repair 2 hours at 1500 => service.jobcreate Bilal [2 AC repair @1500]
create a job for Bilal Ahmed: AC repair 1500 => service.jobcreate Bilal Ahmed [1 AC repair @1500]
new job for Bilal: AC repair 2 hours for 3000, gas refill at 2500 => service.jobcreate Bilal [2 AC repair @1500] [1 gas refill @2500]
naya job bilal ka: 2 ghante ac repair 1500 ghanta => service.jobcreate Bilal [2 ac repair @1500]
bilal ke liye naya job: ac repair rs 1,500 => service.jobcreate Bilal [1 ac repair @1500]
بلال کے لیے نیا جاب: مرمت 2 گھنٹے 1500 فی گھنٹہ => service.jobcreate بلال [2 مرمت @1500]
new job for Bilal => service.jobcreate Bilal
new job for Bilal AC repair 2 hours at 1500 => ?
new job for Bilal: AC repair 2 => ?
job J-12 is finished => service.jobstatus #J-12 completed
mark job 12 as completed => service.jobstatus #12 completed
Bilal's job is done => service.jobstatus Bilal completed
start job #12 => service.jobstatus #12 in_progress
cancel job JOB-000012 => service.jobstatus #JOB-000012 cancelled
job 12 khatam ho gaya hai => service.jobstatus #12 completed
جاب 12 مکمل ہو گیا => service.jobstatus #12 completed
job 12 is not finished => ?
is job 12 finished? => ?
invoice job J-12 => service.jobinvoice #J-12
bill Bilal's job => service.jobinvoice Bilal
make an invoice for job 12 yesterday => service.jobinvoice #12 2026-12-27
job 12 ka bill banao => service.jobinvoice #12
invoice job 12 tomorrow => ?

# What a workshop does
90 minutes labour on MO-501 at 300 an hour => manufacturing.labor MO-501 90min @300
book 2 hours of labor on MO-501 at 300/hour => manufacturing.labor MO-501 120min @300
labour 1.5 hours MO-501 => manufacturing.labor MO-501 90min
MO-501 par 90 minute mazdoori 300 fi ghanta => manufacturing.labor MO-501 90min @300
MO-501 پر 90 منٹ مزدوری 300 فی گھنٹہ => manufacturing.labor MO-501 90min @300
apply overhead to MO-501: 20 units at 15 => manufacturing.overhead MO-501 20basis @15
overhead 4 machine hours at 500 on MO-501 => manufacturing.overhead MO-501 4basis @500
reverse the completion of MO-501 => manufacturing.completionreverse MO-501
activate BOM CHAIR => manufacturing.bomactivate CHAIR
new revision of the Chair BOM => manufacturing.bomrevision Chair
edit bom CHAIR => manufacturing.bomedit CHAIR
chair ka bom activate kar do => manufacturing.bomactivate chair
plan materials for 14 days => manufacturing.mrp 14
run MRP for the next 2 weeks => manufacturing.mrp 14
run mrp => manufacturing.mrp
14 din ka material plan banao => manufacturing.mrp 14

# Money stays money
received 5000 from Sana for booking => receipt.create Sana 5000
paid 500 for booking => expense.create 500 [booking]
labour 5000 => expense.create 5000 [labour]
mazdoori 800 di => expense.create 800 [mazdoori]
sold 2 books to Ali for 500 => sale.create Ali 500 [2 books @250]
will pay Bilal 5000 tomorrow => ?
cancel it => ?
booking advance 2000 received from Ali => ?
2 hours labour => ?
invoice job 12 for 5000 => ?

# All kinds, written before the reader and tried after it
give Sana an appointment with Hina on 2 january at 3:30 pm for bridal makeup => service.booking Sana ~Hina 2027-01-02T15:30 [bridal makeup]
hina ke sath sana ki kal dopehar 2 baje haircut ki booking kar dein => service.booking Sana ~Hina 2026-12-29T14:00 [haircut]
Kamrel's apointment ko parson 11 baje shift kar do => service.reschedule Kamrel 2026-12-30T11:00
pls cancel tomorrow's appointment of Sana => service.bookingcancel Sana @2026-12-29
ثنا کی بکنگ جمعے کو شام 6 بجے پر شفٹ کر دیں => service.reschedule ثنا 2027-01-01T18:00
make a new job for Kamrel: geyser repair 1 hour at 2000, wiring 3 hours at 800 => service.jobcreate Kamrel [1 geyser repair @2000] [3 wiring @800]
job no 15 ka kaam mukammal ho gaya => service.jobstatus #15 completed
kamrel ke job ka bill bana do => service.jobinvoice Kamrel
MO-7 par do ghante ki mazdoori 250 rupay ghanta => manufacturing.labor MO-7 120min @250
agle do hafte ka material plan banao => manufacturing.mrp 14
`;

/**
 * The expected dates hang on this day, a Monday: "tomorrow" is 2026-12-29, "friday" is 2027-01-01
 * and "5 jan" falls in the next year. Changing it means working out the dates in the table again.
 * The timezone has the offset +05:00, which inShort cuts off by that exact text, so the two must
 * change together.
 */
const DAY = { today: '2026-12-28', currency: 'PKR', timezone: 'Asia/Karachi' };

// Rows near each other often mark a border. A bare 3 is read as 15:00 and a bare 11 as 11:00, but
// a bare 8 gives a question. A job with a colon before its work is created, and the same words
// without the colon are asked about. "paid 500 for booking" remains an expense although it names a
// booking. When a rule of reading changes, look at both sides of such a border.
describe('work', () => {
  // A row needs " => " with a space on both sides, on one line; headings and blank lines have none
  // and so drop out of the table. The words become the name of the test, which makes a failing
  // sentence easy to find.
  test.each(casesOf(SENTENCES))('%s', (words, expected) => {
    // Only the words and the day go in, so no row can lean on an earlier one: "cancel it" has
    // nothing to refer to and must end in a question.
    const { command } = readInstruction(words, DAY);
    // "?" says only that no command came back, not which question was put. An error thrown by the
    // reader fails the row instead of counting as a question.
    expect(command ? inShort(command) : '?').toBe(expected);
  });
});

/**
 * Writes a command in the notation of the table. The two empty defaults matter for commands such
 * as sales and receipts that carry no service or manufacturing part: without them, taking fields
 * out of undefined would throw before anything was compared.
 */
function inShort({ operation, party_name, total, reference, date, lines, service = {}, manufacturing = {} }: Command) {
  const { staff_name, booked_at, starts_at, duration_minutes, status } = service;
  // These minutes are labour on an order, apart from duration_minutes of an appointment, though
  // both print with "min": "labour 1.5 hours MO-501" gives 90min.
  const { order_name, bom_name, minutes, basis, rate } = manufacturing;
  // A whole time has the offset of the business.
  const start = starts_at?.replace(/:00\+05:00$/, '');
  // With an order the basis is marked, as in 20basis for "20 units at 15", to keep it apart from
  // other numbers. Without one it prints bare, the form that the material planning rows expect:
  // two weeks become 14.
  const work = [order_name, bom_name, minutes && `${minutes}min`, basis && (order_name ? `${basis}basis` : basis)];
  return [
    ...[
      operation,
      party_name,
      total,
      reference && !manufacturing.order_name && `#${reference}`,
      staff_name && `~${staff_name}`,
    ],
    ...[booked_at && `@${booked_at}`, start, duration_minutes && `${duration_minutes}min`, status, date],
    ...[...work, rate && `@${rate}`],
    ...lines.flatMap(({ item_name: item, account_name, quantity, unit_price }) =>
      item || account_name
        ? `[${[quantity, item ?? account_name, unit_price && `@${unit_price}`].filter(Boolean).join(' ')}]`
        : [],
    ),
  ]
    .filter(Boolean)
    .join(' ');
}
