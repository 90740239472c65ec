/**
 * The picture as a JPEG data address, made smaller so that no side is longer than `max` pixels. JPEG knows no
 * transparency, so what was transparent becomes white, as on paper.
 */
export async function fileToDataUrl(file: Blob, max = 400): Promise<string> {
  const image = await decoded(file);
  const scale = Math.min(1, max / Math.max(image.naturalWidth, image.naturalHeight));
  const canvas = document.createElement('canvas');
  canvas.width = Math.max(1, Math.round(image.naturalWidth * scale));
  canvas.height = Math.max(1, Math.round(image.naturalHeight * scale));
  const drawing = canvas.getContext('2d');
  if (!drawing) throw new Error('Could not read image');
  drawing.fillStyle = '#fff';
  drawing.fillRect(0, 0, canvas.width, canvas.height);
  drawing.imageSmoothingQuality = 'high';
  drawing.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/jpeg', 0.75);
}

async function decoded(file: Blob): Promise<HTMLImageElement> {
  const address = URL.createObjectURL(file);
  try {
    const image = new Image();
    image.src = address;
    await image.decode();
    return image;
  } catch (cause) {
    throw new Error('Could not read image', { cause });
  } finally {
    URL.revokeObjectURL(address);
  }
}
