/*
 * Builds the review dialog for registering, depreciating or disposing of a fixed asset.
 * `reviewAsset` checks the currency, and `termsOf` picks by the draft's `action` what is
 * particular to it: fields, request, question and check of the answer. An action on an existing
 * asset first reads the register and finds the asset there. The texts and the confirmation are
 * shared. Amounts go through `amountOf`, which ties an error to its field.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { fmt } from '../../core/fmt.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { monthIn } from '../../core/messages.ts';
import type { Modal } from '../../core/modal.ts';
import { inMarkup, type Phrase } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import type { Transport } from '../../shared/http-client.ts';
import { type Fields, fieldsOf, isList, isText } from '../answers/answer-reading.ts';
import { moneyString } from '../exact-input.ts';
import { summaryCurrency } from '../financial-summary.ts';
import { fiscalToday } from '../fiscal-date.ts';
import { followDay } from '../forms/date-fields.ts';
import { accountOptions } from './account-options.ts';
import { newRequestId } from './held-form.ts';
import { keepForm } from './kept-form.ts';
import { openReviewedSubmission, type ReviewDraft, type ReviewForm } from './reviewed-submission.ts';

/**
 * `action` tells the three drafts apart; checking it is what lets TypeScript reach the fields of
 * one kind.
 */
export type AssetDraft = ReviewDraft & {
  currency: string;
  /** The operation of the reviewed instruction that the draft came from. */
  command_operation?: string | undefined;
} & (NewAssetDraft | DepreciationDraft | DisposalDraft);

/** Amounts and months as typed. */
interface NewAssetDraft {
  action: 'register';
  name: string;
  category?: string | null | undefined;
  purchase_date?: string | undefined;
  in_service_date?: string | undefined;
  cost: string;
  salvage_value: string;
  /**
   * Text when typed, or a number; the request reads it again from the form and checks it there.
   */
  useful_life_months: string | number;
  /** The posted entry by which it was bought. */
  acquisition_entry_id?: string | undefined;
  /**
   * Shown in the note in place of the entry's id, when there is one.
   */
  acquisition_reference?: string | undefined;
}

interface DepreciationDraft {
  action: 'depreciate';
  asset_id: string;
  /** The first day of the month. */
  month: string;
}

interface DisposalDraft {
  action: 'dispose';
  asset_id: string;
  disposal_date: string;
  proceeds: string;
  proceeds_account_id: string;
}

/** What entering, depreciating or disposing of an asset adds to the dialog that they share. */
type Terms = Pick<
  ReviewForm,
  'title' | 'terms' | 'fields' | 'note' | 'ready' | 'request' | 'accepts' | 'verify' | 'danger'
> & {
  /** The question before the request is sent. */
  message(body: Fields): Phrase;
  /**
   * Handed on by `saved` once the action has gone through.
   */
  notice: string;
};

/** The terms of an action on an asset that stands in the register. */
type ExistingTerms = Omit<Terms, 'accepts' | 'notice'>;

/**
 * `held` marks a request that may have been sent already. Checks that its own success could make
 * fail are then relaxed.
 */
interface Opening {
  get: Transport['get'];
  held: boolean;
}

