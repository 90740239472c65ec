import { html, safeHtml, type TrustedMarkup } from '../core/markup.ts';
import { ownText } from '../core/phrases.ts';

export interface NamedProduct {
  readonly name: string;
  /** An address of the application's own, or the picture itself as a data address: others aren't asked for. */
  readonly image?: string;
}

/** A product by its picture, or else its first letter, and its name; `about` stands below. */
export const productCell = ({ name, image }: NamedProduct, about: string | TrustedMarkup): TrustedMarkup =>
  safeHtml(html`<span class="product-cell">
    <span class="product-cell__face" aria-hidden="true" data-no-i18n>${faceOf(name, image)}</span>
    <span><b>${ownText(name)}</b><small class="muted">${ownText(about)}</small></span>
  </span>`);

function faceOf(name: string, image = ''): string | TrustedMarkup {
  const isOwn = /^(?:data:image\/|\/(?![/\\]))/i.test(image);
  if (isOwn) return safeHtml(html`<img src="${image}" alt="" loading="lazy">`);
  return [...name][0]?.toUpperCase() ?? '?';
}
