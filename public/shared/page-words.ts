/*
 * Holds search words for pages of the menu and matches typed text against a list of anything that
 * has names. `meantBy` doesn't read `PAGE_WORDS` itself: the caller hands in the entries and a
 * function that gives each one's names as a single string. Typed text and names pass through
 * `normalizeSearch`, then a phrase search runs, and only when that finds nothing are the remaining
 * words counted one by one. `AROUND` keeps filler words out of that count. Nothing is stored
 * between calls, and the order of the caller's list decides between equal hits.
 */
import type { PageId } from './pages.ts';
import { normalizeSearch } from './search-text.ts';

/**
 * What people call a page every day, in English, Roman Urdu and Urdu, beside the names that the menu shows. The searches of
 * the menu and of the top bar find it by these, whatever language the screen speaks.
 */
export const PAGE_WORDS: Readonly<Partial<Record<PageId, string>>> = {
  dashboard: 'home today sales aaj ki sale ہوم آج کی فروخت aaj kitni bikri آج کتنی بکری',
  actions: 'to do reminders kaam kya karna hai کرنے کے کام',
  reports:
    'report hisab رپورٹ حساب best selling items sales tax expense report zyada bikne wala زیادہ بکنے والا ٹیکس سب سے زیادہ بکنے والا dish item profit earns most ڈش سب سے زیادہ کماتی کمائی نفع',
  profitloss:
    'earned income munafa nuqsan kamai nafa منافع نقصان کمائی what did i earn profit loss kitna kamaya bachat faida کتنا کمایا فائدہ بچت',
  financialreports:
    'accounts hisab kitab مالی گوشوارے حساب کتاب profit loss munafa nuqsan earned منافع نقصان accountant package',
  trialbalance: 'aazmaishi meezan آزمائشی میزان',
  balancesheet: 'assets liabilities asasay بیلنس شیٹ اثاثے',
  generalledger: 'khata ledger لیجر',
  taxcash:
    'tax to pay gst sales tax vat return nakad ٹیکس نقد tax return fbr mehsool ٹیکس ریٹرن محصول سیلز ٹیکس owe pay hmrc quarter',
  agingreports: 'overdue old debts purana udhaar پرانا ادھار',
  detailedreports:
    'پر کتنا کمایا earn سب سے زیادہ کیا بکا sales by product item profit kis cheez par munafa آئٹم کی فروخت best selling top products sabse zyada bikne wali cheez سب سے زیادہ بکنے والی چیز زیادہ بکنے والا dish earns most ڈش سب سے زیادہ کماتی کمائی kaun si dish sabse zyada kamati',
  boardpack: 'monthly report mahana report ماہانہ رپورٹ',
  'workspace-voice': 'speak bolein بولیں آواز',
  'workspace-ai': 'ask question poochein پوچھیں',
  pos: 'till counter checkout dukan kaunter کاؤنٹر دکان',
  salesnew: 'sell bill invoice bechna farokht nayi sale فروخت بیچنا نئی فروخت',
  invoices:
    'sold bills farokht ke bill bikri فروخت کے بل بکری print bill invoice number رسید mistake wrong undo ghalti غلطی غلط',
  invoicing: 'drafts service invoice بل رسید',
  salesorders: 'delivery challan order آرڈر sold sales bikri farokht بکری فروخت print bill',
  customerorders: 'customer order gahak ka order گاہک کا آرڈر',
  recurringbilling: 'monthly invoice subscription mahana bill ماہانہ بل retainer',
  customers:
    'buyers gahak گاہک who owes me udhaar baqaya lena hai bad debt ادھار بقایا لینا ہے add new customer naya نیا client money',
  parties:
    'credit balance udhaar udhar khata ادھار کھاتہ who owes me کس سے لینا ہے quotation quote کوٹیشن estimate takhmina تخمینہ',
  debtors:
    'who owes me receivable lena hai udhaar udhar لینا ہے ادھار kis se paise lene hain کس سے پیسے لینے ہیں money',
  collections:
    'نہیں دیے unpaid bills overdue not paid due paid for meals on account wasooli baqaya udhaar udhar وصولی بقایا ادھار who owes me paise lene hain پیسے لینے ہیں کھانے کے پیسے نہیں دیے دئیے unpaid invoices money client reminder remind',
  returns: 'approve approval manzoori منظوری refund credit note wapsi واپسی exchange money back maal wapas مال واپس',
  restauranttables: 'dine seats mez میز',
  restaurantmenu: 'food dishes khana کھانا مینو',
  restaurantorders: 'waiter food order khane ka order کھانے کا آرڈر',
  restaurantkitchen: 'cook bawarchi khana باورچی خانہ کچن',
  services: 'work rates khidmat خدمات',
  servicejobs: 'repair task kaam کام مرمت',
  appointments: 'booking calendar waqt وقت بکنگ',
  projects:
    'time hours timesheet mansooba منصوبہ worked unbilled profit earn bring brought client contractor construction site theka ٹھیکہ progress bill',
  workshop: 'garage repair job gari marammat گاڑی مرمت ورکشاپ',
  workshopassets: 'cars gari گاڑی',
  rentalcontracts: 'rent lease kiraya کرایہ tenant kirayedar کرایہ دار deposit zamanat ضمانت',
  rentalassets: 'rent property kiraya کرایہ',
  bills: 'bought supplier invoice kharidari bill خریداری کے بل',
  purchases: 'buy order stock kharidari خریداری',
  billsserver: 'service bill expense bill سپلائر بل subcontractor thekedar ٹھیکیدار',
  suppliers:
    'vendor dealer سپلائر who do i owe who do we owe dena hai paise dene hain دینا ہے پیسے دینے ہیں add new supplier pay naya نیا',
  creditors: 'i owe payable dena hai دینا ہے who do i owe who do we owe paise dene hain پیسے دینے ہیں',
  payables: 'pay supplier owe dena hai adaigi دینا ہے ادائیگی',
  payments: 'receipt paid received adaigi ادائیگی رسید cheque advance چیک ایڈوانس mistake wrong undo ghalti غلطی غلط',
  stock:
    'left remaining bacha بچا بچی بچے goods products prices inventory stock left how much left maal مال اسٹاک maal kitna bacha stock kitna hai item rate کتنا مال بچا add new item change price naya maal نیا مال cost of one unit cost per item stock value worth lagat ek ki lagat لاگت ایک کی لاگت مالیت',
  inventoryregister:
    'goods price list import categories maal qeemat مال قیمت stock products barcode اسٹاک add new item change price naya maal نیا مال',
  grn: 'delivery came in maal aya مال آیا',
  gdn: 'sent out maal gaya مال گیا',
  lowstock:
    'running out short khatam kam maal کم مال ختم raw material runs out run out next week finish khatam hone wala ختم ہونے والا',
  reorder: 'order again dobara order دوبارہ آرڈر',
  stockadj:
    'count damage loss stock take ginti گنتی نقصان expired goods write off waste wastage throw away thrown phenka پھینکا پھینک broken stolen theft kharab zaya miad guzra maal toota chori stock ginti ضائع خراب ٹوٹا چوری میعاد ختم اسٹاک کی گنتی مال کی گنتی',
  transfers: 'warehouse branch godown move گودام منتقلی',
  mfg: 'production recipe factory karkhana کارخانہ پیداوار bom bill of materials scrap order nuskha production cost raw material ingredients work in progress khaam maal خام مال پیداواری لاگت مزدوری',
  wip: 'production in process zer e tayyari زیر تیاری work in progress',
  cashbook: 'money bank balance paisa naqdi نقدی پیسہ بینک cash in hand کیش galla گلہ گلا drawer',
  cashregisters:
    'close day din band دن بند کریں bank account movement drawer short galla گلہ بینک اکاؤنٹ cash count cash short till short naqdi ginti paise kam galla kam نقدی کی گنتی پیسے کم گلہ گلا کم کیش کم کیش کی گنتی',
  recon: 'reconcile match bank statement cash short milan بینک ملان cash count paise kam پیسے کم cheque چیک',
  coa: 'account heads khatay کھاتوں کی فہرست',
  accountsregister: 'account heads edit khatay کھاتے',
  journal:
    'accrual accrued adjustment prepaid entry voucher indraj اندراج loan qarz owner drawings withdraw capital قرض سرمایہ retention',
  journalvoucher:
    'accrual accrued adjustment prepaid general journal entry indraj اندراج loan qarz drawings capital قرض سرمایہ',
  ledger: 'account statement khata کھاتہ لیجر',
  expenses:
    'bill spent rent electricity costs kharcha kiraya bijli خرچہ کرایہ بجلی petrol fuel phone gas chai dukan ka kiraya پیٹرول گیس چائے دکان کا کرایہ travel mileage train software subscription card wages dihari دیہاڑی',
  recurringexpenses: 'monthly rent mahana kharcha ماہانہ خرچہ subscription direct debit',
  recurring: 'schedule repeat بار بار',
  budgets: 'spending limit بجٹ',
  assets: 'equipment machine machines worth depreciation مشین اثاثے laptop computer',
  assetsregister: 'equipment machine machines worth depreciation oven مشین اثاثے گھسائی laptop computer',
  payroll: 'salary wages staff helper naukar nokar نوکر tankhwah تنخواہ ملازم pay staff advance mulazim مزدوری ایڈوانس',
  payrollops:
    'salary پیشگی wages pay overtime attendance leave advance raise payslip tankhwah hazri تنخواہ حاضری اوور ٹائم staff mazdoori مزدوری ملازم absent worker bonus deduction ghair hazir غیر حاضر کٹوتی',
  consolidation: 'group companies گروپ',
  pharmacylots: 'medicine batch dawai دوائی بیچ',
  pharmacyexpiry: 'medicine expired dawai miad میعاد دوائی expiry date میعاد ختم',
  settings:
    'import csv excel customer list language urdu english zaban اردو انگریزی logo business type setting compliance privacy gdpr companies house annual accounts corporation tax ترتیبات زبان',
  setup:
    'start opening balance shuru شروع opening stock purana hisab پرانا حساب ابتدائی بقایا ابتدائی مال ibtidai baqaya',
  systemsettings: 'profile logo address tax dukan ka naam دکان کا نام tax rate ٹیکس کی شرح',
  sync: 'upload backup save copy بیک اپ pin code lock taala پن کوڈ تالا لاک',
  offlinedownload: 'without internet بغیر انٹرنیٹ',
  conflicts: 'two versions فرق',
  audit: 'who changed history kis ne badla کس نے بدلا',
  users:
    'staff employee cashier account helper naukar nokar نوکر mulazim password عملہ ملازم new cashier add worker naya mulazim نیا ملازم change password پاس ورڈ',
  controls: 'close month end period unlock reopen discount limit mahina band مہینہ بند رعایت lock',
  integrations: 'api webhook connect',
  capabilities:
    'salary payroll depreciation assets equipment recipe nuskha نسخہ ترکیب machine مشین اثاثے گھسائی production tankhwah تنخواہ restaurant kitchen khana pharmacy medicine dawai دوائی workshop rental trade features business type karobar کاروبار rent wages کرایہ',
};

