/*
 * Feeds typed sentences to readInstruction and compares the result with a one-line summary written
 * beside each sentence. Two tables of "sentence => summary" rows supply the first cases, one read
 * without any known names and the other with a short list of parties and goods. The helper shortly
 * calls the reader and hands a finished command to inShort, which prints its fields in a fixed
 * order, or gives "?" when there is nothing to carry out. The last two groups look at the reader's
 * question itself. The cases share one fixed day and copy it where they need another currency or
 * the names, so none depends on the clock or on another case.
 */
import { describe, expect, test } from 'vitest';
import { QV_EXAMPLES } from '../../../public/services/commands/shell-qv-sheet.ts';
import type { Command } from '../../../public/shared/instructions/command.ts';
import { type ReadingDay, readInstruction } from '../../../public/shared/instructions/read-instruction.ts';
import { casesOf } from './sentence-table.ts';

/**
 * Sentences as people write and say them, each with what it must give: the operation, then whom, how much, how and when, and
 * the lines. "?" stands for a question to the person. No sentence may give a wrong party, amount or direction.
 */
const SENTENCES = `
# Money received
received 5000 from Bilal => receipt.create Bilal 5000
Received Rs. 5,000 from Bilal in cash. => receipt.create Bilal 5000 cash
Kindly record that Mr. Bilal Ahmed has paid us Rs. 25,000/- in cash on 15/12/2026. => receipt.create Bilal Ahmed 25000 cash 2026-12-15
bilal paid 5000 => receipt.create Bilal 5000
Bilal paid me 5000 cash => receipt.create Bilal 5000 cash
got 12,500 from Al Noor Traders by bank transfer => receipt.create Al Noor Traders 12500 bank
recieved 5000 from bilal => receipt.create Bilal 5000
received 5k from bilal => receipt.create Bilal 5000
received 5000/- from Bilal => receipt.create Bilal 5000
bilal gave me 5000 yesterday => receipt.create Bilal 5000 2026-12-27
received 5000 from Bilal against invoice 105 => receipt.create Bilal 5000 #105
received 5000 from kamrel for invoice INV-0105 => receipt.create Kamrel 5000 #INV-0105
collected 1,00,000 from Kamrel on 20 december => receipt.create Kamrel 100000 2026-12-20
received 50 lakh from Habib Sugar Mills => receipt.create Habib Sugar Mills 5000000
received 5000 from kamrel for repair => receipt.create Kamrel 5000
please record a receipt of 7,500 from Bilal => receipt.create Bilal 7500
bilal ki taraf se 5000 mile => receipt.create Bilal 5000
bilal se 5000 mile => receipt.create Bilal 5000
bilal se 5000 mil gaye hain => receipt.create Bilal 5000
bilal ne 5000 diye => receipt.create Bilal 5000
bilal ne dhai hazar diye => receipt.create Bilal 2500
kamrel se derh lakh wasool hue bank mein => receipt.create Kamrel 150000 bank
aaj bilal se 5 hazar rupay naqd mile => receipt.create Bilal 5000 cash 2026-12-28
5000 bilal se mile => receipt.create Bilal 5000
bilal se mile 5000 => receipt.create Bilal 5000
received bilal se 5000 cash => receipt.create Bilal 5000 cash
bilal ne 5000 jazzcash kiye => receipt.create Bilal 5000
kal Kamrel se 3500 aaye => receipt.create Kamrel 3500 2026-12-27
بلال سے 5000 ملے => receipt.create بلال 5000
بلال نے ایک ہزار روپے دیے => receipt.create بلال 1000
کامرل سے ڈھائی لاکھ وصول ہوئے۔ => receipt.create کامرل 250000

# Money paid
paid 5000 to Bilal => payment.create Bilal 5000
paid bilal 5000 => payment.create Bilal 5000
I paid Kamrel 1,500 cash => payment.create Kamrel 1500 cash
gave kamrel two thousand => payment.create Kamrel 2000
pay Kamrel 5000 => payment.create Kamrel 5000
payment of 5000 to bilal => payment.create Bilal 5000
sent 25000 to Al Noor Traders online => payment.create Al Noor Traders 25000 bank
transferred 5000 to Bilal => payment.create Bilal 5000
paid Bilal 5000 for cement => payment.create Bilal 5000
paid Al Noor Rs 4500 against bill 22 => payment.create Al Noor 4500 #22
payed 5 thousnd to Bilal => payment.create Bilal 5000
bilal ko 5000 diye => payment.create Bilal 5000
bilal ko 5000 de diye hain => payment.create Bilal 5000
bilal ko 5 hazar do => payment.create Bilal 5000
kamrel ko bank se 20 hazar diye => payment.create Kamrel 20000 bank
kamrel ko 1,00,000 diye => payment.create Kamrel 100000
kamrel ko 5000 jazz cash kiye => payment.create Kamrel 5000
5000 bilal ko diye => payment.create Bilal 5000
bilal ko diye 5000 => payment.create Bilal 5000
bilal ko 5000 cheque diya => payment.create Bilal 5000 bank
supplier kamrel ko 5000 diye => payment.create Kamrel 5000
parson bilal ko 700 diye the => payment.create Bilal 700 2026-12-26
بلال کو 5000 دیے => payment.create بلال 5000
بلال کو پانچ ہزار روپے نقد دیے => payment.create بلال 5000 cash
کامرل کو بینک سے ۲۵۰۰۰ ادا کیے => payment.create کامرل 25000 bank

# Expenses
paid rent 5000 by bank => expense.create 5000 bank [rent]
paid 3000 for electricity from cash => expense.create 3000 cash [electricity]
spent 500 on tea => expense.create 500 [tea]
record expense 500 for stationery => expense.create 500 [stationery]
paid Kamrel 1500 for repairs cash => expense.create 1500 cash [repairs]
paid salaries 1.2 lakh from bank => expense.create 120000 bank [salaries]
shop rent paid 40000 cash => expense.create 40000 cash [shop rent]
petrol 2000 cash => expense.create 2000 cash [petrol]
bijli ka bill 8500 diya => expense.create 8500 [electricity]
chai par 300 kharch hue => expense.create 300 [tea]
kiraya 50 hazar bank se diya => expense.create 50000 bank [rent]
1000 rupay chai ke liye diye => expense.create 1000 [tea]
kamrel ko 1000 rupay chai ke liye naqd se diye => expense.create 1000 cash [tea]
tankhwah 30000 di => expense.create 30000 [salary]
بجلی کا بل 8500 ادا کیا => expense.create 8500 [electricity]
کرایہ 50000 بینک سے دیا => expense.create 50000 bank [rent]
bank charges 350 => bank.charge 350
paid 15000 rent to Ali => expense.create 15000 [rent]
paid 15000 rent to Ali from bank => expense.create 15000 bank [rent]
15000 kiraya ali ko diya => expense.create 15000 [rent]
ali ko kiraye ke 15000 diye => expense.create 15000 [rent]
علی کو کرائے کے 15000 دیے => expense.create 15000 [rent]
بجلی کا بل 8500 جمع کرایا => expense.create 8500 [electricity]

# Between own accounts
deposited 50000 in bank => bank.transfer 50000 [cash-50000] [bank+50000]
deposited 50,000 cash to HBL => bank.transfer 50000 [cash-50000] [hbl+50000]
withdrew 20000 from bank => bank.transfer 20000 [bank-20000] [cash+20000]
transfer 50000 from bank to petty cash => bank.transfer 50000 [bank-50000] [petty cash+50000]
moved 10000 from HBL to Meezan bank => bank.transfer 10000 [hbl-10000] [meezan bank+10000]
cash se bank mein 50000 jama karaye => bank.transfer 50000 [cash-50000] [bank+50000]
bank se 20 hazar nikale => bank.transfer 20000 [bank-20000] [cash+20000]
بینک سے 20000 نکالے => bank.transfer 20000 [bank-20000] [cash+20000]
transfer 5000 from bank to bank => ?

# Sales
sold 5 bags cement to Kamrel for 2500 => sale.create Kamrel 2500 [5 bags cement @500]
sold Kamrel 5 bags of cement for 2500 => sale.create Kamrel 2500 [5 bags cement @500]
sold 5 bags of cement at 500 each to Kamrel on credit => sale.create Kamrel credit [5 bags cement @500]
sold 3 shirts to Bilal @ 1200 cash => sale.create Bilal cash [3 shirts @1200]
sold 2 kg sugar at 150 and 5 kg flour at 120 to bilal cash => sale.create Bilal cash [2 kg sugar @150] [5 kg flour @120]
sold 2 kg sugar and 5 kg flour to bilal => sale.create Bilal [2 kg sugar] [5 kg flour]
sold a laptop to ali for 85,000 => sale.create Ali 85000 [1 laptop @85000]
sold 3 pens to Ali for 100 => sale.create Ali 100 [3 pens]
sold 4 chairs to Ali for 10000, received 4000 cash rest on credit => sale.create Ali 10000 split 4000cash [4 chairs @2500]
total sale today 45000 cash => sale.create 45000 cash 2026-12-28
sale of 5000 to Ahmed cash => sale.create Ahmed 5000 cash
Bilal ne 5 bori cement li 2500 ki => sale.create Bilal 2500 [5 bori cement @500]
kamrel ko 5 bori cement 2500 mein bechi => sale.create Kamrel 2500 [5 bori cement @500]
bilal ko 10 kg cheeni 150 ke hisab se bechi => sale.create Bilal [10 kg cheeni @150]
bilal ko 2 shirt udhaar bechi => sale.create Bilal credit [2 shirt]
بلال کو 5 بوری سیمنٹ 2500 میں بیچی => sale.create بلال 2500 [5 بوری سیمنٹ @500]
sold 5 bags cement 2500 to ali => sale.create Ali 2500 [5 bags cement]
sold 2 bags sugar to Bilal at 100, discount 20 => sale.create Bilal -20 [2 bags sugar @100]
sold 2 bags sugar at 100 with 20 discount cash => sale.create cash -20 [2 bags sugar @100]
Bilal ko 20 discount par 2 bori cheeni bechi => sale.create Bilal -20 [2 bori cheeni]
sold 2 bags sugar to Bilal at 100 with 10% discount => ?
invoice Sana 5000 for consulting => invoice.create Sana [1 consulting @5000]
create an invoice for Sana for website design 25,000 => invoice.create Sana [1 website design @25000]

sold 5 bags to a customer for 500 cash => sale.create 500 cash [5 bags @100]
sold 5 bags sugar to customer cash => sale.create cash [5 bags sugar]
ek customer ko 2 shirt 240 mein bechi cash => sale.create 240 cash [2 shirt @120]
ek gahak ko 2 shirt 240 mein bechi cash => sale.create 240 cash [2 shirt @120]
a customer returned 2 shirts => ?

sold 2 shirts to Bilal for 240, received 140 cash and 100 by bank => sale.create Bilal 240 split 140cash+100bank [2 shirts @120]
bilal ko 2 shirt 240 mein bechi, cash 140 aur bank 100 => sale.create Bilal 240 split 140cash+100bank [2 shirt @120]
bought 2 shirts from Bilal for 240, paid 140 cash and 100 by bank => ?

# Purchases
bought 10 bags sugar from Al Noor at 4000 each => purchase.create Al Noor [10 bags sugar @4000]
purchased 20 kg rice from Ali for Rs 4000 cash => purchase.create Ali 4000 cash [20 kg rice @200]
bought a printer for 25000 from Ali on credit => purchase.create Ali 25000 credit [1 printer @25000]
bought stock worth 50000 from ali => purchase.create Ali 50000
kamrel se 10 bori 5000 mein li => purchase.create Kamrel 5000 [10 bori @500]
kamrel se 10 bori cement 5000 mein udhaar li => purchase.create Kamrel 5000 credit [10 bori cement @500]
kamrel se 10 bori li 5000 ki => purchase.create Kamrel 5000 [10 bori @500]
al noor se 50 kg cheeni kharidi 140 ke hisab se => purchase.create Al Noor [50 kg cheeni @140]
کامرل سے 10 بوری سیمنٹ 5000 میں خریدی => purchase.create کامرل 5000 [10 بوری سیمنٹ @500]

# Journal entries
debit rent 5000 credit cash 5000 => journal.create 5000 [rent+5000] [cash-5000]
debit rent credit cash 5000 => journal.create 5000 [rent+5000] [cash-5000]
journal entry: debit Furniture 20000, credit Bank 20000 => journal.create 20000 [furniture+20000] [bank-20000]
Dr Drawings Cr Cash 3000 => journal.create 3000 [drawings+3000] [cash-3000]
debit rent 5000 credit cash 4000 => ?

# Customers and suppliers
add customer Ahmed Traders => customer.create Ahmed Traders
add new customer Bilal phone 0300-1234567 => customer.create Bilal
new supplier al noor => supplier.create Al Noor
naya customer Kamrel add karo => customer.create Kamrel
نیا گاہک بلال => customer.create بلال
add customer => ?

ek customer ne 500 diye => ?
naye customer ne 500 diye => ?
a customer paid 500 => ?
ek supplier ko 5000 diye => ?
ek naya customer Bilal => customer.create Bilal
add customer Ali 500 diye => ?

# Stock
10 bags cement damaged => inventory.adjust decrease [10 bags cement]
reduce stock of cement by 20 => inventory.adjust decrease [20 cement]
increase sugar stock by 5 => inventory.adjust increase [5 sugar]
stock count sugar 15 => inventory.adjust count [15 sugar]
sugar count 15 => inventory.adjust count [15 sugar]
cheeni ka stock 15 hai => inventory.adjust count [15 cheeni]
counted 50 bags of cement in godown => inventory.adjust count godown> [50 bags cement]
cement ki 5 bori kharab ho gayi => inventory.adjust decrease [5 bori cement]
move 10 bags cement from shop to godown => inventory.transfer transfer shop>godown [10 bags cement]
sent 10 tea from shop to godown => inventory.transfer transfer shop>godown [10 tea]
dukan se godam mein 10 bori cement bheji => inventory.transfer transfer dukan>godam [10 bori cement]

# Questions
show trial balance => report.trial_balance
trial balance as of 30 june 2026 => report.trial_balance as_of=2026-06-30
balance sheet => report.balance_sheet
profit this month => report.profit_loss preset=this_month
is mahine ka munafa => report.profit_loss preset=this_month
profit from 1 july 2026 to 30 september 2026 => report.profit_loss from=2026-07-01 to=2026-09-30
aaj ki sale kitni hui => report.sales preset=today
show tax report for last quarter => report.tax preset=last_quarter
how much does Bilal owe me => report.ledger Bilal
bilal ka khata dikhao => report.ledger Bilal
بلال کا کھاتہ => report.ledger بلال
ledger of Al Noor => report.ledger Al Noor
bilal se kitne paise lene hain => report.ledger Bilal
mujhe bilal se paise lene hain => report.ledger Bilal
paise ali ko dene hain => report.ledger Ali
kiraya ali ko dena hai => ?
دکان کا کرایہ علی کو دینا ہے => ?
bijli ka bill karim traders ko dena hai => ?
bijli company ko dena hai => report.ledger Bijli Company
who owes me money => report.aging type=customer
supplier payables => report.aging type=supplier
stock report => report.inventory

who owes me most => report.aging type=customer
who hasn't paid => report.aging type=customer
sab se zyada udhaar kis ka hai => report.aging type=customer
kis se lena hai => report.aging type=customer
کس سے لینا ہے => report.aging type=customer
kis ko dena hai => report.aging type=supplier

# What is written down for somebody
5 kg cheeni Bilal ke naam => sale.create Bilal credit [5 kg cheeni]
Bilal ke khate mein 5 kg cheeni likh do => sale.create Bilal credit [5 kg cheeni]
بلال کے نام 5 کلو چینی لکھ لو => sale.create بلال credit [5 کلو چینی]
Bilal ke khate mein 500 likh do => sale.create Bilal 500 credit
بلال کے کھاتے میں 500 لکھ دو => sale.create بلال 500 credit
Bilal 500 wasool => receipt.create Bilal 500

# What another page does
run payroll => payroll.run
reconcile bank => bank.reconcile
close period november => period.close
lock FY 2026-27 => period.lock
reverse sale INV-0105 => sale.reverse #INV-0105
return 2 shirts from invoice 105 => sale.return #105 [2 shirts]
Bilal returned 2 bags cement => sale.return Bilal [2 bags cement]
bilal ne 2 bori cement wapis ki => sale.return Bilal [2 bori cement]
بلال نے 2 بوری سیمنٹ واپس کی => sale.return بلال [2 بوری سیمنٹ]
returned 2 bags cement to Al Noor => purchase.return Al Noor [2 bags cement]
al noor ko 2 bori cement wapis ki => purchase.return Al Noor [2 bori cement]
set budget for rent => budget.create
review users and permissions => administration.access

# Asked back
Bilal 5000 => ?
paid bilal => ?
received 5000 => ?
paid 500 and 700 for tea => ?
paid two 500 to Bilal => ?
paid 5,00 to Bilal => ?
paid 5000 for Bilal => ?
paid Bilal's bill 5000 => ?
remind Bilal to pay 5000 => ?
Bilal settled his bill 5000 => receipt.create Bilal 5000
Bank interest 500 => ?
Deposited Bilal's cheque 50000 => ?
ghar ke liye 5000 nikale => journal.create 5000 [drawings+5000] [cash-5000]
bilal ke khate mein 5000 jama karo => ?
Bilal 5000 diye => ?
sold Bilal 5 bags => ?
received 5000 from Bilal and paid 3000 to Kamrel => ?
bilal ko 5000 diye aur kamrel se 3000 liye => ?
Bilal paid Kamrel 5000 => ?
paid 5000 to Bilal or Kamrel => ?
paid 5000 to Bilal and Kamrel => ?
did not pay bilal 5000 => ?
bilal ko 5000 nahi diye => ?
will pay Bilal 5000 tomorrow => ?
kal bilal ko 5000 dene hain => ?
bilal owes me 5000 => ?
paid 500 usd to bilal => ?
1500 nahi 2000 => ?
hello => ?

# All kinds, written before the reader and tried after it
Recd 8000 from Ahmed => receipt.create Ahmed 8000
Ahmed has paid 12,000 by cheque => receipt.create Ahmed 12000 bank
we collected 3 lakh from Siddiqui Brothers yesterday => receipt.create Siddiqui Brothers 300000 2026-12-27
ahmed bhai ne aaj 15 hazar diye => receipt.create Ahmed Bhai 15000 2026-12-28
rashid se paune do lakh mile => receipt.create Rashid 175000
راشد نے کل پچیس ہزار دیے => receipt.create راشد 25000 2026-12-27
Ahmed transferred 20000 to my bank account => receipt.create Ahmed 20000 bank
payment received from Ahmed 6500 => receipt.create Ahmed 6500
paid Rs.7500/- to Siddiqui Brothers through bank => payment.create Siddiqui Brothers 7500 bank
rashid ko sarhe saat hazar naqad diye => payment.create Rashid 7500 cash
Gave Rashid 500 for lunch => expense.create 500 [lunch]
راشد کو ۱۵۰۰ روپے دیے => payment.create راشد 1500
rashid ko 12 hazar ka payment kar diya => payment.create Rashid 12000
paid 45,000 office rent through bank => expense.create 45000 bank [office rent]
internet ka bill 3200 bank se ada kiya => expense.create 3200 bank [internet]
diesel par 4500 lag gaye => expense.create 4500 [diesel]
پٹرول کے 2000 نقد دیے => expense.create 2000 cash [petrol]
put 30000 cash into Meezan Bank => bank.transfer 30000 [cash-30000] [meezan bank+30000]
HBL se 15000 cash nikala => bank.transfer 15000 [hbl-15000] [cash+15000]
sold 12 cartons of juice to Rashid at Rs 850 per carton, cash => sale.create Rashid cash [12 cartons juice @850]
rashid ko 3 carton juice udhar diye 2550 ke => sale.create Rashid 2550 credit [3 carton juice @850]
sold one mobile to Ahmed for 45k => sale.create Ahmed 45000 [1 mobile @45000]
purchase 100 kg wheat from Rashid at 95 per kg on credit => purchase.create Rashid credit [100 kg wheat @95]
rashid se 20 carton juice khareede 16000 mein => purchase.create Rashid 16000 [20 carton juice @800]
Debit Utilities 4,000 Credit HBL 4,000 => journal.create 4000 [utilities+4000] [hbl-4000]
create customer "Ahmed & Sons" => customer.create Ahmed & Sons
rashid naam ka naya supplier banao => supplier.create Rashid
3 cartons juice expired => inventory.adjust decrease [3 cartons juice]
transfer 5 cartons juice from godown to shop => inventory.transfer transfer godown>shop [5 cartons juice]
what is Ahmed's balance => report.ledger Ahmed
pichle mahine ka nafa nuqsan => report.profit_loss preset=last_month
kis kis se paise lene hain => report.aging type=customer
sales last week => report.sales preset=last_week
ahmed se 5000 lene hain => ?
ahmed ko 5000 ya 6000 diye => ?
cancel it => ?
Ahmed paid 5000 and Rashid paid 3000 => ?
maybe paid rashid 4000 => ?
rashid ko paise diye => ?
received 100 dollars from Ahmed => ?

# The owner's own money, and what came or went beside payments
took 5000 from the till for home => journal.create 5000 [drawings+5000] [cash-5000]
bachon ki fees 8000 di => journal.create 8000 [drawings+8000] [cash-8000]
owner invested 100000 cash => journal.create 100000 [cash+100000] [capital-100000]
owner put 50000 capital in cash => journal.create 50000 [cash+50000] [capital-50000]
bank charged 250 => bank.charge 250
bank interest received 412 => bank.interest 412
pani ka bill 900 jama karwaya => expense.create 900 [water]
paid electricity bill 14,500 => expense.create 14500 [electricity]
mazdoor ko 800 diye => expense.create 800 [mazdoor]
ahmed se 5000 wapas liye => receipt.create Ahmed 5000
Ahmed was paid 5000 => payment.create Ahmed 5000
I was paid 5000 by Ahmed => receipt.create Ahmed 5000
paid van insurance 640 by card => expense.create 640 bank [van insurance]
paid tax 5000 => ?

# Days, numbers and references
received 5000 from Ahmed on 3/12 => receipt.create Ahmed 5000 2026-12-03
ahmed ne 5 tareekh ko 5000 diye => receipt.create Ahmed 5000 2026-12-05
ahmed ne mangal ko 5000 diye => receipt.create Ahmed 5000 2026-12-22
received 5000 from Ahmed cheque no 445566 => receipt.create Ahmed 5000 bank #445566
add Ahmed phone 03001234567 => ?

# Goods that come are bought, and part of a price may be paid
received 20 cartons juice from Rashid at 150 on credit => purchase.create Rashid credit [20 cartons juice @150]
received 5000 advance from Rashid => receipt.create Rashid 5000 #On account
sold 2 cartons juice to Rashid, received 500 cash => sale.create Rashid split 500cash [2 cartons juice]
sold half kg tea to Rashid cash => sale.create Rashid cash [0.5 kg tea]

# What one sentence wraps up, and what it must not turn round
bijli aur gas ka bill 16000 => expense.create 16000 [electricity gas]
paid rent and salary 90000 => ?
bank mein se 15000 nikal kar dukan mein dale => ?
20000 bank mein daal diye => bank.transfer 20000 [cash-20000] [bank+20000]
50 hazar bank mein jama karwa diye => bank.transfer 50000 [cash-50000] [bank+50000]
rashid ne 5 carton juice uthaya udhaar => sale.create Rashid credit [5 carton juice]
nadeem ko 5000 tankhwah cash di => expense.create 5000 cash [salary]
office rent for march 60,000 paid by cheque => expense.create 60000 bank [office rent]

# Whose money it is, and which way it went
loan from Rashid 5000 => liability.journal 5000
Rashid returned loan 5000 => ?
Rashid was refunded 700 => customer.refund Rashid 700
Rashid refunded 700 => receipt.create Rashid 700
راشد کو 700 ریفنڈ کیے => customer.refund راشد 700
500 refunded => ?
refund from Rashid 700 => receipt.create Rashid 700
700 refunded by Rashid => receipt.create Rashid 700
repaired mobile for Rashid 700 => ?
received second installment 5000 from Rashid => receipt.create Rashid 5000
electricity refund 500 => ?
500 refunded for sugar => ?
received 5000 from Rashid for rent => ?
rashid se kiraye ke 5000 mile => ?
received 5000 from Rashid as commission => ?
received 5000 from Rashid for rent against invoice 105 => receipt.create Rashid 5000 #105
راشد سے انوائس 105 کے 5000 ملے => receipt.create راشد 5000 #105
Rashid handed over 5000 => receipt.create Rashid 5000
advance from Rashid 5000 => receipt.create Rashid 5000 #On account
rashid ko udhar wapis kiya 5000 => payment.create Rashid 5000
rashid ko maal ke 5000 diye => payment.create Rashid 5000
rashid ko 700 ka maal udhaar diya => sale.create Rashid 700 credit
maal wapis kiya rashid ko 700 => ?
paid 5000 for stock => ?
rashid ne 500 kaat liye => ?
qist di 5000 => ?
rashid ko 5000 ka bill diya => ?
stationery khareedi 500 => expense.create 500 [stationery]
rashid ko 5000 ka maal diya => sale.create Rashid 5000
rashid ne 5000 ka maal diya => purchase.create Rashid 5000
bank ne munafa diya 500 => bank.interest 500
Rashid lent me 5000 => liability.journal 5000
money was transferred 5000 to bank => ?
5000 to charity => expense.create 5000 [charity]
rashid paid 3000 for me => ?
paid rashid back 3000 => payment.create Rashid 3000
rashid's payment made 3000 => payment.create Rashid 3000
got paid 500 by Rashid => receipt.create Rashid 500
rent from Rashid 5000 => ?
paid vat 5000 => ?
cash takings 2300 => sale.create 2300 cash
rashid's payment received 3000 => receipt.create Rashid 3000
راشد کو 5000 کا مال ادھار دیا => sale.create راشد 5000 credit
راشد نے ادھار واپس کیا 5000 => receipt.create راشد 5000
بینک میں 5000 ڈالے => bank.transfer 5000 [cash-5000] [bank+5000]
گھر کے لیے 5000 لیے => journal.create 5000 [drawings+5000] [cash-5000]
fine paid 1500 => expense.create 1500 [fine]
rashid ki payment ki 1500 => payment.create Rashid 1500
main ne dukan se 5000 liye => ?
easypaisa se 5000 nikale => bank.transfer 5000 [easypaisa-5000] [cash+5000]
kiraya paintalis hazar diya => expense.create 45000 [rent]
kiraya pachis hazar diya => expense.create 25000 [rent]
rashid se bais hazar paanch so mile => receipt.create Rashid 22500
bara bazar store ko 5000 diye => payment.create Bara Bazar Store 5000
Friday Traders paid 5000 => receipt.create Friday Traders 5000
friday Rashid paid 5000 => receipt.create Rashid 5000 2026-12-25
5000 from HBL Bank => ?
HBL ne 500 liye => bank.charge 500
HBL deducted 500 sms charges => bank.charge 500

# Amounts that are known in part
paid rent xyz thousand => ?
paid rent thirtyfive thousand => ?
paid rent fourty thousand => expense.create 40000 [rent]
bilal ko do lakh pachas diye => ?
received 1 lakh 20 from bilal => ?
bilal ko do lakh pachas hazar diye => payment.create Bilal 250000

# One account for several payments, and one that is paid from it
paid 5000 to Bilal and 3000 to Akram from Meezan => ?

# Days
paid Bilal 500 on the 5th => payment.create Bilal 500 2026-12-05
on the 5th Bilal paid 500 => receipt.create Bilal 500 2026-12-05
1st ko kiraya 45000 diya => expense.create 45000 2026-12-01 [rent]
pehli tareekh ko kiraya 45000 diya => expense.create 45000 2026-12-01 [rent]
do din pehle bilal ne 500 diye => receipt.create Bilal 500 2026-12-26
this morning bilal paid 500 => receipt.create Bilal 500 2026-12-28
paid electricity 4500 last month => ?
pichle hafte petrol 500 dalwaya => ?
pichle mahine ka bijli ka bill 4500 diya => expense.create 4500 [electricity]
paid Bilal 5th installment 5000 => ?
paid rent 45000 on the first => expense.create 45000 2026-12-01 [rent]
paid Bilal 5000 on the twenty-fifth => payment.create Bilal 5000 2026-12-25
received 5000 from Bilal first december => receipt.create Bilal 5000 2026-12-01
received 5000 from Bilal on the fifth of december => receipt.create Bilal 5000 2026-12-05
bilal se das december ko 5000 mile => receipt.create Bilal 5000 2026-12-10
bilal ko paanch tareekh ko 5000 diye => payment.create Bilal 5000 2026-12-05
یکم دسمبر کو بلال کو 5000 دیے => payment.create بلال 5000 2026-12-01
received 5000 from Bilal last night => receipt.create Bilal 5000 2026-12-27
received 5000 from Bilal mid december => ?
received 5000 from Bilal in november => ?
received 5000 from Bilal a month ago => ?
received 5000 from Bilal next week => ?
paid Bilal 5000 on eid => ?
eid par bilal ko 5000 diye => ?
عید کے بعد بلال کو 5000 دیے => ?
10 bags cement damaged last week => ?
paid rent 45000 on the 5th last month => ?
paid rent 45000 today for last month => expense.create 45000 2026-12-28 [rent]
paid rent for last month 45000 => expense.create 45000 [rent]
paid rent 45000 this month => expense.create 45000 [rent]
paid rent 45000 at the end of last month => ?
received 5000 from Noor this month => ?
is mahine Noor se 5000 mile => ?
subah Noor se 5000 mile => receipt.create Noor 5000 2026-12-28
paid december rent 45000 => expense.create 45000 [december rent]
received 5000 from Eid Garments => receipt.create Eid Garments 5000
paid 5000 to First Choice => payment.create First Choice 5000
received 5000 from Bilal cheque dated 5 january => ?
received 5000 from Bilal cheque dated 5 january 2026 => receipt.create Bilal 5000 bank 2026-01-05

# What isn't paid
petrol 500 on credit => expense.create 500 credit [petrol]
electricity 4500 to be paid => ?
rent 45000 outstanding => ?
rent increased to 50000 => ?
rent is 45000 => ?
petrol price 290 => ?
کرایہ ابھی دینا ہے 45000 => ?
دکان کا کرایہ بڑھ گیا 50000 => ?
paid 5000 to Bilal on credit => ?

# Cups rather than rupees
bilal ko 2 chai di => ?
1 tea to Bilal cash => ?

# The household's is the owner's
paid home rent 30000 => journal.create 30000 [drawings+30000] [cash-30000]
my home electricity 3000 => journal.create 3000 [drawings+3000] [cash-3000]
paid rent of my house 30000 by bank => journal.create 30000 [drawings+30000] [bank-30000]
spent 4000 on groceries for home => journal.create 4000 [drawings+4000] [cash-4000]
apne ghar ka bijli 3000 => journal.create 3000 [drawings+3000] [cash-3000]
گھر کی بجلی کا بل 3000 دیا => journal.create 3000 [drawings+3000] [cash-3000]
paid my personal phone bill 1000 => ?
paid doctor for my mother 3000 => ?
paid warehouse rent 5000 => expense.create 5000 [warehouse rent]
ghar ka fridge becha 15000 => ?
ghar ka kiraya mila 20000 => ?
paid 1500 for house wiring to Noor => payment.create Noor 1500

# Everyday Urdu
مجھے بلال سے پانچ ہزار روپے ملے => receipt.create بلال 5000
بلال کا کتنا ادھار ہے => report.ledger بلال
پٹرول 1500 کا ڈلوایا => expense.create 1500 [petrol]
دو انڈے ٹوٹ گئے => inventory.adjust decrease [2 انڈے]
recieved 4500 form bilal => receipt.create Bilal 4500
bilal ne sirf 500 diye => receipt.create Bilal 500
bilal ko 50 kilo cheeni 140 rupay kilo udhaar di => sale.create Bilal credit [50 kilo cheeni @140]

# Money is no quantity
sold 100 rupees tea cash => ?
sold 100/- sugar cash => ?
sold 1 rs 500 shirt => ?
bought 5000 rupees stock from Rashid => purchase.create Rashid 5000
dhai so gram chai bechi 500 mein => sale.create 500 [250 gram chai @2]
5 کلو چینی خراب ہو گئی => inventory.adjust decrease [5 کلو چینی]
sold 500 rupees 2 shirts => sale.create 500 [2 shirts]
bought rs 500 tea from Rashid cash => ?
100 rupees tea damaged => ?
returned 100 rupees sugar to Rashid => ?
move 500 rupees tea from shop to godown => ?
sold tea rs 100, received 100 cash => ?
سو روپے چائے بیچی نقد => ?
new job for Rashid: 500 rupees oil => ?
sold 100 soap for rs 100 cash => sale.create 100 cash [100 soap @1]
sold 500 rupees 5 kg sugar cash => sale.create 500 cash [5 kg sugar]
bought 5 kg sugar 140/- per kg from Rashid => purchase.create Rashid [5 kg sugar @140]

# Parts of a kilo
aadha pao mirch bechi cash => sale.create cash [0.125 kg mirch]
chaar pao cheeni bechi cash => sale.create cash [1 kg cheeni]
sold 5 kilograms sugar cash => sale.create cash [5 kilograms sugar]
teen pao cheeni bechi cash => sale.create cash [0.75 kg cheeni]
تین پاؤ چینی بیچی نقد => sale.create cash [0.75 kg چینی]
sold 250g sugar cash => sale.create cash [250 g sugar]
sold 1 kg 500 gram sugar cash => sale.create cash [1.5 kg sugar]
sold 1 1/2 kg sugar cash => sale.create cash [1.5 kg sugar]
sold two and a half kg sugar cash => sale.create cash [2.5 kg sugar]
rashid ko sarhe teen kilo cheeni udhaar di => sale.create Rashid credit [3.5 kilo cheeni]
rashid ko sawa kilo cheeni udhaar di => sale.create Rashid credit [1.25 kilo cheeni]
1 1/2 kg sugar damaged => inventory.adjust decrease [1.5 kg sugar]
received 1 1/2 lakh from Rashid => receipt.create Rashid 150000
sold 2 half kg sugar cash => ?
sold 1 3/8 kg sugar cash => ?
sold 1 1/2 sugar cash => ?

# Where it was paid isn't how
spent 500 on tea at the station => expense.create 500 [tea]
received 500 from Usman at the shop => receipt.create Usman 500
Usman paid 500 in hbl => receipt.create Usman 500 bank

# The drawer is the cash, and the owner no supplier
galle se 2000 bank mein dale => bank.transfer 2000 [cash-2000] [bank+2000]
galle se 2000 nikale => ?
withdrew 2000 from till => ?
paid myself 200 => ?
ammi ko 3000 diye => ?
petrol 45 on my own card => ?

# A price that may be another one
sold 3 soap for 30 each and 1 tea for 50 => ?
paid 5.000 to Usman => ?

# Whoever says "him" has to say whom
gave him 2000 => ?
usko 2000 diye => ?
add customer Ali and received 500 from Ali => ?
add customer Bilal, Akram => ?
`;

