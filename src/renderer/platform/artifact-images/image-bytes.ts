import { CodedError } from '#shared/errors.ts';

export const maxDownloadBytes = 32 * 1024 * 1024;

type ArtifactImageErrorCode =
  | 'fetch'
  | 'too-large'
  | 'unsupported'
  | 'metadata-mismatch'
  | 'encode';

export class ArtifactImageError extends CodedError {
  constructor(code: ArtifactImageErrorCode) {
    super(code);
  }
}

/** Downloads a body without ever holding much more than the cap. */
export async function fetchWithSizeCap(
  url: string,
  signal: AbortSignal,
  { fetch = globalThis.fetch, maxBytes = maxDownloadBytes } = {},
): Promise<Uint8Array<ArrayBuffer>> {
  const response = await fetch(url, { credentials: 'omit', mode: 'cors', signal });
  if (!response.ok || !response.body) throw new ArtifactImageError('fetch');
  const reader = response.body.getReader();
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  try {
    if (Number(response.headers.get('content-length')) > maxBytes)
      throw new ArtifactImageError('too-large');
    for (let total = 0; ;) {
      signal.throwIfAborted();
      const { done, value } = await reader.read();
      if (done) break;
      total += value.length;
      if (total > maxBytes) throw new ArtifactImageError('too-large');
      chunks.push(value);
    }
  } finally {
    await reader.cancel().catch(() => {});
    reader.releaseLock();
  }
  return new Uint8Array(await new Blob(chunks).arrayBuffer());
}

/** Returns the type of a still JPEG, PNG or WebP image. Throws "unsupported" for anything else. */
export function sniffImageType(bytes: Uint8Array): 'image/jpeg' | 'image/png' | 'image/webp' {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const text = (at: number, length = 4): string =>
    String.fromCharCode(...bytes.subarray(at, at + length));
  if (text(0, 3) === '\xFF\xD8\xFF') return 'image/jpeg';
  if (text(0) === '\x89PNG') {
    for (let at = 8; at + 12 <= bytes.length; at += 12 + view.getUint32(at)) {
      if (text(at + 4) === 'acTL') throw new ArtifactImageError('unsupported');
    }
    return 'image/png';
  }
  if (text(0) !== 'RIFF' || text(8) !== 'WEBP') throw new ArtifactImageError('unsupported');
  for (let at = 12; at + 8 <= bytes.length;) {
    const name = text(at);
    const hasAnimationFlag = name === 'VP8X' && ((bytes[at + 8] ?? 0) & 2) !== 0;
    if (name === 'ANIM' || name === 'ANMF' || hasAnimationFlag)
      throw new ArtifactImageError('unsupported');
    const size = view.getUint32(at + 4, true);
    at += 8 + size + (size % 2);
  }
  return 'image/webp';
}
