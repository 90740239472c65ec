/*
 * Prepares the life of a fixed asset: buying it for money or on credit, taking it into the
 * register, depreciating it by the month and disposing of it. Each preparer finds accounts,
 * parties or assets through the preparation and returns a draft, or undefined once something is
 * still to be asked. The purchase and the register are linked by the posted entry, which
 * findPurchase looks up again. Depreciation and disposal are rehearsed against the books before
 * they are proposed. showPage is also used outside, for commands that only name a subject.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import type { Operation, Workflow } from '../../../public/shared/instructions/workflows.ts';
import { mayRead } from '../../business/access.ts';
import { majorText, minorOf } from '../amounts.ts';
import { listAssets } from '../fixed-assets.ts';
import { isPostedBySystem, journalOf } from './journals.ts';
import type { Named } from './names.ts';
import { numberOf, wordsFor } from './payments.ts';
import type { Posting, Preparation, Preparer, Proposal } from './preparation.ts';
import { accountsOf, findParty, findSource, sourcesOf } from './records.ts';

/**
 * Things that the business uses for years. Buying one and taking it into the register are two steps: the purchase is posted,
 * and the register then knows which one it was.
 */
export const ASSETS = {
  'asset.acquire': {
    request: () => ['POST', '/journal'],
    prepare(preparation) {
      const { command } = preparation;
      // Account, cost and source are all looked up before the check, so each can ask its own
      // question in the same round.
      const account = findAccount(preparation);
      const amount = preparation.amount(command.total, NO_COST);
      const source = findSource(preparation, 'payment', command.asset?.source_name);
      if (!account || !amount || !source) return undefined;
      tellNextStep(preparation, amount);
      // The asset account is debited and the source of the money credited with the same amount, so
      // the entry balances.
      return journalOf(preparation, [
        { account_id: account.id, debit: amount, credit: '0' },
        { account_id: source.id, debit: '0', credit: amount },
      ]);
    },
  },

  'asset.credit': {
    request: () => ['POST', '/bills'],
    prepare(preparation) {
      const { command, call, date } = preparation;
      const { name } = command.asset ?? {};
      const supplier = findParty(preparation, 'supplier');
      const account = findAccount(preparation);
      const amount = preparation.amount(command.total, NO_COST);
      const tax = preparation.figure(command.tax_percent);
      if (!name) preparation.need(NO_NAME);
      if (!supplier || !account || !amount || !name) return undefined;
      tellNextStep(preparation, amount);
      // The whole cost stands on one line with quantity 1, and a tax rate is added to it only if
      // one was said.
      const line = { description: name, quantity: '1', unit_price: amount, account_id: account.id };
      const terms = { party_id: supplier.id, currency: call.tenant.currency, date, reference: command.reference };
      return { draft: { ...terms, lines: [{ ...line, ...(tax !== null && { tax_percent: tax }) }] } };
    },
  },

  'asset.create': {
    request: () => ['POST', '/fixed-assets'],
    prepare(preparation) {
      const { command, call, date } = preparation;
      if (!command.asset) return showPage(preparation);
      const { name, category, residual, useful_life_months: life } = command.asset;
      const cost = preparation.amount(command.total, NO_COST);
      // Without a residual value, the asset is written down to nothing.
      const salvage_value = preparation.figure(residual) ?? '0';
      // A missing life gives NaN and an empty one gives 0, and both are asked about below. "60"
      // passes, "2.5" does not.
      const months = Number(life?.trim());
      if (!name) preparation.need(NO_NAME);
      if (!Number.isInteger(months) || months < 1)
        preparation.need('Say how long it will last, for example "life 5 years".');
      const purchase = findPurchase(preparation, cost);
      // isComplete stands in for the life, which has no check of its own here, and for questions
      // that came up in the lookups.
      if (!name || !cost || !preparation.isComplete) return undefined;
      // The same name at the same cost leads to a note and doesn't stop the draft, since a
      // business may well own two.
      if (listAssets(call, { status: 'active' }).some((one) => isSame(preparation, one, { name, cost }))) {
        preparation.told.settlement = [
          '{name} stands in the register already, with this very cost. Go on only if there is a second one.',
          { name },
        ];
      }
      // The date of the purchase entry goes before the date of the command, for both the purchase
      // and the start of service.
      return {
        draft: {
          action: 'register',
          currency: call.tenant.currency,
          name,
          category,
          cost,
          salvage_value,
          useful_life_months: String(months),
          purchase_date: purchase?.date ?? date,
          in_service_date: purchase?.date ?? date,
          ...(purchase && { acquisition_entry_id: purchase.id, acquisition_reference: purchase.name }),
        },
      };
    },
  },

  'asset.depreciate': {
    request: () => ['POST', '/fixed-assets/-/depreciate'],
    prepare(preparation) {
      const { command, call, date } = preparation;
      // Year and month alone, which is also how the runs below are looked up.
      const month = date.slice(0, 7);
      const all = assetsOf(preparation);
      const done = call.book.all('SELECT asset_id FROM depreciation_runs WHERE period_id = ?', [month]);
      // Due is what was in service by the month's end, has a charge above zero and had no run this
      // month. Dates compare as texts, so "-31" works as the upper bound in shorter months too; a
      // charge like "0.00" has no digit from 1 to 9 and drops out.
      const due = all.filter(
        ({ id, inServiceOn, charge }) =>
          inServiceOn <= `${month}-31` && /[1-9]/.test(charge) && !done.some(({ asset_id }) => asset_id === id),
      );
      const said = command.asset?.name;
      if (!said && all.length > 0 && due.length === 0)
        return preparation.need('Nothing is left to depreciate for this month.');
      // An asset that was named is sought among all active ones, even if it isn't due: the
      // rehearsal can then give the reason. Without a name the choice is limited to those due, and
      // a single one is taken as usual.
      const asset = preparation.find({
        key: 'entity',
        kind: 'Fixed asset',
        said,
        rows: said ? all : due,
        usual: due.length === 1 ? due[0] : undefined,
      });
      if (!asset) return undefined;
      const draft = { action: 'depreciate' as const, currency: call.tenant.currency, asset_id: asset.id };
      return asPosted(
        preparation,
        { draft: { ...draft, month: `${month}-01` } },
        { path: '/fixed-assets/:id/depreciate', params: { id: asset.id }, body: { month: `${month}-01` } },
      );
    },
  },

  'asset.dispose': {
    request: () => ['POST', '/fixed-assets/-/dispose'],
    prepare(preparation) {
      const { command, call, date } = preparation;
      const { name: said, source_name } = command.asset ?? {};
      const asset = preparation.find({ key: 'entity', kind: 'Fixed asset', said, rows: assetsOf(preparation) });
      // Nothing said and zero are different: a missing total is asked for, while "0" is a text
      // that isn't empty and so passes the check below.
      const proceeds = command.total
        ? preparation.figure(command.total)
        : preparation.need('Say what it was sold for, or 0 where it brought nothing.');
      const source = findSource(preparation, 'payment', source_name);
      if (!asset || !proceeds || !source) return undefined;
      const terms = { disposal_date: date, proceeds, proceeds_account_id: source.id };
      return asPosted(
        preparation,
        { draft: { action: 'dispose', currency: call.tenant.currency, asset_id: asset.id, ...terms } },
        { path: '/fixed-assets/:id/dispose', params: { id: asset.id }, body: terms },
      );
    },
  },
} satisfies Partial<Record<Operation, Preparer>>;