/** By the names that the business has on its lists. */
const KNOWN = `
paid 1200 easypaisa to Rafiq Transport => payment.create Rafiq Transport 1200
paid Rafiq Transport bill 42000 => payment.create Rafiq Transport 42000
Rafiq Transport ka bill 42000 ada kiya => payment.create Rafiq Transport 42000
Haji Karim ka udhaar 3500 wapas aaya => receipt.create Haji Karim 3500
payment received Haji Karim 7000 => receipt.create Haji Karim 7000
Haji Karim payment received 7000 => receipt.create Haji Karim 7000
paid Haji Karim 5000 for last week's bill => payment.create Haji Karim 5000
Haji Karim paid Rafiq Transport 5000 => ?
received 5000 from Haji Karim for Rafiq Transport => ?
Haji Karim ko 2 Pepsi 1.5L udhaar diya => sale.create Haji Karim credit [2 Pepsi 1.5L]
bill Haji Karim 5 pepsi 1.5l at 180 => invoice.create Haji Karim [5 pepsi 1.5l @180]
cash sale 2300 => sale.create 2300 cash
Haji Karim ka udhaar utar gaya 900 => ?
Haji Karim ka khata clear 3500 => ?
Haji Karim ka bill aaya 5000 => ?
Rafiq Transport ki payment 9000 bank se => ?
Rafiq Transport ko 2500 cash => payment.create Rafiq Transport 2500 cash
Haji Karim 5000 de gaya => receipt.create Haji Karim 5000
Haji Karim 5000 le gaya => payment.create Haji Karim 5000
Haji Karim 5 bori atta le gaya udhaar => sale.create Haji Karim credit [5 bori atta]
sold sugar 5 kg cash => sale.create cash [5 kg sugar]
sold bilal 5 kg cash => ?
AC repair for Haji Karim 3000 => ?
delivery for Haji Karim 500 on credit => ?
correct rent to 40000 => ?
kal wala kiraya 40000 kar do => ?
delete petrol 500 => ?
petrol 500 delete kar do => ?
paid rent 45000 HBL => expense.create 45000 bank [rent]
naya gahak 500 de gaya => ?
aaj ka galla 15000 => ?
petty cash 500 diye => ?
mobile khareeda 30000 => ?
mobile 500 cash => expense.create 500 cash [mobile]
add customer 500 => ?
add customer 786 Traders => customer.create 786 Traders
kisi customer ne 500 diye => ?
koi 500 de gaya => ?
Haji Karim ko 2 sugar odhar diye => sale.create Haji Karim credit [2 sugar]
Haji Karim ko 2 sugar khate pe diye => sale.create Haji Karim credit [2 sugar]
kis ka sab se zyada udhaar hai => report.aging type=customer
mujhe kis ko kitna dena hai => report.aging type=supplier
sold 3 sugar 100 cash 200 easypaisa => sale.create split 100cash+200bank [3 sugar]
HBL bank charges 250 => bank.charge 250 bank
HBL charges 250 => bank.charge 250 bank
kiraya 50000 hai => ?
bijli ka bill 8500 hai => ?
electricity bill came 8500 => ?
kiraya 50000 diya hai => expense.create 50000 [rent]
5000 nikale => ?
took out 5000 => ?
pichle jumme ko Haji Karim ko 2000 diye => payment.create Haji Karim 2000 2026-12-25
پچھلی جمعرات کو Haji Karim کو 2000 دیے => payment.create Haji Karim 2000 2026-12-24
paid 15000 rent to Haji Karim => ?
paid chai 500 => expense.create 500 [tea]
sugar 500 => ?
diesel 500 => ?
bought diesel 500 => ?
paid diesel 500 => expense.create 500 [diesel]
`;

