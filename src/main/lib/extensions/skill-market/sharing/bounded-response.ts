import { CodedError } from '#shared/errors.ts';

/** Returns the whole body. Stops reading as soon as it exceeds a positive limit. */
export async function readResponseBufferWithLimit(
  response: Response,
  limitBytes: number,
): Promise<Buffer> {
  const limit = Number.isFinite(limitBytes) && limitBytes > 0 ? limitBytes : Infinity;
  const assertSize = (bytes: number): void => {
    if (bytes > limit) throw new CodedError('SHARE_DOWNLOAD_SIZE_LIMIT_EXCEEDED');
  };
  if (Number(response.headers.get('content-length')) > limit) {
    await response.body?.cancel().catch(() => {});
    assertSize(Infinity);
  }
  const chunks: Uint8Array[] = [];
  let total = 0;
  // Leaving the loop cancels the stream and releases its lock.
  for await (const chunk of response.body ?? []) {
    total += chunk.length;
    assertSize(total);
    chunks.push(chunk);
  }
  return Buffer.concat(chunks);
}