/** Enters an asset, posts a month of its depreciation, or takes it out of the books. */
export async function reviewAsset(
  given: AssetDraft,
  onDone: () => unknown = () => {
    location.hash = '#/fixed-assets';
  },
  parentActive?: () => boolean,
): Promise<Modal> {
  // An operation means that the draft came from an instruction. It is passed on only when there is
  // one, and it also switches off the kept form below.
  const { command_operation: operation } = given;
  return openReviewedSubmission<AssetDraft>({
    draft: given,
    kind: 'asset-action',
    ...(operation && { operation }),
    ...(parentActive && { parentActive }),
    async prepare({ draft, held, get }) {
      // Stands before `termsOf`, so a draft in another currency fails before the register or the
      // accounts are read.
      if (draft.currency !== summaryCurrency()) {
        throw new Error('Write the cost in the currency of your books.');
      }
      // These three are taken out because they belong to the question and the saved notice; the
      // rest is spread into the form as it is. Only a disposal sets `danger`.
      const { message, notice, danger = false, ...form } = await termsOf(draft, { get, held });
      // What an instruction says fills the form anew.
      const isByHand = draft.action === 'register' && !operation;
      // Only a registration typed by hand is kept, filed under its acquisition entry, so that
      // drafts for different purchases stay apart.
      return {
        ...form,
        ...(isByHand && {
          draft: await keepForm('trade:fixed-asset', {
            of: draft.acquisition_entry_id,
            isSent: held,
            lines: () => [],
          }),
        }),
        texts: {
          send: 'Review and confirm',
          retry: 'Retry same asset action',
          offline: 'Reconnect before recording an asset action.',
          saving: 'Saving…',
          unconfirmed: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
          unverified: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
        },
        key: 'asset-',
        endsWithRefusal: false,
        // Asked from the body of the request, so the person confirms the values that are sent, not
        // the raw typing.
        question: ({ body }) => ({
          title: 'Confirm asset action',
          message: message(body),
          confirmText: 'Confirm asset action',
          danger,
        }),
        saved: () => ({ notice, after: onDone }),
      };
    },
  });
}

/**
 * A registration needs no asset to exist and leaves early. The other two need one that is in the
 * register, in the draft's currency and, unless the request is held, active. A retried disposal
 * may find its asset already out of use, and refusing it here would leave its outcome unknown.
 */
async function termsOf(draft: AssetDraft, opening: Opening): Promise<Terms> {
  if (draft.action === 'register') return registration(draft, opening);
  const { get, held } = opening;
  const asset = (await readRegister(get)).find(({ id }) => id === draft.asset_id);
  // What is held may have gone through.
  if (!asset || asset.currency !== draft.currency || !(held || asset.status === 'active')) {
    throw new Error('This asset isn’t in use any more.');
  }
  // The id goes into a path, so characters such as a slash must be encoded.
  const path = `/fixed-assets/${encodeURIComponent(draft.asset_id)}`;
  // `depreciation` gives its terms at once and `disposal` a promise; the `await` below takes
  // either.
  const terms =
    draft.action === 'depreciate' ? depreciation(draft, asset, path) : disposal(draft, asset, path, opening);
  return {
    terms: html`<p><bdi data-no-i18n>${asset.name} · ${asset.asset_code}</bdi></p>`,
    // These answers are matched by the asset they name, whereas a registration is matched by the
    // id of its own request.
    accepts: (answer) => isRecord(answer) && answer.asset_id === draft.asset_id,
    notice: 'Asset action recorded',
    ...(await terms),
  };
}

/**
 * When the draft has no purchase date, today in the fiscal calendar stands in. The in-service date
 * starts out equal to the purchase date unless the draft has its own.
 */