/**
 * The dates expected in the tables are counted from this day, a Monday, so moving it breaks them.
 * "kal" beside a past payment gives 2026-12-27, "parson" gives 2026-12-26, "mangal" goes back to
 * Tuesday 2026-12-22 and "on the 5th" gives 2026-12-05. The currency is why "500 usd" is asked
 * back while "Rs" is taken. The bank check lowers the case first, so the one own bank is
 * recognised in capitals or small letters, and a payment that names it comes out as paid by bank.
 */
const DAY = { today: '2026-12-28', currency: 'PKR', isOwnBank: (name: string) => name.toLowerCase() === 'hbl' };
/**
 * Some of these names are here because they can be misread. "Cash Sale" is listed as a party, yet
 * "cash sale 2300" must still give a cash sale with no party. "Pepsi 1.5L" has a number and a unit
 * in its name, so "2 Pepsi 1.5L" must give a quantity of 2 and leave 1.5L in the name. "Diesel" is
 * listed as goods, so a bare "diesel 500" is asked back, while "paid diesel 500" remains an
 * expense.
 */
const NAMES = { parties: ['Haji Karim', 'Rafiq Transport', 'Cash Sale'], goods: ['Pepsi 1.5L', 'Sugar', 'Diesel'] };

// The two tables are kept apart because the same kind of sentence may give another result once a
// name is known. Rent paid to a person who is on no list is recorded as an expense, but the same
// words with a listed party give "?".
describe('sentences', () => {
  // Each row becomes a test titled with its sentence, so a failure shows the words that were
  // misread. casesOf runs while the tests are collected, before the first of them starts. The rows
  // also fix the arithmetic of spoken amounts: "dhai hazar" is 2.5 × 1000 = 2500, and "paune do
  // lakh" is (2 − 0.25) × 100000 = 175000. Grouping as in "1,00,000" is accepted, whereas "5,00"
  // must be asked back.
  test.each(casesOf(SENTENCES))('%s', (words, expected) => {
    // The comparison is of whole strings, so a field too many fails a case just as a wrong one
    // does. If the reader added a date to "received 5000 from Bilal", the summary would end in
    // that date and no longer match.
    expect(shortly(words, DAY)).toBe(expected);
  });

  // These rows depend on the lists in NAMES and would not all hold without them. A known party
  // lets words be read that are otherwise too thin, as with a transport firm followed by "ko 2500
  // cash", which has no verb and still gives a payment. Knowing a name does not settle everything:
  // a bill that "aaya" or a debt that "utar gaya" is still asked back.
  test.each(casesOf(KNOWN))('%s, of known names', (words, expected) => {
    // The names are added to a copy of DAY. Writing them into DAY itself would let them reach the
    // other tests, where names such as "Diesel" would change what a sentence means.
    expect(shortly(words, { ...DAY, names: NAMES })).toBe(expected);
  });

  // The currency of the book decides which signs and words count as money. A foreign sign must
  // lead to a question and never to an amount in the book's own currency, because the summary has
  // no place that would show the difference.
  test('a book in pounds takes its own sign, and no other money', () => {
    // The currency has to come after the spread, since the later property wins; the other way
    // round, PKR would overwrite it. Today's date and the own-bank check stay as they are in DAY.
    const day = { ...DAY, currency: 'GBP' };
    // Three things are checked at once: the comma is dropped from the thousands, "&" stays within
    // the party's name, and the pence keep their last zero. That zero means the total must arrive
    // as text, because the number 1200.5 would be printed without it.
    expect(shortly('received £1,200.50 from Harris & Sons', day)).toBe('receipt.create Harris & Sons 1200.50');
    // The amount and the party are both clear here, so the euro sign is the only thing that keeps
    // this from being a payment.
    expect(shortly('paid €20 to Harris', day)).toBe('?');
    // The tables above accept "Rs" because their book is in PKR. With only the currency changed,
    // the same word has to be refused, so the reader cannot treat it as a general word for money.
    expect(shortly('paid rs 20 to Harris', day)).toBe('?');
  });

  // Smaller units are turned into the main one and written with as many decimals as the currency
  // has. A Kuwaiti dinar has 1000 fils, so 500 fils is 500 / 1000 = 0.500 with three decimals; a
  // pound has 100 pence, so fifty pence is 50 / 100 = 0.50 with two. Whole amounts such as 5 and
  // 12 gain no decimals. In the last row the payer's name resembles the unit before it and must
  // still be read as a name.
  test.each([
    ['KWD', 'received five hundred fils from Ali', 'Ali 0.500'],
    ['KWD', 'received 5 kuwaiti dinars from Ali', 'Ali 5'],
    ['AED', 'received 12 dhs from Ali', 'Ali 12'],
    ['GBP', 'received fifty pence from Penny', 'Penny 0.50'],
  ])('a book in %s knows its money and its parts: %s', (currency, words, expected) => {
    // The rows hold just the party and the amount, since the operation is the same for the four of
    // them. The whole summary is still compared, so a currency word left behind in the party's
    // name, such as "dinars", would fail here.
    expect(shortly(words, { ...DAY, currency })).toBe(`receipt.create ${expected}`);
  });
});