const NO_COST = 'Say what it cost.';
const NO_NAME = 'Say what it is, for example "freezer".';

/** Who only names the subject wants to see it. */
export function showPage(preparation: Preparation, page: Partial<Workflow> = {}): undefined {
  // The adapter is set last, so a page passed in can't change it. The result is undefined, so a
  // preparer can return it directly and propose nothing.
  preparation.workflow = { ...preparation.workflow, ...page, adapter: 'workflow' };
}

/** The proposal, if the books would take it: nothing in the form could make up for what they refuse. */
function asPosted(preparation: Preparation, proposal: Proposal, posting: Posting): Proposal | undefined {
  // The first warning is enough for the question, and the general sentence is used if the refusal
  // brought none.
  const { answer, entry } = preparation.rehearse(posting);
  if (!answer) return preparation.need(entry.warnings?.[0] ?? 'This asset cannot be changed so.');
  // The rehearsed posting travels with the proposal, so both speak of the same request.
  return { ...proposal, posting };
}

/** The accounts on which such things stand. A business may keep its vehicles on one of their own. */
function accountsForAssets(preparation: Preparation): Named[] {
  // Money accounts and those that the system posts to are left out, since a purchase booked there
  // would mix with other figures. The general fixed asset account stays in whatever those two
  // rules say. The account's code is held in `secondary`.
  const money = new Set(sourcesOf(preparation).map(({ id }) => id));
  return accountsOf(preparation, 'Asset').filter(
    ({ id, secondary }) => secondary === AccountCode.FixedAssets || !(isPostedBySystem(secondary) || money.has(id)),
  );
}

