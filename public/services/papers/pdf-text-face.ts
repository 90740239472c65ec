/*
 * Registers TrueType and the Arabic shaper with fontkit's core on import, before any font is
 * opened, then turns bytes into a face that can lay out text.
 */
import { create, type Font, registerFormat, registerShaper } from 'fontkit/core';
import { TTFFont } from 'fontkit/formats/TTFFont';
import { ArabicShaper } from 'fontkit/shapers/ArabicShaper';

/** A font as far as PDFs draw with it. */
export type TextFace = Pick<Font, 'unitsPerEm' | 'hasGlyphForCodePoint' | 'layout'>;

registerFormat(TTFFont);
registerShaper(ArabicShaper);

export function createFace(bytes: Uint8Array): TextFace {
  const font = create(bytes);
  if (!font || !('layout' in font)) throw new Error('The PDF font is damaged');
  return font;
}
