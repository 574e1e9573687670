import type { CategoryLogger } from '#shared/logger.ts';
import { toImagePath } from '../../framework/platform-adapter/local-references.ts';

const imageExtensions = 'png|jpe?g|gif|webp';
const markdownImage = /!\[([^[\]\n]*)\]\(((?:(?!\]\()(?:\\.|[^()\\\n]|\([^()\n]*\)))+)\)/g;
/** Matches a path by itself or as inline code, but no part of a web address. */
const bareImagePath = new RegExp(
  String.raw`(?<![\p{L}\p{N}_./:-])(\x60?)(/[\p{L}\p{N}_./-]+\.(?:${imageExtensions}))(?![\p{L}\p{N}_/-])\1`,
  'giu',
);

/**
 * Uploads an image and returns its reference, or undefined if that failed. A bare path may only talk about a file, or
 * about a place on a website.
 */
type UploadImage = (file: string, isBarePath: boolean) => Promise<string | undefined>;

/** Replaces images on this computer by uploaded ones. Those that cannot be uploaded stay as they are written. */
export async function processLocalImages(
  text: string,
  upload: UploadImage,
  log: CategoryLogger,
): Promise<string> {
  const images = Array.from(text.matchAll(markdownImage), ([written, alt, address = '']) => ({
    written,
    alt,
    file: toImagePath(address),
  })).filter(({ file }) => file !== undefined);
  log.debug('Processing local images in markdown', { count: images.length });
  let processed = text;
  for (const { written, alt, file } of images) {
    const reference = await upload(file ?? '', false);
    if (reference) processed = processed.replaceAll(written, () => `![${alt}](${reference})`);
  }

  const paths = Array.from(processed.matchAll(bareImagePath)).filter(
    ({ index }) => !processed.slice(Math.max(0, index - 10), index).includes(']('),
  );
  log.debug('Processing bare image paths', { count: paths.length });
  // From the end, so that the earlier positions stay valid.
  for (const { 0: written, 2: file = '', index } of paths.toReversed()) {
    const reference = await upload(file, true);
    if (!reference) continue;
    const rest = processed.slice(index + written.length);
    processed = `${processed.slice(0, index)}![](${reference})${rest}`;
  }
  return processed;
}
