/** How long somebody has who agreed on nothing else: customers to pay for what they bought on account, and the business its bills. */
export const DAYS_TO_PAY = 30;

/** Nobody agrees on more. */
export const MOST_DAYS_TO_PAY = 3650;
