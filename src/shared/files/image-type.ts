const types = {
  png: { mediaType: 'image/png', signature: /^\x89PNG\r\n/ },
  jpg: { mediaType: 'image/jpeg', signature: /^\xff\xd8\xff/ },
  gif: { mediaType: 'image/gif', signature: /^GIF8[79]a/ },
  webp: { mediaType: 'image/webp', signature: /^RIFF[^]{4}WEBP/ },
  avif: { mediaType: 'image/avif', signature: /^[^]{4}ftypavi[fs]/ },
  bmp: { mediaType: 'image/bmp', signature: /^BM[^]{4}\0{4}/ },
  ico: { mediaType: 'image/x-icon', signature: /^\0\0[^\0]\0/ },
  tiff: { mediaType: 'image/tiff', signature: /^(?:II\*\0|MM\0\*)/ },
  svg: {
    mediaType: 'image/svg+xml',
    signature:
      /^(?:\xef\xbb\xbf)?\s*(?:<\?xml|<!--|<!DOCTYPE svg|<svg)[^]*?<svg[\s>]|^\s*<svg[\s>]/i,
  },
};

/** The usual ending of such files. */
export type ImageType = keyof typeof types;

export interface ImageFormat {
  extension: ImageType;
  mediaType: string;
}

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

/** Returns the format that the first bytes state. Whether the rest is an image is for a reader process to find out. */
export function readImageFormat(bytes: Uint8Array): ImageFormat | undefined {
  const start = Buffer.from(bytes.subarray(0, 4096)).toString('latin1');
  const extension = (Object.keys(types) as ImageType[]).find((type) =>
    types[type].signature.test(start),
  );
  return extension && { extension, mediaType: types[extension].mediaType };
}

/** Like `readImageFormat`, for images that cannot hold scripts. Their first 12 bytes are enough. */
export function readBitmapFormat(bytes: Uint8Array): ImageFormat | undefined {
  const format = readImageFormat(bytes);
  return format?.extension === 'svg' ? undefined : format;
}
