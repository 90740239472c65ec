/** The little books of the home page: what happens in its shop, and the words for it. The build draws their first day. */

export type Account = 'cash' | 'khata' | 'stock' | 'payable' | 'capital' | 'sales' | 'cogs';
/**
 * Each kind is also a `data-demo` value that a control on the page carries, so both must be
 * renamed together.
 */
export type DemoEvent = 'cash' | 'credit' | 'receipt' | 'purchase' | 'pay';
type Side = 'debit' | 'credit';
/**
 * The side gives the direction, so the amount has no sign: goods worth 800 that leave the stock
 * are a credit of 800, not a debit of -800.
 */
export type Line = readonly [side: Side, account: Account, amount: number];

/** In the order of the trial balance, each with the side on which it grows. */
export const ACCOUNTS: readonly (readonly [account: Account, side: Side])[] = [
  ['cash', 'debit'],
  ['khata', 'debit'],
  ['stock', 'debit'],
  ['payable', 'credit'],
  ['capital', 'credit'],
  ['sales', 'credit'],
  ['cogs', 'debit'],
];

/**
 * Both sides come to 25,000: cash and stock on the debit side, capital on the credit side.
 * `openingLines` takes its amounts from here, but `openingStatus` spells them out in each
 * language, so a change here needs new texts there. The demo works on a copy, which lets a reset
 * come back to these figures.
 */
export const OPENING: Readonly<Record<Account, number>> = {
  cash: 5_000,
  khata: 0,
  stock: 20_000,
  payable: 0,
  capital: 25_000,
  sales: 0,
  cogs: 0,
};

/**
 * The debits and credits of `lines` must add up to the same sum, because posting applies them one
 * by one and doesn't compare the sides.
 */
interface Happening {
  readonly lines: readonly Line[];
  /** What must be there first: goods, money, or a debt of that size. */
  readonly needs: readonly (readonly [account: Short, amount: number])[];
}

/**
 * The accounts that an event may find too low. Each has its own text in `refused`, so a further
 * name needs words in both languages.
 */
type Short = 'stock' | 'khata' | 'payable' | 'cash';

/**
 * Two balanced pairs in one entry: the price goes to sales, and the cost leaves the stock. With
 * 1,200 and 800 each side comes to 2,000, and the gross profit grows by 400. Only the cost has to
 * be there beforehand, since the stock is kept at cost and not at its selling price.
 */
const sale = (paidInto: Account, price: number, cost: number): Happening => ({
  lines: [
    ['debit', paidInto, price],
    ['credit', 'sales', price],
    ['debit', 'cogs', cost],
    ['credit', 'stock', cost],
  ],
  needs: [['stock', cost]],
});

/**
 * Debits `to` and credits `from`, whatever that does to their balances: paying a supplier debits
 * `payable`, which lowers the debt. Each account in `needs` must hold the whole amount.
 */
const move = (amount: number, to: Account, from: Account, ...needs: readonly Short[]): Happening => ({
  lines: [
    ['debit', to, amount],
    ['credit', from, amount],
  ],
  needs: needs.map((account) => [account, amount]),
});

/**
 * The order of the needs decides which refusal is shown: `pay` names the debt first, so on the
 * opening books it is refused for owing nothing, although the cash would do. One credit sale
 * leaves 2,500 in `khata`: two receipts of 1,000 pass, and a third is refused with 500 left.
 * `purchase` needs nothing, because it creates the debt itself.
 */
export const EVENTS: Readonly<Record<DemoEvent, Happening>> = {
  cash: sale('cash', 1_200, 800),
  credit: sale('khata', 2_500, 1_600),
  receipt: move(1_000, 'cash', 'khata', 'khata'),
  purchase: move(6_000, 'stock', 'payable'),
  pay: move(3_000, 'payable', 'cash', 'payable', 'cash'),
};

const rupees = new Intl.NumberFormat('en-PK', { maximumFractionDigits: 0 });
/**
 * Gives whole rupees without a currency sign; the caller puts "Rs" in front where it is wanted.
 */
export const amountOf = (amount: number) => rupees.format(amount);

export interface DemoWords {
  /** An explanation in parentheses is left out of entries. */
  readonly accounts: Readonly<Record<Account, string>>;
  readonly events: Readonly<Record<DemoEvent, string>>;
  readonly refused: Readonly<Record<Short, string>>;
  readonly opening: string;
  readonly openingStatus: string;
  /**
   * A fixed text, true only as long as the lines of every event balance.
   */
  readonly balanced: string;
  readonly online: string;
  readonly offline: string;
  readonly synced: string;
  readonly selling: string;
  readonly waiting: string;
  /**
   * A function and not a pattern, because the languages put side, account and amount in a
   * different order.
   */
  line(side: Side, account: string, amount: string): string;
  posted(event: string, debits: string, credits: string): string;
  readonly savedHere: string;
  uploaded(entries: number): string;
  readonly nothingWaited: string;
  readonly switchedOff: string;
}

