import { ENTITY_KINDS, entityKind } from '../../../packages/sync/entity-kinds.ts';
import { nameKey } from '../../shared/own-codes.ts';
import { publish } from '../../shared/publish.ts';
import { fromMinor } from '../../shared/pull-book/amounts.ts';
import { applyChanges, categoriesFirst } from '../../shared/pull-book/apply.ts';
import {
  markNameCollisions,
  partyById,
  partyByUniqueName,
  put,
  putDoc,
  putParty,
} from '../../shared/pull-book/merge.ts';

const namesOf = (isFinancial: boolean) =>
  Object.keys(ENTITY_KINDS).filter((name) => entityKind(name)?.isFinancial === isFinancial);

/** Brings the server's changes into the lists of the shell, without the device book and the offline engine. */
export const pullBook = {
  apply: applyChanges,
  categoriesFirst,
  fromMinor,
  put,
  putParty,
  putDoc,
  nameKey,
  partyByUniqueName,
  partyById,
  markNameCollisions,
  FINANCIAL_ENTITIES: namesOf(true),
  /** What a device may miss: it shows an old name then, never a wrong figure. */
  PRESENTATIONAL_ENTITIES: namesOf(false),
};

declare global {
  var ZarlenPullBook: typeof pullBook | undefined;
}

export const installPullBook = () => publish('ZarlenPullBook', pullBook, { freeze: false });