function registration(draft: AssetDraft & NewAssetDraft, { get }: Opening): Terms {
  const { currency, acquisition_entry_id: linked, purchase_date: bought = fiscalToday() } = draft;
  return {
    title: 'Register fixed asset',
    fields: html`<div class="grid2">
      <label class="f">${inMarkup('Asset name')}<input name="name" required maxlength="200" value="${draft.name}"></label>
      <label class="f">${inMarkup('Category (optional)')}
        <input name="category" maxlength="120" value="${draft.category ?? ''}"></label>
      <label class="f">${inMarkup('Purchase date')}
        <input type="date" name="purchase_date" required value="${bought}"></label>
      <label class="f">${inMarkup('In-service date')}
        <input type="date" name="in_service_date" required value="${draft.in_service_date ?? bought}"></label>
      <label class="f">${inMarkup('Original cost')}
        <input name="cost" inputmode="decimal" autocomplete="off" required value="${draft.cost}"></label>
      <label class="f">${inMarkup('Residual value')}
        <input name="salvage_value" inputmode="decimal" autocomplete="off" required value="${draft.salvage_value}"></label>
      <label class="f">${inMarkup('Useful life (whole months)')}
        <input name="useful_life_months" inputmode="numeric" autocomplete="off" required value="${draft.useful_life_months}"></label>
      ${safeHtml(linked ? '' : OLDER)}
    </div>`,
    ready: (form) => followDay(form, ['purchase_date', 'in_service_date']),
    note: html`<p>
      ${linked ? inMarkup(['Linked posted acquisition: {reference}.', { reference: draft.acquisition_reference ?? linked }]) : ''}
      ${inMarkup('This only puts it in the list. What you paid for it is entered separately.')}
    </p>`,
    request(fields) {
      // Category and earlier write-down are taken out because they are sent only when filled in. A
      // typed `0` is non-empty text, so it is sent.
      const { category, written_down, ...typed } = Object.fromEntries(fields);
      const months = String(typed.useful_life_months).trim();
      // The pattern rejects `12.5`, `1e2` and an empty field before `Number` sees them; the bounds
      // then reject `0` and `1201`. `060` passes and is sent as 60.
      if (!/^\d{1,4}$/.test(months) || Number(months) < 1 || Number(months) > 1200) {
        throw new WrongField('useful_life_months', 'Useful life must be 1 to 1200 whole months.');
      }
      // The order matters: `typed` is spread first, so the checked amounts and the numeric months
      // replace the raw text of the same names.
      return {
        path: '/fixed-assets',
        body: {
          ...typed,
          ...(category && { category }),
          cost: amountOf(fields, 'cost', { currency, positive: true }),
          salvage_value: amountOf(fields, 'salvage_value', { currency }),
          useful_life_months: Number(months),
          ...(written_down && { written_down: amountOf(fields, 'written_down', { currency }) }),
          id: newRequestId(),
          ...(linked && { acquisition_entry_id: linked }),
        },
      };
    },
    // Reads the cost from the body, where `amountOf` has already put it into its exact form.
    message: (body) => [
      linked
        ? 'Register {asset} linked to its selected posted acquisition with original cost {amount} and {count} months? No acquisition or payment will be recorded.'
        : 'Register {asset} with original cost {amount} and {count} months? No acquisition or payment will be recorded.',
      {
        asset: String(body.name),
        amount: fmt.money(String(body.cost), currency),
        count: Number(body.useful_life_months),
      },
    ],
    accepts: (answer, { body }) => isRecord(answer) && answer.id === body.id,
    ...(linked && {
      // Reads the register again, because an answer with the right id doesn't yet show that the
      // purchase was linked. Needed only when there is an entry to link.
      async verify(_, { body }) {
        const saved = (await readRegister(get)).find(({ id }) => id === body.id);
        return saved?.acquisition_entry_id === linked;
      },
    }),
    notice: 'Asset registered; acquisition remains separate',
  };
}

/** What an asset has lost until then came in with the opening balances. */
const OLDER = html`<label class="f">${inMarkup('Written down before these books began')}
  <input name="written_down" inputmode="decimal" autocomplete="off" placeholder="0">
  <small class="hint">${inMarkup('For an asset that is older than these books. Leave it empty for a new one.')}</small></label>`;

/**
 * The month input takes only year and month, so the draft's first-of-month day is cut to seven
 * characters, and `request` puts `-01` back.
 */
const depreciation = (draft: DepreciationDraft, asset: Fields, path: string): ExistingTerms => ({
  title: 'Review depreciation',
  fields: html`<label class="f">${inMarkup('Depreciation month')}
    <input type="month" name="month" required value="${draft.month.slice(0, 7)}"></label>`,
  note: html`<p>${inMarkup([
    'About {amount}. It is written down on the last day of the month or, once that is closed, on the next open day.',
    { amount: moneyOf(asset, 'monthly_depreciation') },
  ])}</p>`,
  request: (fields) => ({ path: `${path}/depreciate`, body: { month: `${fields.get('month')}-01` } }),
  // Cuts the day off again, as the question names only the month. Without the translation global
  // the name is in English.
  message: (body) => [
    'Write down what {asset} lost in value in {month}?',
    {
      asset: String(asset.name),
      month: monthIn(globalThis.ZarlenI18n?.language() ?? 'en', String(body.month).slice(0, 7)),
    },
  ],
});

