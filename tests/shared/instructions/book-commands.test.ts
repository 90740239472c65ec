/*
 * Reads whole sentences in English, Roman Urdu and Urdu and compares the command they lead to with
 * a short text. The table holds sentence and expected text, readInstruction makes the command for
 * a fixed day and a fixed set of names, and inShort writes it in the table's notation. Close
 * neighbours are put together on purpose: a freezer that lasts five years is an asset, while the
 * same freezer without a life is an ordinary purchase. When a sentence leaves something open, the
 * right result is a question and not a guess.
 */
import { expect, test } from 'vitest';
import type { Command } from '../../../public/shared/instructions/command.ts';
import { readInstruction } from '../../../public/shared/instructions/read-instruction.ts';
import { casesOf } from './sentence-table.ts';

/**
 * Sentences about assets, budgets, opening balances and what was paid ahead: the operation, then whom, how much and when, and
 * what the operation has of its own. "?" is a question to the person. The business has a Haier fridge, a
 * Suzuki van and a shop counter.
 */
const SENTENCES = `
# Bought for the business itself: it has a life, or is called an asset
bought a freezer for 85000 from cash, lasts 5 years => asset.acquire 85000 Freezer 60 months, cash
freezer 85,000 ka liya 5 saal chalega => asset.acquire 85000 Freezer 60 months
فریزر 85000 کا لیا 5 سال چلے گا => asset.acquire 85000 فریزر 60 months
dukan ke liye AC 1.2 lakh ka khareeda, 7 saal chalega => asset.acquire 120000 AC 84 months
purchased 2 laptops for 300000 by cheque, will last 3 years => asset.acquire 300000 2 Laptops 36 months, bank
Bought freezer for Rs 85,000 from Meezan bank. It will last 5 years. => asset.acquire 85000 Freezer 60 months, meezan bank
generator 2 lakh ka bank se khareeda jo 10 saal chalega => asset.acquire 200000 Generator 120 months, bank
85000 ka freezer bank se liya 5 saal chalega => asset.acquire 85000 Freezer 60 months, bank
HBL se 85000 ka freezer liya 5 saal chalega => asset.acquire 85000 Freezer 60 months, hbl
bought delivery van 1200000 by bank as fixed asset => asset.acquire 1200000 Delivery Van, bank
bought a freezer from Ali Electronics on credit for 85000, lasts 5 years => asset.credit Ali Electronics 85000 Freezer 60 months
Dawlance se freezer 85000 ka udhaar liya 8 saal chalega => asset.credit Dawlance 85000 Freezer 96 months
Dawlance se freezer 85000 ka liya 8 saal chalega => ?
bought a freezer for 85000 and a fan for 5000, lasts 5 years => ?
maybe bought a freezer for 85000, lasts 5 years => ?

# … and for sale, or by somebody else
bought a freezer for 85000 from cash => purchase.create 85000
bought a printer for 25000 from Ali on credit => purchase.create Ali 25000
bought 5 bags cement from Asset Traders for 5000 cash => purchase.create Asset Traders 5000
Bilal ne freezer 85000 ka liya 5 saal chalega => ?
sold Bilal a freezer for 85000, lasts 5 years => ?

# The register
register asset freezer 85000 life 5 years => asset.create 85000 Freezer 60 months
naya asset freezer 85000 5 saal => asset.create 85000 Freezer 60 months
add fixed asset van 1200000 life 60 months residual value 100000 => asset.create 1200000 Van 60 months, residual 100000
register fixed asset freezer 85000 bought on 1 july 2026 life 5 years => asset.create 85000 2026-07-01 Freezer 60 months
depreciation for november => asset.depreciate 2026-11-30
نومبر کی فرسودگی => asset.depreciate 2026-11-30
pichle mahine ki depreciation => asset.depreciate 2026-11-30
run depreciation => asset.depreciate
record depreciation of van for oct => asset.depreciate 2026-10-31 Van
depreciation 5000 for november => ?

# Sold and thrown away
sold old fridge for 12000 => asset.dispose 12000 Fridge
purani van 450000 ki bik gayi bank mein => asset.dispose 450000 Van, bank
write off asset printer => asset.dispose 0 Printer
sold van to Ali for 450000 => ?
sold old fridge for 12000 on credit => ?
sold old freezer for 12000 => ?
sold 5 bags fridge salt for 12000 => sale.create 12000
shop sold 45000 cash => sale.create 45000
scrap sold 3000 => ?
sold old shop counter 5000 => asset.dispose 5000 Shop Counter
sold 5 bags cement to Asset Traders for 5000 cash => sale.create Asset Traders 5000
paid 3000 for van repair => expense.create 3000 [van repair]

# What may be spent
budget for rent 50000 a month => budget.create 50000 rent
rent ka budget 50 hazar mahana => budget.create 50000 rent
کرایہ کا بجٹ 50000 => budget.create 50000 rent
set budget for petrol 20000 for january => budget.create 20000 petrol 2027-01
agle mahine ka bijli ka budget 15000 => budget.create 15000 electricity 2027-01
rent budget ko 60000 kar do => budget.create 60000 rent
budget for rent 600000 a year => ?
approve january budget => budget.activate 2027-01
warn me at 90% of the budget => budget.controls warn 90%
copy december budget to january => budget.revise 2026-12 > 2027-01
paid 5000 for budget hotel => ?

# What was there when the book began
opening balance cash 25000 => opening.account 25000 cash
opening balance capital 5 lakh on 1 july 2026 => opening.account 500000 2026-07-01 Capital
shuru mein cash 25000 tha => ?
had 25000 cash when I started => opening.account 25000 cash
پہلے سے بینک میں 2 لاکھ تھے => opening.bank 200000 [bank]
opening balance of Meezan bank 200000 => opening.bank 200000 [meezan bank]
Bilal owed me 12000 when I started => opening.party Bilal 12000 debit
Bilal owes me 12000 from before => opening.party Bilal 12000 debit
Bilal se pehle ke 12000 lene hain => opening.party Bilal 12000 debit
بلال سے پہلے کے 12000 لینے تھے => opening.party بلال 12000 debit
owed Al Noor 50000 when I started => opening.party Al Noor 50000 credit
I owed Al Noor 50000 when I started => opening.party Al Noor 50000 credit
jab kaam shuru kiya to Al Noor ko 50000 dene the => opening.party Al Noor 50000 credit
supplier Al Noor opening balance 50000 => opening.party Al Noor 50000 credit
opening stock 20 rice at 60 => inventory.opening
received 5000 from Bilal against opening balance => receipt.create Bilal 5000
Bilal ke 12000 pehle se baqi the => ?
opening cash 25000 => ?
opening balance cash 25000 and bank 200000 => ?
pehle se 5 bori cement thi => ?
Bilal owes me 5000 => ?
When I started Bilal paid 5000 => ?
paid 5000 to Bilal from before => ?
recognise rent 5000 => ?
Bilal ko 5000 dene hain => ?

# Paid ahead, and now a cost
recognize 1000 prepaid rent => expense.recognize 1000 [rent]
prepaid insurance mein se 2500 november ka kharcha => expense.recognize 2500 2026-11-30 [insurance]
recognize 1000 prepaid rent monthly for 12 months => expense.schedule 1000 [rent]
recognize 12000 prepaid rent for 12 months => ?
paid rent 900 advance => ?
`;

