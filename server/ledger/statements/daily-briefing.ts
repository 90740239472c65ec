/*
 * Puts together the daily briefing: sentences and figures for one day, and a snapshot of today
 * with the actions it calls for. `readDailyBriefing` settles the day and reads its activity and
 * best sellers; `readPosition` then reads cash, debts and stock without being given that day, so
 * asking for an older one moves neither snapshot nor actions. Amounts stay bigint minor units
 * until `money` or `told` writes them.
 */
import { localAccountBalanceByCode } from '../../../packages/database/reads/balances.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { groupThousands } from '../../../public/shared/group-thousands.ts';
import { owedInAll } from '../../../public/shared/owed.ts';
import { refuse } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';
import { shift } from '../accounts/periods.ts';
import { moneyWriter } from '../amounts.ts';
import { closedMoneyAccounts, type MoneyAccount, moneyAccounts } from '../money/bank-accounts.ts';
import { readDues, undatedDebts } from '../money/collections.ts';
import type { PartyType } from '../parties.ts';
import { lowStock } from '../products.ts';
import { type BriefingLanguage, tellIn } from './briefing-words.ts';
import { bestSellers, type DayActivity, readDayActivity } from './day-activity.ts';

/** What each figure of the day is made of, by the report that shows it. */
const FACTS: Readonly<Record<keyof DayActivity, string>> = {
  net_sales: 'sales',
  money_received: 'payments',
  counter_sales: 'sales',
  credit_sales: 'sales',
  credit_unpaid_at_close: 'collections',
  receipts_older_balances: 'payments',
  receipts_on_account: 'payments',
  returns: 'returns',
};

const MOST_ITEMS = 5;
/**
 * Counted for each side: up to ten documents to pay and up to ten to receive.
 */
const MOST_DOCUMENTS = 10;

/**
 * How the business stands now, and how one day went; without a day, the last one that is over. The figures come from the
 * same readings as the reports that show them, so they agree to the last paisa.
 */
export function readDailyBriefing(
  call: ReadCall,
  { lang, date }: { lang: BriefingLanguage; date?: string | undefined },
) {
  const day = date ?? shift(call.today, { days: -1 });
  // Days are compared as text, which works because year, month and day stand in that order with
  // leading zeros. Today itself is allowed, although it isn't over.
  if (day > call.today) refuse(422, 'FUTURE_DAY', 'Choose a day that has come.');
  const { currency } = call.tenant;
  const money = moneyWriter(call);
  const tell = tellIn(lang);
  /** Amounts are read from the left in every language. */
  const told = (minor: bigint) => `\u2066${currency} ${groupThousands(money(minor))}\u2069`;

  const activity = readDayActivity(call, day);
  // May hold fewer than five or none, as `bestSellers` leaves out whatever brought nothing or less
  // than came back.
  const best = bestSellers(call, day, MOST_ITEMS);
  const position = readPosition(call);
  const { receivables, payables } = position;
  // The two buckets are added because both need paying now: 300 overdue and 200 due today ask for
  // 500. What is upcoming stays out.
  const toPay = payables.overdue + payables.due_today;
  // Net sales of zero don't make a day quiet: if goods for 500 are sold and the same come back,
  // the net is 0 but `returns` isn't, so the day counts as active.
  const isQuiet = best.length === 0 && Object.values(activity).every((amount) => amount === 0n);

  const { net_sales: sales } = activity;
  const [first] = best;
  // A sentence that doesn't apply leaves false or undefined here, and these are filtered out
  // below. When more came back than was sold, the words say so and the amount loses its sign: -200
  // is told as 200.
  const sentences = [
    sales === 0n
      ? tell('noSales')
      : tell(sales > 0n ? 'sales' : 'moreReturned', { amount: told(sales < 0n ? -sales : sales) }),
    activity.money_received > 0n && tell('received', { amount: told(activity.money_received) }),
    activity.credit_unpaid_at_close > 0n && tell('unpaid', { amount: told(activity.credit_unpaid_at_close) }),
    activity.returns > 0n && tell('returned', { amount: told(activity.returns) }),
    first && tell('best', { name: first.name, amount: told(first.revenue) }),
  ];
  // These follow from today's position, so a quiet day can still come with actions. Customers are
  // pressed only for what is late, while suppliers are also paid what falls due today.
  const actions = [
    receivables.overdue > 0n && { go: 'collections', text: tell('collect', { amount: told(receivables.overdue) }) },
    toPay > 0n && { go: 'payables', text: tell('pay', { amount: told(toPay) }) },
    position.low_stock_count > 0 && { go: 'lowstock', text: tell('reorder', { count: position.low_stock_count }) },
  ];
  // On a quiet day the sentences are left out, but the facts are still sent, each as zero.
  return {
    currency,
    language: lang,
    reporting_date: day,
    generated_at: call.now.toISOString(),
    period_status: isQuiet ? 'no_activity' : 'active',
    period: { top_items: best.map(({ name, revenue }) => ({ name, net_value: money(revenue) })) },
    facts: Object.entries(FACTS).map(([id, report]) => ({
      id,
      value: money(activity[id as keyof DayActivity]),
      link: { report },
    })),
    narration: {
      sentences: isQuiet
        ? []
        : sentences.filter((text) => text !== false && text !== undefined).map((text) => ({ text })),
    },
    snapshot_date: call.today,
    snapshot: {
      cash_accounts: position.cash.map(({ name, balance }) => ({ name, balance: money(balance) })),
      liquid_total: money(sum(position.cash.map(({ balance }) => balance))),
      receivables: {
        total: money(receivables.total),
        overdue: money(receivables.overdue),
        undated: money(receivables.undated),
      },
      payables: {
        due_today: money(payables.due_today),
        overdue: money(payables.overdue),
        upcoming: money(payables.upcoming),
        undated: money(payables.undated),
      },
      low_stock_count: position.low_stock_count,
      pending_payments: payables.earliest.map(tellOpen),
      pending_receipts: receivables.earliest.map(tellOpen),
    },
    actions: actions.filter((action) => action !== false),
  };

  // Nested to share `money`, and usable in the return above because function declarations are
  // hoisted.
  function tellOpen({ party, number, kind, dueDate, openMinor }: Open) {
    return { party, number, kind, dueDate, remaining: money(openMinor) };
  }
}

