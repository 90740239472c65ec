/*
 * Turns a business's payment settings into the text that tells a customer how to pay. `payBlockOf`
 * does the work: it normalises both ids, gives up if neither is valid, and then joins the lines
 * that apply. `createPayBlock` bundles it with the two normalisers, and `installPayBlock` puts
 * that bundle on the page under a global name.
 */
import { groupThousands } from './group-thousands.ts';
import { normaliseIban, normaliseRaastId } from './payment-ids.ts';
import { publish } from './publish.ts';

/** The business's payment settings as the owner typed them. */
export interface PaymentSettings {
  payment_raast_id?: string | null;
  payment_iban?: string | null;
  payment_account_title?: string | null;
  payment_bank_name?: string | null;
}

/** The lines of a reminder that say how to pay. They move no money. */
export interface PayBlock {
  /** Empty when the settings hold neither a valid Raast ID nor a valid IBAN. */
  payBlock(
    settings: PaymentSettings | null | undefined,
    amount: string,
    currency: string,
    reference?: string | null,
    translate?: (phrase: string) => string,
  ): string;
  normaliseIban: typeof normaliseIban;
  normaliseRaastId: typeof normaliseRaastId;
}

declare global {
  var ZarlenPayBlock: PayBlock | undefined;
}

export function createPayBlock(): PayBlock {
  return { payBlock: payBlockOf, normaliseIban, normaliseRaastId };
}

/**
 * Call it once per page: `publish` throws when the name is taken. `freeze: false` leaves the
 * object open to additions.
 */
export const installPayBlock = () => publish('ZarlenPayBlock', createPayBlock(), { freeze: false });

export const payBlockOf: PayBlock['payBlock'] = (
  settings,
  amount,
  currency,
  reference,
  translate = (phrase) => phrase,
) => {
  const raastId = normaliseRaastId(settings?.payment_raast_id);
  const iban = normaliseIban(settings?.payment_iban);
  if (!raastId && !iban) return '';

  // Blank names drop out. The rest stand in brackets behind the IBAN, so with a Raast ID alone
  // they aren't shown.
  const holder = [settings?.payment_account_title, settings?.payment_bank_name].filter((text) => text?.trim());
  const lines = [
    translate('How to pay:'),
    raastId && `- Raast ID: ${raastId}`,
    iban && `- IBAN: ${inFours(iban)}${holder.length > 0 ? ` (${holder.join(', ')})` : ''}`,
    `${translate('Amount:')} ${currency} ${groupThousands(amount)}`,
    reference && `${translate('Reference:')} ${reference}`,
    translate('Please put the reference on your transfer so we can match it.'),
  ];
  return lines.filter(Boolean).join('\n');
};

function inFours(iban: string): string {
  // The lookahead wants a further character, so no space is left at the end: ABCDEFGH becomes
  // "ABCD EFGH".
  return iban.replace(/.{4}(?=.)/g, '$& ');
}
