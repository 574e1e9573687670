/** Reads a stream to its end. Throws `tooLarge()` as soon as it exceeds the limit, whatever length was declared. */
export async function readAtMost(
  stream: ReadableStream<Uint8Array>,
  maximumBytes: number,
  tooLarge: () => Error,
): Promise<Uint8Array<ArrayBuffer>> {
  const reader = stream.getReader();
  const chunks: Uint8Array[] = [];
  let length = 0;
  try {
    for (let next = await reader.read(); !next.done; next = await reader.read()) {
      length += next.value.length;
      if (length > maximumBytes) throw tooLarge();
      chunks.push(next.value);
    }
  } finally {
    // The stream may have failed already; its own error is the one to report.
    await reader.cancel().catch(() => {});
    reader.releaseLock();
  }
  const bytes = new Uint8Array(length);
  let offset = 0;
  for (const chunk of chunks) {
    bytes.set(chunk, offset);
    offset += chunk.length;
  }
  return bytes;
}
