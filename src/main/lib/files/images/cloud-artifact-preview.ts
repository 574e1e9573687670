import { readPicture } from '#platform/reader-process/read-picture.ts';
import { CodedError } from '#shared/errors.ts';

/** Encodes a cloud task's file for a page. A TIFF image becomes a PNG, because browsers cannot show it. */
export async function encodeCloudArtifactFilePreview(
  fileName: string,
  bytes: Buffer,
  mediaType: string,
): Promise<{ kind: 'file'; base64: string; mediaType: string }> {
  if (!/\.tiff?$/i.test(fileName))
    return { kind: 'file', base64: bytes.toString('base64'), mediaType };
  const drawn = await readPicture('drawPicture', bytes, { format: 'png' });
  if (!drawn) throw new CodedError('ARTIFACT_PREVIEW_FAILED');
  return { kind: 'file', base64: drawn.data, mediaType: drawn.mediaType };
}