/**
 * The results depend on these values. Late December makes november the month just past, booked on
 * its last day, 2026-11-30, while a budget for january belongs to 2027-01. The asset names decide
 * what can be sold as an asset: "sold old fridge" finds the Haier fridge, but "sold old freezer"
 * matches nothing and becomes a question. Parties are empty, so a name like Bilal has to be
 * recognised from the sentence alone. Changing the day or a name here changes what many rows
 * expect.
 */
const DAY = {
  today: '2026-12-28',
  currency: 'PKR',
  names: { parties: [], goods: [], assets: ['haier fridge', 'suzuki van', 'shop counter'] },
};

// Each sentence is a test of its own and serves as its title, so a failure shows at once which
// wording was misread.
test.each(casesOf(SENTENCES))('%s', (words, expected) => {
  const { command } = readInstruction(words, DAY);
  // No command at all and a command that still has a question both come out as "?". A row with "?"
  // therefore proves that nothing would be booked without asking, but not which question is put.
  expect(command && !command.question ? inShort(command) : '?').toBe(expected);
});

/**
 * Only the fields named here are compared. Quantities and prices of goods are not among them,
 * which is why the opening stock of 20 rice at 60 appears as inventory.opening and nothing more. A
 * new field has to be added here before the table can check it.
 */
function inShort({ operation, party_name, total, date, asset, administration, lines }: Command): string {
  // Commands that concern no asset, or have no administration part, fall back to an empty object;
  // taking fields out of a missing one would throw.
  const { name, useful_life_months: life, residual, source_name: source } = asset ?? {};
  const { account_name, side, month, target_month, control_mode, warn_percent } = administration ?? {};
  // Name and life form one piece, and the pieces are joined by commas later. A van of 60 months
  // with a residual value gives "Van 60 months, residual 100000", and a freezer paid from the bank
  // "Freezer 60 months, bank".
  const own = [
    [name, life && `${life} months`].filter(Boolean).join(' '),
    residual && `residual ${residual}`,
    source,
  ].filter(Boolean);
  // The order of the parts is the notation of the table, so moving one breaks the expected texts.
  // Empty parts are dropped, which keeps double spaces out. A total of zero must survive that: the
  // written-off printer expects "asset.dispose 0 Printer", which works because the total is the
  // text '0' and not the number.
  return [
    ...[operation, party_name, total, date, own.join(', '), account_name, side, month],
    ...[target_month && `> ${target_month}`, control_mode, warn_percent && `${warn_percent}%`],
    ...lines.map(({ account_name: said }) => said && `[${said}]`),
  ]
    .filter(Boolean)
    .join(' ');
}
