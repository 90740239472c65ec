/** The logo of the paper that is made just now. */
let loaded: HTMLImageElement | undefined;

/**
 * Loads the logo before its paper is laid out: a browser prints at once, and a picture that is new to the page comes only
 * after that. One that can't be loaded is left out.
 */
export async function loadLogo(logo: string): Promise<void> {
  if (!logo || loaded?.src === logo) return;
  try {
    const image = new Image();
    image.alt = '';
    image.src = logo;
    await image.decode();
    loaded = image;
  } catch {
    // The logo can't be read. Papers have the business's name in any case.
  }
}

/** Puts the loaded picture itself where the paper names it. */
export function placeLogo(paper: ParentNode): void {
  for (const image of paper.querySelectorAll<HTMLImageElement>('.doc-identity img')) {
    if (loaded && image !== loaded && image.src === loaded.src && image.ownerDocument === loaded.ownerDocument) {
      image.replaceWith(loaded);
    }
  }
}
