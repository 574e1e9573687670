import { readDataUrl } from '../../desktop/read-data-url.ts';
import address from './inter-latin.woff2?url';

let font: Promise<Blob> | undefined;

/** Returns the file of the font "Inter", for drawings and frames, which cannot load the page's fonts. */
export function readOwnFont(): Promise<Blob> {
  font ??= fetch(address).then((answer) => answer.blob());
  return font;
}

/** Returns the style rule that brings the font "Inter" into a drawing or a frame, or an empty one without the file. */
export async function readOwnFontRule(): Promise<string> {
  const file = await readOwnFont().catch(() => undefined);
  if (!file) return '';
  return `@font-face { font-family: Inter; font-weight: 100 900; src: url(${await readDataUrl(file)}); }`;
}
