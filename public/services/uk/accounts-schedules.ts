/*
 * Draws four lists of rows, for fixed assets, reserves, dividends and balances, and returns one
 * reader that gathers them all. Each kind of row has a function that draws its controls from the
 * saved fields and returns a closure that reads them. Account choices are passed on as functions,
 * so the source lines of a row follow the accounts chosen at that moment. Reserves and balances
 * share one helper for their roll-forward, lines and review. Readers fail with a sentence when a
 * required name, policy or topic is missing, but no totals are reconciled here.
 */
import {
  type AccountsSchedules,
  BALANCE_CAPTIONS,
  type BalanceRow,
  type BalanceTopic,
  DEPRECIATION_METHODS,
  type DividendRow,
  FIXED_ASSET_MOVEMENTS,
  type FixedAssetRow,
  PLAIN_MOVEMENTS,
  type ReserveRow,
} from '../../shared/uk/accounts-data.ts';
import { fieldsOf } from '../answers/answer-reading.ts';
import {
  accountField,
  accountsField,
  type EvidenceEditor,
  evidenceRows,
  penceField,
  proofField,
  rollForward,
} from './accounts-evidence-parts.ts';
import { savedRows, savedTexts, typed } from './accounts-fields.ts';
import { sourceLines } from './accounts-source-lines.ts';
import { inWords } from './fields.ts';
import type { Fields } from './preparation-tools.ts';

/** The four schedules of the accounts. Each row is bound to what was posted, and bears a review of its own. */
export function schedules(editor: EvidenceEditor, parent: HTMLElement, saved: Fields): () => AccountsSchedules {
  const { helpers, tools } = editor;
  const group = helpers.section(parent, 'Source-bound accounts schedules');
  group.append(
    tools.node(
      'p',
      'Enter reviewed roll-forward amounts in GBP pence and select their original journal evidence. Reconciliation and accounting conclusions remain with the server and reviewer.',
    ),
  );
  // The key is the property of the saved draft that holds the rows, and draw decides what one row
  // looks like and what it reads as. The order of the calls below is the order on the page.
  const listOf = <Reading>(title: string, label: string, key: keyof AccountsSchedules, draw: DrawRow<Reading>) =>
    evidenceRows(editor, helpers.section(group, title), label, savedRows(saved, key), (row, kept) =>
      draw(editor, row, kept),
    );
  const assets = listOf('Fixed assets and depreciation', 'fixed asset', 'fixed_assets', fixedAsset);
  const reserves = listOf('Reserves roll-forward', 'reserve', 'reserves', reserve);
  const dividends = listOf('Dividends and payable roll-forward', 'dividend', 'dividends', dividend);
  const balances = listOf('Balance schedules', 'balance', 'balances', balance);
  return () => ({
    fixed_assets: assets.read(),
    reserves: reserves.read(),
    dividends: dividends.read(),
    balances: balances.read(),
  });
}

/**
 * Drawing and reading are kept apart: the outer call runs once for a row, the function it returns
 * whenever the form is read.
 */
type DrawRow<Reading> = (editor: EvidenceEditor, row: HTMLElement, kept: Fields) => () => Reading;

/**
 * This list drives the labels, the saved keys and the properties read. A key that begins with
 * 'other_' also makes its field signed, so renaming one can change which amounts it accepts.
 */
const ASSET_AMOUNTS = [
  ['opening_cost_minor', 'Opening cost'],
  ['additions_minor', 'Additions'],
  ['disposals_cost_minor', 'Disposals at cost'],
  ['other_cost_movements_minor', 'Other cost movements'],
  ['closing_cost_minor', 'Closing cost'],
  ['opening_depreciation_minor', 'Opening depreciation'],
  ['depreciation_charge_minor', 'Depreciation charge'],
  ['disposals_depreciation_minor', 'Depreciation on disposals'],
  ['other_depreciation_movements_minor', 'Other depreciation movements'],
  ['closing_depreciation_minor', 'Closing depreciation'],
] as const;
/**
 * The union of the keys above, which gives the amounts back their type after Object.fromEntries
 * has lost it.
 */
type AssetAmount = (typeof ASSET_AMOUNTS)[number][0];

const METHOD_CHOICES = [
  ['', 'Not looked at yet'],
  ['straight_line', 'Straight line'],
  ['reducing_balance', 'Reducing balance'],
  ['other_reviewed', 'Other reviewed method'],
] as const;

