import type { ModuleStyles } from '../../shared/module-styles.ts';
import { publish } from '../../shared/publish.ts';
import phoneRules from '../../styles/shell/module-phone.css';
import hostRules from '../../styles/shell/module-screen.css';

/** Weighs more than any rule of the shell: those name its root once. The two sheets above name it as well. */
export const MODULE_SCOPE = '#zarlenRoot#zarlenRoot .mod-body';

const STYLE_ID = 'riridarez-module-style';
const PHONE_STYLE_ID = 'riridarez-mobile-module-style';
const KIT_SHEET = /\/styles\/app(?:[.-]\w+)?\.css(?:[?#]|$)/;

/**
 * Screens of the hosted front end are drawn inside the shell, whose own rules would redraw them. So each rule of the
 * front end's sheet is repeated for the bodies of those screens alone, in the order in which it stands there.
 */
export function createModuleStyles(): ModuleStyles {
  return {
    install() {
      if (document.getElementById(STYLE_ID)) return true;
      const rules = kitRules();
      if (!rules?.length) {
        console.warn('[zarlenapp] the front end’s style sheet is not readable; server screens keep the shell styles');
        return false;
      }
      document.head.append(
        style(STYLE_ID, [hostRules, ...scopedRules(rules)].join('\n')),
        style(PHONE_STYLE_ID, phoneRules),
      );
      return true;
    },
  };
}

export const installModuleStyles = () => publish('ZarlenModuleStyles', createModuleStyles());

function kitRules(): CSSRuleList | undefined {
  const sheet = [...document.styleSheets].find(({ href }) => href && KIT_SHEET.test(href));
  try {
    return sheet?.cssRules;
  } catch {
    return undefined;
  }
}

function style(id: string, text: string): HTMLStyleElement {
  return Object.assign(document.createElement('style'), { id, textContent: text });
}

/** Keyframes, fonts and the like stay out: those of the sheet itself serve the copies too. */
export function scopedRules(rules: Iterable<CSSRule>): string[] {
  return [...rules].flatMap((rule) => {
    if (rule instanceof CSSStyleRule) return scopedRule(rule);
    if (rule instanceof CSSMediaRule) return scopedBlock(`@media ${rule.media.mediaText}`, rule.cssRules);
    if (rule instanceof CSSSupportsRule) return scopedBlock(`@supports ${rule.conditionText}`, rule.cssRules);
    return [];
  });
}

function scopedRule({ selectorText, style }: CSSStyleRule): string[] {
  const selectors = splitSelectors(selectorText).map(scopeSelector).filter(Boolean);
  return selectors.length > 0 && style.cssText ? [`${selectors.join(',')}{${style.cssText}}`] : [];
}

function scopedBlock(condition: string, rules: CSSRuleList): string[] {
  const inner = scopedRules(rules);
  return inner.length > 0 ? [`${condition}{\n${inner.join('\n')}\n}`] : [];
}

/** At the commas between selectors, not at those within brackets or quotes. */
export function splitSelectors(list: string): string[] {
  const selectors: string[] = [];
  let [start, depth, quote] = [0, 0, ''];
  for (let at = 0; at < list.length; at++) {
    const character = list.charAt(at);
    if (quote) {
      if (character === '\\') at++;
      else if (character === quote) quote = '';
    } else if (character === '"' || character === "'") {
      quote = character;
    } else if (character === '(' || character === '[') {
      depth++;
    } else if (character === ')' || character === ']') {
      depth--;
    } else if (character === ',' && depth === 0) {
      selectors.push(list.slice(start, at).trim());
      start = at + 1;
    }
  }
  return [...selectors, list.slice(start).trim()];
}

/** What a selector says about the document, such as its theme, and then what stands between that and its rest. */
const DOCUMENT_HEAD =
  /^((?:html|body|:root)(?:[.:[#][^\s>+~]*)?|\[\s*(?:data-theme|dir)\b[^\]]*\])(?:(\s*[>+~]\s*|\s+)(.*))?$/s;

/** Empty for a rule about the document itself, which has no place inside a screen. */
export function scopeSelector(selector: string): string {
  const [isAboutDocument, head, separator, rest] = DOCUMENT_HEAD.exec(selector) ?? [];
  if (isAboutDocument === undefined) return `${MODULE_SCOPE} ${selector}`;
  return rest && separator?.trim() === '' ? `${head} ${MODULE_SCOPE} ${rest}` : '';
}
