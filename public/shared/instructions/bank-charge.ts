/** Money that somebody charged or kept, as a bank does. The name need not be a bank's. */
export interface Taken {
  readonly name: string;
  readonly amount: string;
  /** The bank kept the amount back: "kaat liye". */
  readonly isDeducted: boolean;
}

/** Takes a folded sentence, such as "hbl ne 500 liye" and "hbl charged 500". */
export function takenBy(text: string): Taken | null {
  const { name, amount } = TAKEN.map((words) => words.exec(text)?.groups).find(Boolean) ?? {};
  return name && amount ? { name, amount: amount.replaceAll(',', ''), isDeducted: /\bkaa?t/.test(text) } : null;
}

const MONEY = String.raw`(?:rs )?(?<amount>\d[\d,]*(?:\.\d+)?)(?: (?:rs|rupay))?`;
const CHARGES = '(?: (?:as |for |in |ka |ke )?(?:(?:sms|service|account|bank) )?charges?)?';
const TAKEN = [
  String.raw`(?<name>\D+?) ne ${MONEY}${CHARGES} (?:liy[ae]|kaa?t[ae]?|charge|deduct)(?: (?:liy[ae]|kiy[ae]|hain))*`,
  String.raw`(?<name>\D+?) (?:charged|deducted|cut) (?:(?:us|me|mein) )?${MONEY}${CHARGES}`,
].map((words) => new RegExp(`^${words}$`));