const fixedAsset: DrawRow<FixedAssetRow> = (editor, row, kept) => {
  const { helpers, tools } = editor;
  const assetClass = helpers.field(row, 'Asset class', 'text', kept.asset_class, true);
  const accounts = helpers.grid(row);
  const costAccounts = accountsField(editor, accounts, 'Cost accounts', savedTexts(kept, 'cost_account_ids'), {
    type: 'Asset',
  });
  // Optional, so an asset class without a depreciation account can still be read.
  const depreciationAccounts = accountsField(
    editor,
    accounts,
    'Depreciation accounts',
    savedTexts(kept, 'depreciation_account_ids'),
    { type: 'Asset', isOptional: true },
  );
  const figures = helpers.grid(row);
  // Pairs each key with the reader of its field. 'other_cost_movements_minor' may be negative,
  // while 'disposals_cost_minor' is entered without a sign.
  const amounts = ASSET_AMOUNTS.map(
    ([key, label]) =>
      [key, penceField(editor, figures, label, kept[key], { isSigned: key.startsWith('other_') })] as const,
  );

  const savedPolicy = fieldsOf(kept.policy);
  const policy = helpers.grid(helpers.section(row, 'Depreciation policy'));
  const method = helpers.select(policy, 'Depreciation method', METHOD_CHOICES, savedPolicy.method, true);
  const life = helpers.field(policy, 'Useful life (months)', 'text', savedPolicy.useful_life_months, true);
  life.inputMode = 'numeric';
  // Whole months from 1 to 99999 without a leading zero: '60' passes, '0', '060' and '100000'
  // don't. String.raw keeps the backslashes for the browser, which matches the pattern against the
  // whole value.
  life.setAttribute('pattern', String.raw`\s*[1-9]\d{0,4}\s*`);
  const residual = penceField(editor, policy, 'Residual value', savedPolicy.residual_minor);

  const lines = sourceLines(editor, row, kept, {
    title: 'Fixed asset original evidence',
    movements: FIXED_ASSET_MOVEMENTS,
    // Called afresh each time, so a line is judged by the accounts chosen now, not by those saved
    // with the row.
    accountIds: () => [...costAccounts(), ...depreciationAccounts()],
    proposed({ line, effect }) {
      // The effect is text for debit minus credit, so a leading minus marks a credit. On a cost
      // account '50000' is proposed as an addition and '-50000' as a disposal.
      const isCredit = effect.startsWith('-');
      // Cost accounts are tested first, so an account chosen in both lists is treated as cost.
      if (costAccounts().includes(line.account_id)) return isCredit ? 'disposals_cost' : 'additions';
      // What remains is a depreciation account, where the sides are reversed: a credit adds to the
      // depreciation, and a debit takes it off on disposal. The 'other' movements are not
      // proposed; someone has to choose them.
      return isCredit ? 'depreciation_charge' : 'disposals_depreciation';
    },
  });
  const proof = proofField(editor, row, 'Fixed asset review', kept);

  return () => {
    const asset_class = typed(assetClass);
    const useful_life_months = typed(life);
    const chosen = DEPRECIATION_METHODS.find((one) => one === method.value);
    // Checked before the accounts, amounts and lines are read, so an incomplete policy is reported
    // first. The pattern attribute doesn't replace this test, because reading doesn't depend on
    // the browser's validation.
    if (!asset_class || !chosen || !/^[1-9]\d{0,4}$/.test(useful_life_months)) {
      return tools.fail('Complete the reviewed asset class and depreciation policy.');
    }
    return {
      asset_class,
      cost_account_ids: costAccounts(),
      depreciation_account_ids: depreciationAccounts(),
      ...(Object.fromEntries(amounts.map(([key, read]) => [key, read()])) as Record<AssetAmount, string>),
      policy: { method: chosen, useful_life_months, residual_minor: residual() },
      source_lines: lines(),
      ...proof.read(),
    };
  };
};

/**
 * A reserve is a name on top of the shared movement. The name is read first, so a blank one fails
 * before the accounts and amounts are looked at.
 */
const reserve: DrawRow<ReserveRow> = (editor, row, kept) => {
  const { helpers, tools } = editor;
  const name = helpers.field(row, 'Reserve name', 'text', kept.name, true);
  const accounts = accountsField(editor, row, 'Reserve accounts', savedTexts(kept, 'account_ids'), {
    type: 'Equity',
  });
  const movement = movementOf(editor, row, kept, 'Reserve', accounts);
  return () => ({
    name: typed(name) || tools.fail('Enter the reviewed reserve name.'),
    ...movement(),
  });
};

/**
 * Unlike the other three kinds, a dividend is bound to whole journals and not to single lines, so
 * no movement is proposed or chosen for it.
 */