/** What people type around the thing that they look for. */
const AROUND = new Set(
  (
    'a an and are all can do does did for from get has have how i in is it me much many my of on see show the this to was ' +
    'we what where which who why his her their t hasn haven since last today month year ' +
    'january february march april june july august september october november december ' +
    'aaj batao dikhao kyun par hai hain hua hui is ka kahan karna kaun ki kis kitna kitni kitne ko kya mahine maine meri mera mujhe ne ' +
    'سی سا آج اس بتاؤ دکھاؤ سے کل پر کا کس کہاں کیوں کو کون کی کے کیا کرنا کتنا کتنی کتنے مجھے مہینے میرا میری میں نے ہوا ہوئی ہے ہیں'
  )
    .split(' ')
    .map(normalizeSearch),
);

/**
 * Cuts text into runs of letters and digits in any script; the `u` flag is what makes `\p{L}` and
 * `\p{N}` work. `match` gives null when there is no such run, hence the empty list. An apostrophe
 * that is still there after `normalizeSearch` splits a word, which is why `AROUND` lists `hasn`,
 * `haven` and `t`. Its entries go through `normalizeSearch` as well, so that they compare equal to
 * the words cut here.
 */
const wordsIn = (text: string) => normalizeSearch(text).match(/[\p{L}\p{N}]+/gu) ?? [];

