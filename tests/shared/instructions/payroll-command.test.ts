/*
 * Sentences about wages, staff advances, loans and staff expenses are read into commands, and each
 * command is checked as one line of text. casesOf supplies the pairs of sentence and expected
 * line, readInstruction reads the sentence as of a fixed day, and inShort flattens the command
 * into the notation of the table. A last test reads with names from the lists of the business.
 * Since whole lines are compared, a field that inShort prints and the table does not expect fails
 * the row, whereas a field it leaves out goes unchecked.
 */
import { expect, test } from 'vitest';
import type { Command } from '../../../public/shared/instructions/command.ts';
import { readInstruction } from '../../../public/shared/instructions/read-instruction.ts';
import { casesOf } from './sentence-table.ts';

/**
 * Sentences about wages, loans and what staff lay out: the operation, then whom, how much, how and when. "+" is what each run
 * keeps back, "%" interest, and "?" a question to the person.
 */
const SENTENCES = `
# Worked out
run payroll => payroll.run
run payroll for november => payroll.run 2026-11-01..2026-11-30
process salaries for november 2026 => payroll.run 2026-11-01..2026-11-30
calculate december payroll => payroll.run 2026-12-01..2026-12-31
november ki tankhwah banao => payroll.run 2026-11-01..2026-11-30
is mahine ki payroll chalao => payroll.run 2026-12-01..2026-12-31
pichle mahine ki salary calculate karo => payroll.run 2026-11-01..2026-11-30
نومبر کی تنخواہیں بناؤ => payroll.run 2026-11-01..2026-11-30

# Paid: whether it settles posted wages or is an expense, the book tells
paid salary 5000 to Ali => expense.create Ali 5000 [salary]
paid Ali's salary 30000 from bank => expense.create Ali 30000 bank [salary]
Sana Mir salary 45000 cash => expense.create Sana Mir 45000 cash [salary]
paid salary of Ali for november 30000 => expense.create Ali 30000 2026-11-01..2026-11-30 [salary]
ali ki tankhwah 30000 di => expense.create Ali 30000 [salary]
ali ko 30 hazar tankhwah di => expense.create Ali 30000 [salary]
علی کی تنخواہ 30000 دی => expense.create علی 30000 [salary]
paid salaries 1.2 lakh from bank => expense.create 120000 bank [salaries]
paid salaries for november => payroll.pay 2026-11-01..2026-11-30
paid 50000 of SAL-000003 from bank => payroll.pay 50000 SAL-000003 bank
paid run SAL-000003 => payroll.pay SAL-000003
pay salaries => payroll.batch
prepare payment batch for SAL-000003 => payroll.batch SAL-000003
paid salary to Ali => ?
pay salary to Ali => ?
pay salary of Ali => ?
ali ki tankhwah banao => ?
run payroll for Ali => ?
paid salary to Ali and Ahmed 60000 => ?
ali ki tankhwah deni hai => ?

# Ahead of the wages
gave Ali 5000 salary advance => payroll.advance Ali 5000
gave Ali 900 salary advance, recover 300 a month => payroll.advance Ali 900 +300
salary advance 5000 to Ali => payroll.advance Ali 5000
advance salary 10000 to Sana Mir from bank, recover 2000 per month => payroll.advance Sana Mir 10000 +2000 bank
ali ko 5000 tankhwah advance diya => payroll.advance Ali 5000
ali ko tankhwah mein se 5000 advance diye => payroll.advance Ali 5000
ali ko 10 hazar salary advance diya har mahine 2000 katega => payroll.advance Ali 10000 +2000
علی کو 5000 روپے ایڈوانس تنخواہ دی => payroll.advance علی 5000
staff advance 5000 Ali cash => payroll.advance Ali 5000 cash
gave Ali 5000 advance => payment.create Ali 5000
reverse advance ADV-000002 => payroll.advancereverse #ADV-000002
reverse Ali's salary advance => payroll.advancereverse Ali
Ali returned his salary advance 5000 => payroll.repay Ali 5000

# Tax that was kept back
paid salary tax 5000 => payroll.remit 5000
remitted tax withheld from salaries 12,500 from bank => payroll.remit 12500 bank
tankhwah ka tax 5000 bank se jama karaya => payroll.remit 5000 bank
تنخواہوں کا ٹیکس 5000 ادا کیا => payroll.remit 5000
paid withholding tax 5000 => ?

# Agreed
set salary of Ali to 50000 => payroll.compensation Ali 50000
Ali ki tankhwah 50000 karo => payroll.compensation Ali 50000
Ali ki salary 50000 kar di => payroll.compensation Ali 50000
Ali's salary is 50000 => payroll.compensation Ali 50000
raise Ali's salary to 55k => payroll.compensation Ali 55000
increase Ali's salary by 5000 => payroll.compensation Ali
Ali ki tankhwah 5000 barha do => payroll.compensation Ali
change Ali's salary => payroll.compensation Ali
علی کی تنخواہ 50000 کر دی => payroll.compensation علی 50000
deduct 2000 from Ali's salary => payroll.deductions Ali 2000
Ali ki tankhwah se 2000 kaato => payroll.deductions Ali 2000
change deductions of Ali => payroll.deductions Ali

# … from a day that may lie ahead
raise Ali's salary to 45000 from 1 january => payroll.compensation Ali 45000 2027-01-01
raise Ali's salary from 30000 to 45000 from next month => payroll.compensation Ali 45000 2027-01-01
Ali ki tankhwah 1 november se 45000 kar do => payroll.compensation Ali 45000 2026-11-01
علی کی تنخواہ فروری سے 45000 کر دو => payroll.compensation علی 45000 2027-02-01
deduct 500 from Ali's salary from february => payroll.deductions Ali 500 2027-02-01

# … and given back
Ali returned his salary 5000 => ?
salary refund 5000 from Ali => ?
daily wages to mason 1500 => ?
bill of salary software 3000 => expense.create 3000 [software]

# What staff lay out
reimbursed Ali 500 for petrol => expense.staff Ali 500 [petrol+500] [cash-500]
reimbursed Ali 500 for petrol from bank => expense.staff Ali 500 [petrol+500] [bank-500]
Ali paid 500 for petrol from his own pocket => expense.staff Ali 500 [petrol+500] [accrued expenses-500]
ali ne apni jaib se 500 ka petrol dalwaya => expense.staff Ali 500 [petrol+500] [accrued expenses-500]
Ali spent 500 on petrol => expense.staff Ali 500 [petrol+500] [null-500]
ali ne petrol par 500 kharch kiye => expense.staff Ali 500 [petrol+500] [null-500]
علی نے پٹرول پر 500 خرچ کیے => expense.staff علی 500 [petrol+500] [null-500]

# Borrowed
borrowed 5 lakh from Bilal => liability.journal borrow Bilal 500000
took a loan of 5 lakh from Meezan Bank => liability.journal borrow Meezan Bank 500000
received loan 5 lakh from Bilal in HBL => liability.journal borrow Bilal 500000 HBL
bilal se 50000 qarz liya => liability.journal borrow Bilal 50000
HBL se 10 lakh loan liya bank mein => liability.journal borrow HBL 1000000 bank
بلال سے 5 لاکھ قرض لیا => liability.journal borrow بلال 500000
qarz liya => liability.journal borrow

# Paid back
paid loan installment 20000 => liability.journal repay 20000
paid loan installment 20000 with 2000 interest => liability.journal repay (20000) %2000
paid loan installment 20000 including 2000 interest => liability.journal repay 18000 %2000
paid 18000 of the loan and 2000 interest from bank => liability.journal repay 18000 %2000 bank
paid HBL loan 20000 => liability.journal repay HBL 20000
paid back 50000 loan to Bilal from HBL => liability.journal repay Bilal 50000 HBL
bilal ka qarz 50000 wapis kiya => liability.journal repay Bilal 50000
bilal ko 5000 qarz wapis kiya => liability.journal repay Bilal 5000
loan ki qist 20000 bank se di => liability.journal repay 20000 bank
بلال کا قرض 5000 واپس کیا => liability.journal repay بلال 5000
paid loan interest 2000 from bank => liability.journal repay 0 %2000 bank
loan interest 2000 => liability.journal interest 2000
returned 5000 of the loan to Askari without interest => liability.journal repay Askari 5000 %0
Ali returned loan 5000 => ?
Ali paid loan 5000 => ?
paid Ali half salary 13500 => expense.create Ali 13500 [salary]
loan returned by Ali 5000 => ?
received 7000 from Ali for the loan => ?
accrued interest 2000 on HBL loan => liability.journal interest HBL 2000

# Money that others borrow is no debt of the business
bilal ne qarz wapis kiya 5000 => ?
gave loan 5000 to Ali => ?
bilal ko 5000 qarz diya => ?
Bilal borrowed 5000 from me => ?
Bilal took a loan of 5000 => ?
received loan installment 5000 from Bilal => ?
bilal se qarz wapis mila 5000 => ?
loan interest received 500 => ?
bank ne 500 interest diya => bank.interest 500
bank ne 5000 diye => ?
employees paid 5000 => ?
payroll paid 81000 => expense.create 81000 [salary]
paid 3000 for payroll software => expense.create 3000 [payroll software]
Nadia ki tankhah 27000 di cash => expense.create Nadia 27000 cash [salary]

# Written before the reader and tried after it
Hamza ki is mahine ki tankhwah 42 hazar bank se bhej di => expense.create Hamza 42000 2026-12-01..2026-12-31 bank [salary]
process wages for last month => payroll.run 2026-11-01..2026-11-30
gave 8000 advance to driver Aslam from his salary => payroll.advance Driver Aslam 8000
paid back 1 lakh loan to Uncle Tariq in cash => liability.journal repay Uncle Tariq 100000 cash
HBL loan ki qist 35000 di jis mein 5000 sood tha => liability.journal repay HBL 30000 %5000
please give Sana an advance on salary of 15,000, recover 5,000 a month => payroll.advance Sana 15000 +5000
Bilal ne apni jaib se chai ke 350 diye => expense.staff Bilal 350 [tea+350] [accrued expenses-350]
sab ki tankhwah de do => payroll.batch
increase Sana's pay to 60000 => payroll.compensation Sana 60000
sana salry 30000 paid => expense.create Sana 30000 [salary]
ali ne 5000 advance liya => payment.create Ali 5000
Ali took 5000 advance => payment.create Ali 5000
staff loan 20000 to Ali, recover 2000 a month => payroll.advance Ali 20000 +2000
gave 5000 loan to Sana from her salary => payroll.advance Sana 5000
make salaries => payroll.run
advance diya ali ko 2000 salary se katega => payroll.advance Ali 2000
Ali ko 20000 qarz diya har mahine 2000 katega => payroll.advance Ali 20000 +2000
recover 2000 from Ali's advance => ?
loan par 3000 sood lag gaya => liability.journal interest 3000
we borrowed 2,50,000 from Karim for the shop => liability.journal borrow Karim 250000
Tariq bhai ka qarza utara 20000 => liability.journal repay Tariq Bhai 20000
borrowed 5000 cash from till => ?
dukan se 5000 qarz liya => ?
sent salary to Ali 30000 easypaisa => expense.create Ali 30000 easypaisa [salary]
sold 3 loan registers to Ali for 300 => sale.create Ali 300 [null]
salary expense 50000 => expense.create 50000 [salary]
Ahmed spent 2000 in shop => ?
paid 500 interest on loan and 2000 principal => liability.journal repay 2000 %500
paid car loan installment 25000 interest 3000 => ?
HBL loan installment 20000 => liability.journal repay HBL 20000
HBL se loan liya 10 lakh jo bank account mein aaya => liability.journal borrow HBL 1000000 bank
sold 5 salary registers to Ali for 500 => sale.create Ali 500 [null]
`;