/**
 * Asynchronous because the accounts for the proceeds have to be read before the fields can be
 * drawn.
 */
async function disposal(
  draft: AssetDraft & DisposalDraft,
  asset: Fields,
  path: string,
  { get, held }: Opening,
): Promise<ExistingTerms> {
  const { currency, proceeds_account_id: chosen } = draft;
  const accounts = await get('/payment-sources');
  // One malformed account fails the whole list, so the choices are never silently incomplete.
  if (!isList(accounts) || !accounts.every(isSource)) throw new Error('Proceeds accounts are unavailable.');
  // Without this check the list would open on another account than the draft named. An empty
  // choice passes, and so does a held one, whose account may have gone since it was sent.
  if (chosen && !held && !accounts.some(({ id }) => id === chosen)) {
    throw new Error('The selected proceeds account is no longer available.');
  }
  return {
    title: 'Review asset disposal',
    fields: html`<div class="grid2">
      <label class="f">${inMarkup('Disposal date')}
        <input type="date" name="disposal_date" required value="${draft.disposal_date}"></label>
      <label class="f">${inMarkup('What it brought (0 if nothing)')}
        <input name="proceeds" inputmode="decimal" autocomplete="off" required value="${draft.proceeds}"></label>
      <label class="f">${inMarkup('Proceeds account')}
        <select name="proceeds_account_id" required>${accountOptions(accounts, chosen)}</select></label>
    </div>`,
    note: html`<p>${inMarkup([
      'It cost {cost} and has lost {depreciation} of that since.',
      { cost: moneyOf(asset, 'cost'), depreciation: moneyOf(asset, 'accumulated_depreciation') },
    ])} ${inMarkup('Depreciation that is posted for a later day than the disposal is taken back.')}</p>`,
    danger: true,
    // The date and account are sent as chosen; only the proceeds are replaced. They aren't
    // required to be positive, unlike the cost of a new asset, because an asset may bring nothing.
    request: (fields) => ({
      path: `${path}/dispose`,
      body: { ...Object.fromEntries(fields), proceeds: amountOf(fields, 'proceeds', { currency }) },
    }),
    message: (body) => [
      '{asset} leaves the business on {date} and brings {amount}. The gain or loss is worked out from what it was still worth.',
      {
        asset: String(asset.name),
        date: fmt.date(body.disposal_date),
        amount: fmt.money(String(body.proceeds), currency),
      },
    ],
  };
}

/**
 * Throws when the rows can't be read, so a broken answer isn't mistaken for a register that lacks
 * the asset.
 */
async function readRegister(get: Transport['get']): Promise<Fields[]> {
  const { rows } = fieldsOf(await get('/fixed-assets'));
  if (!isList(rows)) throw new Error('Asset register is unavailable.');
  return rows.map(fieldsOf);
}

/**
 * Asks for the three fields that `accountOptions` uses for a choice.
 */
const isSource = (account: unknown): account is Fields =>
  isRecord(account) && [account.id, account.name, account.code].every(isText);

/**
 * Uses the asset's own currency, which `termsOf` has found equal to the draft's.
 */
const moneyOf = (asset: Fields, field: string) => fmt.money(String(asset[field]), String(asset.currency));

/** An amount as typed, which is never rounded. What is wrong with it leads back to its field. */
function amountOf(fields: FormData, name: string, rules: Parameters<typeof moneyString>[1]): string {
  try {
    return moneyString(fields.get(name), rules);
  } catch (error) {
    // Keeps the message and adds the field's name. Whatever isn't an `Error` is thrown on
    // unchanged.
    throw error instanceof Error ? new WrongField(name, error.message) : error;
  }
}