/**
 * Finds what fits a typed text: first names that contain it as it stands, whole words before parts of words. If there are none,
 * those with all of its words in any order, or else the few with most of them.
 */
export function meantBy<T>(typed: string, all: readonly T[], namesOf: (one: T) => string): readonly T[] {
  // Names are normalized in the same way before each comparison below. Comparing a raw string on
  // either side would lose hits that differ only in what `normalizeSearch` evens out.
  const text = normalizeSearch(typed);
  // Every string includes the empty string, so without this return a blank search would give back
  // the whole list.
  if (!text) return [];
  // Gives 1 or 0, so that the sort can subtract. The spaces around both strings let a word at the
  // very start or end of the names count as whole: `rent` is whole in `rent lease`, but not in
  // `current rate`. Only spaces count as borders here, so a word with punctuation against it is
  // treated as part of a longer one.
  const isWhole = (one: T) => Number(` ${normalizeSearch(namesOf(one))} `.includes(` ${text} `));
  // The typed text has to stand in the names in one piece, with its words in the same order,
  // though it may begin or end inside a word. The order of words within a `PAGE_WORDS` string
  // therefore matters: `cash count` is found there only where the two are neighbours. The sort is
  // stable, so entries with the same rank stay in the order of `all`.
  const exact = all
    .filter((one) => normalizeSearch(namesOf(one)).includes(text))
    .toSorted((one, other) => isWhole(other) - isWhole(one));
  // Filler is dropped only for the word count; the phrase search above has used the full text.
  // `what did i earn on rice` leaves `earn` and `rice`.
  const asked = wordsIn(text).filter((word) => !AROUND.has(word));
  // A single phrase hit is enough to skip the word count, and the two kinds of result are not
  // mixed. Text made of filler alone, such as `what is my`, also ends here, with an empty list
  // unless it stood in some names as typed.
  if (exact.length > 0 || asked.length === 0) return exact;
  // Each `count` lies between 0 and `asked.length`. A word typed twice counts twice on both sides,
  // so a full match still equals `asked.length`.
  const held = all.map((one) => {
    // Cut once for each entry, before the loop over the asked words.
    const names = wordsIn(namesOf(one));
    // A typed word may be the beginning of a name, but not the other way round: `earn` finds
    // `earned`, while `earned` doesn't find `earn`.
    return { one, count: asked.filter((word) => names.some((name) => name.startsWith(word))).length };
  });
  // A question names things of the business, too: "what did I earn on rice".
  const most = Math.max(1, ...held.map(({ count }) => count));
  // Because `most` is at least 1, entries without any hit drop out here. If it could be 0, a short
  // list in which nothing fits would come back whole.
  const found = held.filter(({ count }) => count === most).map(({ one }) => one);
  // When the best entries hold all asked words, they are returned however many there are; a
  // partial match counts only up to `FEW`. With `earn` and `rice` against the strings of
  // `PAGE_WORDS` alone, five have a word that begins with `earn` and none has one for `rice`. So
  // `most` is 1 of 2, and the five just pass; a sixth page with such a word would turn the answer
  // into an empty list. Keep this in mind when adding common words to more pages.
  return most === asked.length || found.length <= FEW ? found : [];
}

/** How many pages may answer a part of what was asked: more than these are no answer. */
const FEW = 5;
