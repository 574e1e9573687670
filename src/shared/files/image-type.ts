const signatures = {
  png: /^\x89PNG\r\n/,
  jpg: /^\xff\xd8\xff/,
  gif: /^GIF8[79]a/,
  webp: /^RIFF[^]{4}WEBP/,
  bmp: /^BM[^]{4}\0{4}/,
  tiff: /^(?:II\*\0|MM\0\*)/,
  svg: /^(?:\xef\xbb\xbf)?\s*(?:<\?xml|<!--|<!DOCTYPE svg|<svg)[^]*?<svg[\s>]|^\s*<svg[\s>]/i,
};

/** The media types of the images that every model server accepts, by the usual ending of such files. */
export const commonImageTypes: Partial<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  gif: 'image/gif',
  webp: 'image/webp',
};

/** Data addresses that browsers draw in bounded time. A crafted SVG file freezes them. */
export const bitmapAddress =
  /^data:image\/(?:png|jpe?g|gif|webp|avif|bmp|x-icon|vnd\.microsoft\.icon)[;,]/i;

export type ImageType = keyof typeof signatures;

/** Returns the type that the first bytes state. Whether the rest is an image is for a reader process to find out. */
export function readImageType(bytes: Uint8Array): ImageType | undefined {
  const start = Buffer.from(bytes.subarray(0, 4096)).toString('latin1');
  const types = Object.keys(signatures) as ImageType[];
  return types.find((type) => signatures[type].test(start));
}
