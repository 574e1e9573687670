import { CodedError } from '#shared/errors.ts';
import { getImageRuntime, type ImageRuntime } from './image-runtime.ts';

const maxCloudOutputBytes = 20 * 1024 * 1024;

/** Encodes a cloud task's file for a page. A TIFF image becomes a PNG, because browsers cannot show it. */
export async function encodeCloudArtifactFilePreview(
  fileName: string,
  bytes: Buffer,
  mediaType: string,
  images: Pick<ImageRuntime, 'convertImageFileToPng'> = getImageRuntime(),
): Promise<{ kind: 'file'; base64: string; mediaType: string }> {
  if (!/\.tiff?$/i.test(fileName))
    return { kind: 'file', base64: bytes.toString('base64'), mediaType };
  const png = await images.convertImageFileToPng(bytes).catch((cause: unknown) => {
    throw new CodedError('ARTIFACT_PREVIEW_FAILED', { cause });
  });
  if (png.length > maxCloudOutputBytes) throw new CodedError('ARTIFACT_PREVIEW_TOO_LARGE');
  return { kind: 'file', base64: png.toString('base64'), mediaType: 'image/png' };
}
