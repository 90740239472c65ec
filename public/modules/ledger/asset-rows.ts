/*
 * Reads the list of fixed assets into typed rows and refuses an asset that lacks a needed field.
 */
import { isFilledText, isText, must, optional, recordOf } from '../../services/answers/answer-reading.ts';
import { validators } from '../../services/response-validators.ts';

const LACKING = 'An asset of the register is incomplete';
const text = must(isFilledText, LACKING);
/**
 * May be absent, but has to be text when it is there. Both readers fail with the same message,
 * which doesn't name the field.
 */
const perhaps = optional(must(isText, LACKING));

const readAsset = recordOf(
  {
    id: text,
    asset_code: text,
    name: text,
    category: perhaps,
    purchase_date: text,
    currency: text,
    status: text,
    cost: text,
    accumulated_depreciation: text,
    written_down: perhaps,
    book_value: text,
    monthly_depreciation: text,
    disposal_date: perhaps,
    disposal_entry_id: perhaps,
  },
  LACKING,
);

/** A thing that the business uses for years, with what it is still worth. */
export type FixedAssetRow = ReturnType<typeof readAsset>;

/**
 * Amounts stay the text that came, so nothing is rounded here.
 */
export const readAssets = (answer: unknown): FixedAssetRow[] =>
  validators.paginated(answer, 'GET /fixed-assets').rows.map(readAsset);
