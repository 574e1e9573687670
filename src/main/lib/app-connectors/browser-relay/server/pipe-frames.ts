import { errorMessage } from '#shared/errors.ts';

/** A screenshot fits easily. Nobody can make the relay collect more. */
export const MAX_PIPE_FRAME_BYTES = 64 * 1024 * 1024;

const headerBytes = 4;

/** Encodes a JSON text as a frame: its length in four bytes, the lowest first, and the text. */
export function encodePipeFrame(text: string): Buffer {
  const body = Buffer.from(text);
  const header = Buffer.alloc(headerBytes);
  header.writeUInt32LE(body.length);
  return Buffer.concat([header, body]);
}

/**
 * Returns a function that takes the bytes of a connection and reports each message. A frame that is not JSON is
 * reported as an error and skipped. After an invalid length nothing can be read any more, so `onBroken` must close the
 * connection.
 */
export function createPipeFrameParser(
  onMessage: (message: unknown) => void,
  onError: (error: Error) => void,
  onBroken: () => void = () => {},
): (chunk: Buffer) => void {
  let chunks: Buffer[] = [];
  let buffered = 0;
  let needed = headerBytes;
  let isBroken = false;
  return (chunk) => {
    if (isBroken) return;
    chunks.push(chunk);
    buffered += chunk.length;
    // Joining the chunks only once per frame keeps large frames cheap.
    if (buffered < needed) return;
    let bytes = Buffer.concat(chunks);
    needed = headerBytes;
    while (bytes.length >= headerBytes) {
      const length = bytes.readUInt32LE();
      if (length === 0 || length > MAX_PIPE_FRAME_BYTES) {
        isBroken = true;
        chunks = [];
        onError(new Error('Invalid native relay pipe frame length'));
        onBroken();
        return;
      }
      needed = headerBytes + length;
      if (bytes.length < needed) break;
      const text = bytes.toString('utf8', headerBytes, needed);
      bytes = bytes.subarray(needed);
      needed = headerBytes;
      let message: unknown;
      try {
        message = JSON.parse(text);
      } catch (error) {
        onError(new Error(`Invalid native relay pipe frame: ${errorMessage(error)}`));
        continue;
      }
      onMessage(message);
    }
    chunks = [bytes];
    buffered = bytes.length;
  };
}