const dividend: DrawRow<DividendRow> = (editor, row, kept) => {
  const { helpers, tools } = editor;
  const grid = helpers.grid(row);
  const reference = helpers.field(grid, 'Dividend reference', 'text', kept.reference, true);
  const reserveAccount = accountField(editor, grid, 'Dividend reserve account', kept.reserve_account_id, {
    type: 'Equity',
  });
  // A dividend paid at once has no payable account. That choice is stored as null by the reader,
  // while the reserve and cash accounts have no such option.
  const payableAccount = accountField(editor, grid, 'Dividend payable account', kept.payable_account_id, {
    type: 'Liability',
    none: 'No payable account — immediate payment',
  });
  const cashAccount = accountField(editor, grid, 'Dividend cash account', kept.cash_account_id, {
    type: 'Asset',
  });
  const figures = helpers.grid(row);
  // All four amounts are read as entered; the reader doesn't work out the closing payable from the
  // other three.
  const pence = (label: string, key: string) => penceField(editor, figures, label, kept[key]);
  const declared = pence('Dividend declared', 'declared_minor');
  const paid = pence('Dividend paid', 'paid_minor');
  const opening = pence('Opening dividend payable', 'opening_payable_minor');
  const closing = pence('Closing dividend payable', 'closing_payable_minor');
  const journals = tools.journalSelect(row, 'Original dividend journals', savedTexts(kept, 'journal_ids'));
  const proof = proofField(editor, row, 'Dividend review', kept);
  return () => ({
    reference: typed(reference) || tools.fail('Enter the reviewed dividend reference.'),
    reserve_account_id: reserveAccount(),
    payable_account_id: payableAccount() || null,
    cash_account_id: cashAccount(),
    declared_minor: declared(),
    paid_minor: paid(),
    opening_payable_minor: opening(),
    closing_payable_minor: closing(),
    journal_ids: journals.read(),
    ...proof.read(),
  });
};

/**
 * Object.keys gives plain strings, so the cast holds only while the object has no keys but topics.
 */
const TOPICS = Object.keys(BALANCE_CAPTIONS) as BalanceTopic[];
/**
 * A caption may belong to several topics; the set offers it once, where it first appears.
 */
const CAPTIONS = [...new Set(TOPICS.flatMap((topic) => BALANCE_CAPTIONS[topic] as readonly string[]))];

const balance: DrawRow<BalanceRow> = (editor, row, kept) => {
  const { helpers, tools } = editor;
  const grid = helpers.grid(row);
  // Keys stay the values of the select and only their labels are put into words. The empty first
  // choice stands for nothing chosen yet.
  const choose = (label: string, none: string, keys: readonly string[], saved: unknown) => {
    const choices = keys.map((key) => [key, inWords(key)] as const);
    return helpers.select(grid, label, [['', none], ...choices], saved, true);
  };
  const topics = choose('Balance schedule topic', 'Choose reviewed topic', TOPICS, kept.topic);
  // Offers the captions of all topics, whatever topic is chosen, so a mismatched pair can be
  // selected and is caught only on reading.
  const captions = choose('Balance caption', 'Choose reviewed caption', CAPTIONS, kept.caption);
  // No account type is given, as a balance isn't tied to one type the way reserves are to equity.
  const accounts = accountsField(editor, row, 'Balance accounts', savedTexts(kept, 'account_ids'));
  const movement = movementOf(editor, row, kept, 'Balance', accounts);
  return () => {
    const topic = TOPICS.find((one) => one === topics.value);
    // Looks only among the captions of the chosen topic. A caption that belongs to another topic
    // is not found, and the row fails like one with nothing chosen.
    const caption = topic && (BALANCE_CAPTIONS[topic] as readonly string[]).find((one) => one === captions.value);
    if (!topic || !caption) return tools.fail('Choose a supported balance topic and caption.');
    return { topic, caption, ...movement() };
  };
};

/** How the balance of some accounts moved over the year, by which posted lines, and who reviewed it. */
function movementOf(
  editor: EvidenceEditor,
  row: HTMLElement,
  kept: Fields,
  name: 'Reserve' | 'Balance',
  accounts: () => string[],
) {
  // Lower case for the middle of a label: 'Reserve' gives 'Opening reserve' and 'Reserve
  // movement'.
  const balance = name.toLowerCase();
  const amounts = rollForward(editor, editor.helpers.grid(row), kept, [
    `Opening ${balance}`,
    `${name} movement`,
    `Closing ${balance}`,
  ]);
  const lines = sourceLines(editor, row, kept, {
    title: `${name} original evidence`,
    movements: PLAIN_MOVEMENTS,
    accountIds: accounts,
    // There is no sign to interpret here: debits and credits alike are proposed as 'movement'.
    proposed: () => 'movement',
  });
  const proof = proofField(editor, row, `${name} review`, kept);
  // Everything is read at the time of the call, accounts first, then amounts, lines and review, so
  // the first of them that fails is the one reported.
  return () => ({ account_ids: accounts(), ...amounts(), source_lines: lines(), ...proof.read() });
}