/**
 * The day lies at the end of a year on purpose of the period rows: "is mahine" is
 * 2026-12-01..2026-12-31 and "pichle mahine" is November, while "from next month" and "from
 * february" cross into 2027. "1 november se" stays in 2026, so a named month is not simply pushed
 * ahead. Changing this day changes the expected dates throughout the table.
 */
const DAY = { today: '2026-12-28', currency: 'PKR' };

test.each(casesOf(SENTENCES))('%s', (words, expected) => {
  const { command } = readInstruction(words, DAY);
  // No command at all and a command that still carries a question both show as "?". Such a row
  // therefore proves that nothing is ready to be booked, but not which of the two came back or
  // what was asked.
  expect(command && !command.question ? inShort(command) : '?').toBe(expected);
});

// Names on the lists reach the reader through its options. The word "Loan" inside a listed name
// must not turn a payment into a loan, and a listed party must still be readable as an employee or
// a lender when the sentence speaks of salary or qarz.
test('a name on the lists of the business is one thing, and staff may be called as a customer is', () => {
  const names = { parties: ['Easy Loan Services', 'Ali'], goods: [] };
  const read = (words: string) => {
    const { command } = readInstruction(words, { ...DAY, names });
    // Unlike the table above, this does not look at the question of a command. A sentence that
    // gives no command yields null, which fails against the expected text.
    return command && inShort(command);
  };
  // "Loan" here belongs to the name, so this is an ordinary payment. In the next two lines Ali,
  // though listed as a party, is paid a salary and then lends money.
  expect(read('paid Easy Loan Services 5000')).toBe('payment.create Easy Loan Services 5000');
  expect(read("paid Ali's salary 5000")).toBe('expense.create Ali 5000 [salary]');
  expect(read('Ali se 5000 qarz liya')).toBe('liability.journal borrow Ali 5000');
});

