/*
 * Holds the CSS for full amounts and scroll hints under #zarlenRoot as one string. Both are kept
 * out of the layout by default and appear only in the phone block, a full value only while it
 * lacks the hidden attribute. In print the table scroller gives up its own box, so the table lies
 * in the page as if it weren't wrapped.
 */
import { PHONE_SCREEN } from './forest-ledger-page.ts';

/**
 * The base rule and the phone rule for the scroll hint are equally specific, so the phone block
 * must come later to win.
 */
export const styles = `
#zarlenRoot :is([data-financial-full-value], .financial-scroll-hint) {
  display: none;
}

@media ${PHONE_SCREEN} {
  #zarlenRoot [data-financial-full-value]:not([hidden]) {
    display: block;
    width: 100%;
    flex-basis: 100%;
    grid-column: 1 / -1;
    color: var(--ink);
    font-size: var(--text-note);
    font-variant-numeric: tabular-nums;
    font-weight: 500;
    direction: ltr;
    overflow-wrap: anywhere;
    text-align: end;
  }
  #zarlenRoot :has(> [data-financial-full-value]:not([hidden])) {
    flex-wrap: wrap;
  }
  #zarlenRoot input:is([inputmode="decimal"], [type="number"]) {
    direction: ltr;
    text-align: end;
  }
  #zarlenRoot .financial-scroll-hint {
    display: block;
    margin-block: 0 var(--space-2);
    color: var(--muted);
    font-size: var(--text-note);
  }
  #zarlenRoot .financial-table-scroll {
    min-width: 0;
    max-width: 100%;
  }
  #zarlenRoot :is(.financial-table-scroll, [data-financial-region]) {
    overflow-x: auto;
    overscroll-behavior-inline: contain;
  }
  #zarlenRoot [data-financial-region]:focus-visible {
    outline: 2px solid var(--primary);
    outline-offset: -2px;
  }
}

@media print {
  #zarlenRoot .financial-table-scroll {
    display: contents;
  }
}`;