export const WORDS: Readonly<Record<'en' | 'ur', DemoWords>> = {
  en: {
    accounts: {
      cash: 'Cash',
      khata: 'Khata (customers owe)',
      stock: 'Inventory',
      payable: 'Suppliers (payable)',
      capital: "Owner's capital",
      sales: 'Sales',
      cogs: 'Cost of goods sold',
    },
    events: {
      cash: 'Cash sale',
      credit: 'Udhar sale to Kamrel',
      receipt: 'Kamrel pays',
      purchase: 'Stock bought on credit',
      pay: 'Supplier paid',
    },
    refused: {
      stock: 'Not enough stock for that sale, so nothing was posted. Buy stock first.',
      khata: "Kamrel doesn't owe that much, so nothing was posted.",
      payable: "You don't owe the supplier that much, so nothing was posted.",
      cash: 'Not enough cash for that payment, so nothing was posted.',
    },
    opening: 'Opening balances',
    openingStatus: 'Opening books: stock Rs 20,000 and cash Rs 5,000, put in by the owner.',
    balanced: 'Debits = credits · In balance',
    online: 'Internet: on',
    offline: 'Internet: off',
    synced: 'All synced',
    selling: 'Offline · still selling',
    waiting: 'waiting to upload',
    line: (side, account, amount) => `${side === 'debit' ? 'Dr' : 'Cr'} ${account} ${amount}`,
    posted: (event, debits, credits) => `Posted: ${event}. Debits ${debits} = credits ${credits}.`,
    savedHere: 'Saved on this device; it uploads when the internet returns.',
    uploaded: (entries) =>
      `Back online: ${entries} ${entries === 1 ? 'entry' : 'entries'} uploaded, each one once. The books are the same on every device.`,
    nothingWaited: 'Back online. Nothing was waiting.',
    switchedOff: 'Internet off. Keep selling: entries post here and wait to upload.',
  },
  ur: {
    accounts: {
      cash: 'نقد',
      khata: 'کھاتہ (گاہکوں سے لینا)',
      stock: 'مال',
      payable: 'سپلائر (دینا ہے)',
      capital: 'مالک کا سرمایہ',
      sales: 'فروخت',
      cogs: 'بکے ہوئے مال کی لاگت',
    },
    events: {
      cash: 'نقد فروخت',
      credit: 'کمرل کو ادھار فروخت',
      receipt: 'کمرل نے پیسے دیے',
      purchase: 'ادھار پر مال خریدا',
      pay: 'سپلائر کو پیسے دیے',
    },
    refused: {
      stock: 'اتنا مال نہیں ہے، اس لیے کچھ نہیں لکھا گیا۔ پہلے مال خریدیں۔',
      khata: 'کمرل کے ذمے اتنی رقم نہیں ہے، اس لیے کچھ نہیں لکھا گیا۔',
      payable: 'سپلائر کو اتنی رقم دینی نہیں ہے، اس لیے کچھ نہیں لکھا گیا۔',
      cash: 'اتنا نقد نہیں ہے، اس لیے کچھ نہیں لکھا گیا۔',
    },
    opening: 'شروع کی رقمیں',
    openingStatus: 'شروع کا حساب: مال Rs 20,000 اور نقد Rs 5,000، جو مالک نے لگائے۔',
    balanced: 'ڈیبٹ = کریڈٹ · حساب برابر',
    online: 'انٹرنیٹ: آن',
    offline: 'انٹرنیٹ: بند',
    synced: 'سب اپ لوڈ ہے',
    selling: 'انٹرنیٹ بند · فروخت جاری',
    waiting: 'اپ لوڈ ہونا باقی',
    line: (side, account, amount) => `${account} (${side === 'debit' ? 'ڈیبٹ' : 'کریڈٹ'}) ${amount}`,
    posted: (event, debits, credits) => `لکھ لیا: ${event}۔ ڈیبٹ ${debits} = کریڈٹ ${credits}۔`,
    savedHere: 'اس موبائل پر محفوظ ہے؛ انٹرنیٹ آتے ہی اپ لوڈ ہو جائے گا۔',
    uploaded: (entries) =>
      `انٹرنیٹ آ گیا: ${entries} اندراج اپ لوڈ ہوئے، ہر ایک صرف ایک بار۔ ہر موبائل پر ایک ہی حساب ہے۔`,
    nothingWaited: 'انٹرنیٹ آ گیا۔ کچھ باقی نہیں تھا۔',
    switchedOff: 'انٹرنیٹ بند ہے۔ بیچتے رہیں: اندراج یہیں لکھے جائیں گے اور بعد میں اپ لوڈ ہوں گے۔',
  },
};

/** The first entry names the goods before the money. */
export const openingLines: readonly Line[] = [
  ['debit', 'stock', OPENING.stock],
  ['debit', 'cash', OPENING.cash],
  ['credit', 'capital', OPENING.capital],
];

/** An entry as one line of text. */
export const entryText = (lines: readonly Line[], { accounts, line }: DemoWords) =>
  lines
    .map(([side, account, amount]) => line(side, accounts[account].replace(/ \(.*\)$/, ''), amountOf(amount)))
    .join(' · ');