/**
 * Prints the set fields of a command in a fixed order, which the expected side of the table has to
 * follow. "gave Ali 900 salary advance, recover 300 a month" becomes "payroll.advance Ali 900
 * +300": operation, name, total, then what is kept back. Signs tell apart figures that would
 * otherwise look alike. Parentheses mark one held in paid instead of total, as in "repay (20000)
 * %2000", where the interest comes on top; with "including 2000 interest" the total is 20000 -
 * 2000 = 18000.
 */
function inShort(command: Command): string {
  const { operation, party_name, total, paid, payment_method, settlement, reference, payroll, liability, lines, date } =
    command;
  // Only the start is tested, so a period without an end would show the missing end as text and
  // fail its row. Without a start, days is empty and is filtered out below.
  const days = payroll?.period_start && `${payroll.period_start}..${payroll.period_end}`;
  // The first name that is not null wins: party, then employee, then the account of the loan. The
  // money's source goes likewise from the most particular field to the bare method, so a named
  // bank hides "bank". A reference equal to the run name is printed once, without "#". A line
  // shows its debit if it has one, otherwise its credit, and a nameless account prints as "null":
  // "[null-500]" means that nobody said where the 500 came from. The filter drops empty parts but
  // keeps the text "0", so "repay 0 %2000" shows its zero.
  return [
    ...[operation, liability?.kind, party_name ?? payroll?.employee_name ?? liability?.account_name],
    ...[paid && `(${paid})`, total, payroll?.installment && `+${payroll.installment}`, date],
    ...[liability?.interest && `%${liability.interest}`, payroll?.run_name, days],
    liability?.source_name ?? payroll?.source ?? settlement?.source_name ?? payment_method ?? settlement?.method,
    reference && reference !== payroll?.run_name && `#${reference}`,
    ...lines.map(
      ({ account_name: name, debit, credit }) => `[${name}${debit ? `+${debit}` : credit ? `-${credit}` : ''}]`,
    ),
  ]
    .filter(Boolean)
    .join(' ');
}
