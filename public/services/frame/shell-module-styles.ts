/*
 * Puts two style elements, one of them for phones, into the head once the front end's own style
 * sheet proves readable. `install` returns whether they are in place; after false nothing has been
 * added, and it can be called again.
 */
import type { ModuleStyles } from '../../shared/module-styles.ts';
import { publish } from '../../shared/publish.ts';
import phoneRules from '../../styles/shell/module-phone.css';
import pageRules from '../../styles/shell/module-screen.css';

const STYLE_ID = 'riridarez-module-style';
const PHONE_STYLE_ID = 'riridarez-mobile-module-style';
/**
 * Matches '/styles/app.css' and '/styles/app-3f2a.css?v=1', but not '/styles/apple.css'.
 */
const KIT_SHEET = /\/styles\/app(?:[.-]\w+)?\.css(?:[?#]|$)/;

/** Pages of the hosted front end look inside the shell as they do outside: its own rules stay out of them. */
export function createModuleStyles(): ModuleStyles {
  return {
    install() {
      if (document.getElementById(STYLE_ID)) return true;
      if (!hasKit()) {
        console.warn('[zarlenapp] the front end’s style sheet is not readable; server screens keep the shell styles');
        return false;
      }
      document.head.append(style(STYLE_ID, pageRules), style(PHONE_STYLE_ID, phoneRules));
      return true;
    },
  };
}

export const installModuleStyles = () => publish('ZarlenModuleStyles', createModuleStyles());

function hasKit(): boolean {
  const sheet = [...document.styleSheets].find(({ href }) => href && KIT_SHEET.test(href));
  try {
    // Reading the rules of a sheet from another origin can throw. No matching sheet, or one
    // without rules, counts as zero.
    return (sheet?.cssRules.length ?? 0) > 0;
  } catch {
    return false;
  }
}

function style(id: string, text: string): HTMLStyleElement {
  return Object.assign(document.createElement('style'), { id, textContent: text });
}
