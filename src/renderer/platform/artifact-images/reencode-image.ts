import { ArtifactImageError, maxDownloadBytes, sniffImageType } from './image-bytes.ts';
import { checkImageProvenance } from './image-provenance.ts';

const maxOutputBytes = 16 * 1024 * 1024;
const artwork = `<svg xmlns="http://www.w3.org/2000/svg" width="80" height="48" viewBox="0 0 80 48">
<rect width="80" height="48" rx="12" fill-opacity=".45"/>
<path d="M20 36l11-24 11 24M24 28h14M55 12v24" fill="none" stroke="white" stroke-width="4"/></svg>`;

/** Draws the visible watermark on a still image that declares itself made by AI and unmarked. */
export async function reencodeImage(
  bytes: Uint8Array<ArrayBuffer>,
  signal: AbortSignal,
): Promise<Blob> {
  signal.throwIfAborted();
  if (bytes.length > maxDownloadBytes) throw new ArtifactImageError('too-large');
  if (!checkImageProvenance(bytes)) throw new ArtifactImageError('metadata-mismatch');
  const type = sniffImageType(bytes);
  const url = URL.createObjectURL(new Blob([bytes], { type }));
  const canvas = document.createElement('canvas');
  try {
    const image = await loadImage(url, signal);
    const watermark = await loadImage(`data:image/svg+xml,${encodeURIComponent(artwork)}`, signal);
    signal.throwIfAborted();
    canvas.width = image.naturalWidth;
    canvas.height = image.naturalHeight;
    const context = canvas.getContext('2d');
    if (!context) throw new ArtifactImageError('encode');
    context.drawImage(image, 0, 0);
    context.drawImage(watermark, ...placeWatermark(canvas));
    const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, 0.92));
    if (!blob) throw new ArtifactImageError('encode');
    signal.throwIfAborted();
    if (blob.size > maxOutputBytes) throw new ArtifactImageError('too-large');
    return blob;
  } finally {
    URL.revokeObjectURL(url);
    // This frees the decoded pixels at once.
    canvas.width = 0;
    canvas.height = 0;
  }
}

/** Returns x, y, width and height of a rectangle in the lower right corner. */
function placeWatermark({ width, height }: HTMLCanvasElement): [number, number, number, number] {
  const unit = Math.min(width, height) / 50;
  return [width - 6 * unit, height - 4 * unit, 5 * unit, 3 * unit];
}

function loadImage(url: string, signal: AbortSignal): Promise<HTMLImageElement> {
  signal.throwIfAborted();
  const image = new Image();
  const stop = (): void => image.removeAttribute('src');
  signal.addEventListener('abort', stop, { once: true });
  image.src = url;
  return image
    .decode()
    .then(
      () => image,
      () => {
        throw signal.aborted ? signal.reason : new ArtifactImageError('unsupported');
      },
    )
    .finally(() => signal.removeEventListener('abort', stop));
}
