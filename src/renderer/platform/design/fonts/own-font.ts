import address from './inter-latin.woff2?url';

let font: Promise<Blob> | undefined;

/** Returns the file of the font "Inter", for drawings and frames, which cannot load the page's fonts. */
export function readOwnFont(): Promise<Blob> {
  font ??= fetch(address).then((answer) => answer.blob());
  return font;
}