// The examples are grouped under the keys of QV_EXAMPLES, and flat turns the groups into one list
// with a test for each sentence. Without it, test.each would spread a group over the arguments of
// a single test, and only its first sentence would be read. An example added there is tested here
// without further work, and one that the reader has to ask about fails.
test.each(Object.values(QV_EXAMPLES).flat())('the application proposes "%s", and understands it', (words) => {
  // The sentences are read with DAY alone, so an example has to be clear without the names of
  // customers or goods. The question must be undefined; a null or an empty text would fail as
  // well.
  expect(readInstruction(words, DAY).question).toBeUndefined();
});

/**
 * Joins the reader to the tables: it reads the words on the given day and reduces the outcome to
 * the text that a row expects. The day is a parameter because the callers differ in it, some
 * passing DAY as it stands and others a copy with names or another currency.
 */
function shortly(words: string, day: ReadingDay): string {
  const { command } = readInstruction(words, day);
  // Two outcomes count as "?": no command at all, and a command that carries a question of its
  // own. Both mean that nothing may be recorded yet, which is what the rows are about. The wording
  // of the question is lost here, so a test that cares about it has to call readInstruction
  // directly, as the last one does.
  return command && !command.question ? inShort(command) : '?';
}

/**
 * Prints a command in the notation of the tables. Marks tell the parts apart, because a missing
 * part leaves no gap: "-" stands before a discount, "#" before a reference, ">" between places,
 * "=" within a report filter, and brackets enclose a line. Thus "-20" after "cash" can only be a
 * discount, even where neither a party nor a total precedes it. The marks and their order are
 * shared with every row, so changing one here means changing the tables too.
 */