/**
 * The command names no account, so the asset's own name is handed over as words for the choice,
 * with the general fixed asset account as the usual one.
 */
function findAccount(preparation: Preparation): Named | undefined {
  const rows = accountsForAssets(preparation);
  const usual = rows.find(({ secondary }) => secondary === AccountCode.FixedAssets);
  return preparation.find({
    key: 'line:0',
    kind: 'Account',
    said: null,
    rows,
    usual,
    words: preparation.command.asset?.name,
  });
}

/** Says how a bought asset comes into the register: without its place there it would never be depreciated. */
function tellNextStep({ command, call, told }: Preparation, cost: string): void {
  const { name, useful_life_months: months } = command.asset ?? {};
  // Whoever can't open the register gets no advice about it.
  if (!mayRead(call, '/fixed-assets')) return;
  // Without a life, 60 months are put in: a freezer for 50000 gives "register asset freezer 50000
  // life 60 months". The double space that a missing name leaves is closed up.
  const next = `register asset ${name ?? ''} ${cost} life ${months ?? '60'} months`.replace(/\s+/g, ' ');
  told.settlement = ['Once this is posted, say "{next}": from then on it can be depreciated.', { next }];
}

interface Purchase extends Named {
  readonly date: string;
}

/**
 * It is recognised by identity in findPurchase, so the list must hold this very object and not a
 * copy.
 */
const NO_PURCHASE = { id: 'none', name: 'No posted purchase', date: '' };

/** The posted entry that brought the asset, as long as no other stands in the register for it. */
function findPurchase(preparation: Preparation, cost: string | undefined): Purchase | undefined {
  const { call, command } = preparation;
  const said = command.asset?.source_name;
  const accounts = accountsForAssets(preparation).map(({ id }) => id);
  // Candidates are final entries with a debit on an asset account that are neither reversals nor
  // reversed, and that no register entry claims. The newest 50 are read, and the price is compared
  // among those. If the person named the entry, the price doesn't matter.
  const rows = call.book
    .all(
      `SELECT e.id, e.reference, e.memo, e.entry_date, l.debit_minor FROM journal_lines l
       JOIN journal_entries e ON e.id = l.journal_entry_id
       WHERE l.account_id IN (SELECT value FROM json_each(?2)) AND l.debit_minor > 0
         AND e.state = 'final' AND e.source_type <> 'reversal'
         AND NOT EXISTS (SELECT 1 FROM server_fixed_assets s WHERE s.acquisition_entry_id = e.id)
         AND e.id NOT IN (SELECT source_id FROM journal_entries WHERE tenant_id = ?1 AND source_type = 'reversal')
       ORDER BY e.entry_date DESC, e.rowid DESC LIMIT 50`,
      [call.tenant.id, JSON.stringify(accounts)],
    )
    .filter(({ debit_minor }) => said || (cost && Number(debit_minor) === minorOf(call, cost)))
    .map(({ id, reference, memo, entry_date }) => ({
      id: String(id),
      name: String(reference || memo || entry_date),
      date: String(entry_date),
      secondary: String(entry_date),
      codes: [numberOf(String(reference))],
    }));
  // Nothing fits and nothing was named, so the asset is registered without a purchase and no
  // question is asked.
  if (rows.length === 0 && !said) return undefined;
  const found = preparation.find<Purchase>({
    key: 'document',
    kind: 'Journal entry',
    said: said && wordsFor(said, rows),
    rows: [NO_PURCHASE, ...rows],
    // Two of the same price may be two assets.
    usual: rows.length === 1 ? rows[0] : undefined,
  });
  // The explicit choice of no purchase ends the same way as finding none, so callers have one case
  // to handle.
  return found === NO_PURCHASE ? undefined : found;
}

/**
 * Active assets alone, so one that has left the register can't be chosen.
 */
const assetsOf = ({ call }: Preparation) =>
  listAssets(call, { status: 'active' }).map(({ id, name, asset_code, in_service_date, monthly_depreciation }) => ({
    id,
    name: String(name),
    secondary: String(asset_code),
    codes: [asset_code],
    inServiceOn: String(in_service_date),
    charge: monthly_depreciation,
  }));

/**
 * Names are compared without regard to case. The cost goes to minor units and back first, so that
 * "500" and "500.00" come out in the same form as the stored text.
 */
const isSame = (
  { call }: Preparation,
  one: ReturnType<typeof listAssets>[number],
  { name, cost }: { readonly name: string; readonly cost: string },
): boolean =>
  String(one.name).toLowerCase() === name.trim().toLowerCase() && one.cost === majorText(call, minorOf(call, cost));
