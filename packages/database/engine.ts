/*
 * Gathers the offline parts of the program into one object, so that a page reaches the local book
 * through a single value. It does no work of its own: each entry is an imported class, function or
 * constant. A `LocalDatabase` is built on a SQLite connection and a device's identity, and its
 * tables must be brought up to date with `migrate` before records are written or read. The union
 * of names and the object are checked against each other by the compiler in one direction: a key
 * outside the union is an error, while a name without a key is allowed.
 */
import { orderCommitmentLine } from '../accounting-core/calculators/order-line.ts';
import { calculatePurchaseLine } from '../accounting-core/calculators/purchase-line.ts';
import { calculateSale, SaleCalculationError } from '../accounting-core/calculators/sale.ts';
import { calculateSaleDocument } from '../accounting-core/calculators/sale-document.ts';
import { reclassifyTradeCredits } from '../accounting-core/calculators/trade-credits.ts';
import { exponentOf, getCurrency } from '../shared/currency.ts';
import { divRound } from '../shared/decimal.ts';
import { allocateBigInt, MoneyValue } from '../shared/money.ts';
import { ENTITY_TABLES, LocalDatabase } from './local-database.ts';
import { LOCAL_SCHEMA_VERSION } from './migrations.ts';
import { OutboxError } from './outbox-error.ts';
import { offlineAttendance } from './posting/attendance.ts';
import { offlineExpense } from './posting/expense.ts';
import { offlineJournal } from './posting/journal.ts';
import { offlineArchiveProduct, offlineUpsertParty, offlineUpsertProduct } from './posting/master-records.ts';
import { offlinePayment } from './posting/payment.ts';
import { adoptDocumentId, replayExistingCreate } from './posting/posting.ts';
import { offlinePurchase } from './posting/purchase.ts';
import { cachedPurchaseTaxRule } from './posting/purchase-tax-rules.ts';
import { offlineSale } from './posting/sale.ts';
import { localStockOnHand } from './posting/stock-on-hand.ts';
import { cachePurchaseTaxRules } from './posting/tax-catalogue.ts';
import { localAccountPostings } from './reads/account-postings.ts';
import { localAgingOfParties, localPartyAging } from './reads/ageing-party.ts';
import {
  localAccountBalance,
  localAccountBalanceByCode,
  localAccountBalances,
  localPartyBalance,
  localTrialBalance,
} from './reads/balances.ts';
import { localAccountLedger, localAccountLedgerByCode, localPartyStatement } from './reads/ledger.ts';
import { localFinancialReport } from './reads/ledger-report.ts';

/** Every name that the engine may give the page, and no other. */
type EngineMember =
  | 'LocalDatabase'
  | 'OutboxError'
  | 'ENTITY_TABLES'
  | 'LOCAL_SCHEMA_VERSION'
  | 'Money'
  | 'getCurrency'
  | 'exponentOf'
  | 'divRound'
  | 'allocateBigInt'
  | 'calculateSale'
  | 'calculateSaleDocument'
  | 'calculatePurchaseLine'
  | 'orderCommitmentLine'
  | 'reclassifyTradeCredits'
  | 'SaleCalculationError'
  | 'cachePurchaseTaxRules'
  | 'cachedPurchaseTaxRule'
  | 'adoptDocumentId'
  | 'replayExistingCreate'
  | 'localStockOnHand'
  | 'offlineSale'
  | 'offlinePurchase'
  | 'offlinePayment'
  | 'offlineExpense'
  | 'offlineJournal'
  | 'offlineAttendance'
  | 'offlineUpsertParty'
  | 'offlineUpsertProduct'
  | 'offlineArchiveProduct'
  | 'localTrialBalance'
  | 'localAccountBalance'
  | 'localAccountBalanceByCode'
  | 'localAccountBalances'
  | 'localAccountLedger'
  | 'localAccountLedgerByCode'
  | 'localAccountPostings'
  | 'localPartyStatement'
  | 'localPartyBalance'
  | 'localFinancialReport'
  | 'localPartyAging'
  | 'localAgingOfParties';

/** The offline engine as the page knows it. A member stands here once it is built: add its line with it. */
export const offlineEngine = {
  LocalDatabase,
  OutboxError,
  ENTITY_TABLES,
  LOCAL_SCHEMA_VERSION,
  Money: MoneyValue,
  getCurrency,
  exponentOf,
  divRound,
  allocateBigInt,
  calculateSale,
  calculateSaleDocument,
  calculatePurchaseLine,
  orderCommitmentLine,
  reclassifyTradeCredits,
  SaleCalculationError,
  cachePurchaseTaxRules,
  cachedPurchaseTaxRule,
  adoptDocumentId,
  replayExistingCreate,
  localStockOnHand,
  offlineSale,
  offlinePurchase,
  offlinePayment,
  offlineExpense,
  offlineJournal,
  offlineAttendance,
  offlineUpsertParty,
  offlineUpsertProduct,
  offlineArchiveProduct,
  localTrialBalance,
  localAccountBalance,
  localAccountBalanceByCode,
  localAccountBalances,
  localAccountLedger,
  localAccountLedgerByCode,
  localAccountPostings,
  localPartyStatement,
  localPartyBalance,
  localFinancialReport,
  localPartyAging,
  localAgingOfParties,
} satisfies Partial<Record<EngineMember, unknown>>;

/**
 * Taken from the value and not from the union, so a name that stands only in `EngineMember` is
 * missing here until the object has it too. `satisfies` checks the keys but leaves each member its
 * own type; with `Partial<Record<EngineMember, unknown>>` as an annotation, `offlineSale` would be
 * an optional `unknown` and no caller could call it without a cast. `Money` is the one key that
 * differs from its import: it carries `MoneyValue`, type and all. Dropping or renaming a key
 * therefore shows up as a compile error wherever this type is used.
 */
export type OfflineEngine = typeof offlineEngine;