function inShort(command: Command): string {
  // A field of the command is compared only if it is printed, so a new field that the tables
  // should watch needs a place in the summary. Once it has one, rows whose command fills it will
  // change as well.
  const { operation, party_name, total, payment_method, paid, settlement, date, payment, reference, stock } = command;
  // Commands that move no stock may come without this part, and taking properties from undefined
  // would throw. The empty object makes all three undefined instead, and they are dropped later
  // on.
  const { from_location_name: from, to_location_name: to, mode } = stock ?? {};
  // A document named in the payment goes before the command's own reference, and either is printed
  // in the same way. Rows therefore don't tell where it was stored: an invoice number, a cheque
  // number and the "On account" of an advance all appear after "#".
  const document = payment?.document_reference ?? reference;
  // Filters without a value are left out, so a report that leaves its dates empty prints just its
  // preset. The rest follow the order in which the report object holds them: "from=2026-07-01
  // to=2026-09-30" requires that from was set before to. Presets are compared by name, as in
  // "preset=last_month", and not as the dates they cover.
  const filters = Object.entries(command.report ?? {}).flatMap(([name, value]) => (value ? [`${name}=${value}`] : []));
  // Lines keep the order that the command gives them, and the rows rely on it. A transfer names
  // the account that the money leaves first, as in "[cash-50000] [bank+50000]", while a journal
  // entry has its debit first, as in "[rent+5000] [cash-5000]".
  const lines = command.lines.map((line) => {
    const price = line.unit_price ? ` @${line.unit_price}` : '';
    // Plus marks a debit and minus a credit, whatever kind of account it is. The owner's capital
    // therefore shows a minus when money comes in: "[cash+100000] [capital-100000]". A line with
    // neither amount gets no sign, which is how an expense comes out as plain "[rent]" with its
    // amount in the total.
    const side = line.debit ? `+${line.debit}` : line.credit ? `-${line.credit}` : '';
    // The item name decides the form: with one, the line is goods and shows quantity, name and
    // price; without one, it is an account with its side. The quantity and the account name are
    // printed as they are, so a missing one would appear as the word "undefined" or "null" and
    // fail the row.
    return `[${line.item_name ? `${line.quantity} ${line.item_name}${price}` : `${line.account_name}${side}`}]`;
  });
  // The ">" stays even when just one place is known, so that its side can be seen. A count in the
  // godown prints "godown>", and a move prints "shop>godown". With neither place the value is null
  // and nothing is printed.
  const places = from || to ? `${from ?? ''}>${to ?? ''}` : null;
  // Without a discount the empty value passes through and is dropped below; a template alone would
  // print "-undefined". The minus keeps a discount of 20 from looking like a total.
  const discount = command.discount && `-${command.discount}`;
  // A sale settled in several ways lists its payments in the order given: 140 in cash and 100 by
  // bank become "140cash+100bank". If the command has no payments, the whole chain stops at
  // undefined, which lets the next line fall back on the single amount.
  const parts = command.payments?.map(({ amount, method }) => `${amount}${method}`).join('+');
  // The list of payments wins over the single paid amount, so a command that has both doesn't
  // print the money twice. With only a paid amount, 4000 received in cash on a sale of 10000 gives
  // "4000cash"; if the settlement names no method, the amount stands alone.
  const advance = parts ?? (paid && `${paid}${settlement?.method ?? ''}`);
  return [
    operation,
    party_name,
    total,
    mode,
    payment_method,
    advance,
    discount,
    date,
    document && `#${document}`,
    places,
  ]
    .concat(filters, lines)
    .filter(Boolean)
    .join(' ');
}

// Here the number is the price and the quantity is missing: 100 is rupees and not a hundred units
// of tea. The tables can only show that such a sentence is asked back, so these cases also check
// that the right thing is asked. They cover English and Urdu, with and without a named buyer, and
// the last has no word for money at all, only "100 ki".
test.each([
  'sold 100 rupees tea',
  '100 rupay ki cheeni bechi',
  'Noor ko 100 rupay ki cheeni udhaar di',
  'Noor ko 100 ki chai udhaar di',
])('how much it was is asked, not who paid whom: %s', (words) => {
  // Only this part of the question is fixed, so the text around it may change without breaking the
  // test. A reading that asks nothing fails too, because then there is no text to search.
  expect(readInstruction(words, DAY).question).toContain('Say how much it was');
});
