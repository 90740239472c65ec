/*
 * Holds the English wording of the home page, and no logic. home.ts reads it while loading, to put
 * title and description on the page object, and again when the body is built, where each group of
 * texts goes to the function that draws its section. The import from home.ts is for the type alone
 * and vanishes at run time, so the two modules don't load each other in a circle. The HomeTexts
 * type demands that each group is there, but it can't tell whether the entries of a list stand in
 * the right order.
 */
import type { HomeTexts } from './home.ts';

/**
 * Texts go into the markup unescaped: the hero title can hold line breaks, and the trade tabs
 * write their ampersand as an entity. Labels such as trades.label and local.title land inside
 * double-quoted attributes, so a straight double quote would end them early. Three lists are
 * matched by position. trades.all follows TRADES in home.ts, demo.figures follows profit, khata
 * and stock, and demo.table gives three column heads and then the name of the total row. Swapping
 * 'Gross profit' with 'Stock at cost', for instance, would put each name above the other's amount.
 */
export const english: HomeTexts = {
  page: {
    title: 'Zarlen: khata, billing and stock app for shops in Pakistan',
    description:
      'The book for your shop, on your phone. Bills, khata, stock and profit, in English and Urdu, with or without internet.',
  },
  hero: {
    title: 'Sell. <br />Keep khata. <br />Know your profit.',
    lead: 'Zarlen is the book for your shop, on your phone. It goes on when the internet doesn’t.',
    start: 'Open your book',
    look: 'Try it first',
    note: 'No card, no plan to choose. Six languages.',
    till: 'The till: four goods on a bill, its total and the button that completes the sale',
    home: 'The first page: today’s sales, what was earned, the cash in the drawer, money to receive and to pay',
  },
  day: [
    {
      title: 'A bill in a few taps.',
      text: 'Tap the goods or scan them. The change is worked out, and the stock goes down by itself.',
      picture: 'sold-phone',
      alt: 'A sale is complete: the till says how much change to return',
    },
    {
      title: 'No udhar is forgotten.',
      text: 'See who owes you, and how much. The reminder for WhatsApp is written; you only send it.',
      picture: 'khata-phone',
      alt: 'The list of customers with what each of them owes',
    },
    {
      title: 'No internet? Go on selling.',
      text: 'Your book is on your phone, behind a PIN. What you sell is sent when the line is back.',
      picture: 'offline-phone',
      alt: 'The till without a connection: the sale is complete and kept on the phone',
    },
  ],
  trades: {
    title: 'For your kind of work',
    label: 'Kinds of business',
    start: 'Start with this',
    more: 'See more',
    all: [
      {
        tab: 'Shops &amp; wholesale',
        title: 'Shops and wholesale',
        points: [
          'A till with barcodes, discounts and bills on hold',
          'Khata with statements and reminders',
          'Stock in the shop and the godown, and what runs low',
        ],
      },
      {
        tab: 'Manufacturing',
        title: 'Manufacturing',
        points: [
          'What goes into each product, and what that costs',
          'Which material you still need for an order',
          'Production from raw material to finished goods',
        ],
      },
      {
        tab: 'Freelancers &amp; agencies',
        title: 'Freelancers and agencies',
        points: [
          'Quotations and invoices that look the part',
          'Projects with their hours and costs',
          'Monthly invoices, drafted from one that you set up once',
        ],
      },
    ],
  },
  demo: {
    title: 'Try it here',
    lead: 'Tap what happens in a shop. The books write themselves. Then switch the internet off and go on.',
    reset: 'Start again',
    table: ['Account', 'Debit', 'Credit', 'Total'],
    figures: ['Gross profit', 'Kamrel’s khata', 'Stock at cost'],
    journal: 'Latest entries',
  },
  local: {
    title: 'Made for Pakistan',
    points: [
      'Made first for Pakistan',
      'Rupees',
      'Khata and udhar',
      'Sales tax and withholding',
      'Urdu from right to left',
    ],
  },
  languages: {
    title: 'Read it in your language',
    lead: 'English, Urdu and Arabic throughout. Your daily work also speaks Sindhi, Punjabi and Pashto.',
    label: 'Language of the sample',
  },
  accountant: {
    title: 'Your accountant will nod.',
    lead: 'Each sale is a balanced entry in double-entry books. Trial balance, profit and loss and balance sheet stand ready on any day.',
    alt: 'A trial balance whose debits and credits agree',
  },
  safety: {
    title: 'Your books stay yours',
    points: [
      ['Locked with a PIN', 'The copy on your phone is encrypted. After a while without a touch it locks itself.'],
      [
        'Corrections stay in sight',
        'A posted mistake is taken back by an entry of its own. You see who did what, and when.',
      ],
      ['Staff see their part', 'A cashier sells and doesn’t see your profit. You decide who may do what.'],
      ['Take everything with you', 'The whole book is one file that you can save, under a password if you like.'],
    ],
  },
  install: {
    title: 'On your phone in a minute',
    lead: 'Zarlen opens in the browser. Put it on the home screen and it opens like any other app.',
    open: 'Open in the browser',
    button: 'Install Zarlen',
    apk: 'Download for Android',
    ways: [
      ['Android', 'In Chrome open the menu ⋮ and tap “Add to Home screen”.'],
      ['iPhone', 'In Safari tap the share button, then “Add to Home Screen”.'],
      ['Computer', 'In Chrome or Edge click the install sign in the address bar.'],
    ],
  },
  missing: {
    title: 'What it doesn’t do yet',
    lead: 'Better to know it now.',
    points: [
      'Pharmacies sell only medicines that need no prescription.',
      'It keeps the figures for your tax return, but doesn’t file the return for you.',
      'You can’t put together reports of your own.',
    ],
  },
  guides: 'How it is done',
  whatsapp: 'Ask us on WhatsApp',
};