const readPosition = (call: ReadCall) => ({
  cash: cashOf(call),
  receivables: duesOf(call, 'customer'),
  payables: duesOf(call, 'supplier'),
  low_stock_count: lowStock(call).length,
});

/** What is in each till and bank account, also in one that was made inactive before it was empty. */
function cashOf(call: ReadCall) {
  // An account with a bank record goes by the name given there. A missing balance becomes 0, since
  // BigInt would throw on null or undefined.
  const held = ({ code, name, bank }: MoneyAccount) => ({
    name: bank?.name ?? name,
    balance: BigInt(localAccountBalanceByCode(call.book, code, { to: call.today }) ?? 0),
  });
  const left = closedMoneyAccounts(call).map(held);
  // Accounts in use are shown even at zero, closed ones only with a balance, be it above or below
  // zero. `liquid_total` adds up this same list, so money left in a closed account counts too.
  return [...moneyAccounts(call).map(held), ...left.filter(({ balance }) => balance !== 0n)];
}

/**
 * Derived from what `duesOf` returns, so `tellOpen` is checked against the real shape of a
 * document.
 */
type Open = ReturnType<typeof duesOf>['earliest'][number];

/**
 * Serves customers and suppliers alike, so both sides have the same shape. The total comes from
 * the balances, not from adding up the buckets.
 */
function duesOf(call: ReadCall, type: PartyType) {
  const dues = readDues(call, type);
  const { balances, due } = dues;
  // Documents of all parties go into one list, each with its party's name, so that the earliest
  // are found across parties and not within each. It is a new array, so sorting it in place leaves
  // `dues` as it was.
  const open = due.flatMap(({ name, open }) => open.map((document) => ({ ...document, party: name })));
  const inAll = (bucket: 'overdue' | 'due_today' | 'upcoming') => sum(due.map((party) => party[bucket]));
  return {
    total: owedInAll([...balances.values()]),
    overdue: inAll('overdue'),
    due_today: inAll('due_today'),
    upcoming: inAll('upcoming'),
    undated: sum(undatedDebts(dues)),
    earliest: open
      .sort((one, other) => (dayOf(one) < dayOf(other) ? -1 : Number(dayOf(one) > dayOf(other))))
      .slice(0, MOST_DOCUMENTS),
  };
}

/** What has no due date comes last. */
const dayOf = ({ dueDate }: { readonly dueDate: string | null }) => dueDate ?? '9999-12-31';
