import { createReadStream, createWriteStream } from 'node:fs';
import { rm } from 'node:fs/promises';
import { Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { Decompress } from 'fzstd';

/** Decompresses a file. A failure names the step that failed and leaves no partial destination. */
export async function decompressZstd(source: string, destination: string): Promise<void> {
  let failedStep: string | undefined;
  const noteFailure = (step: string) => () => (failedStep ??= step);
  try {
    await pipeline(
      createReadStream(source).once('error', noteFailure('Read')),
      createDecompressor().once('error', noteFailure('Decompression')),
      createWriteStream(destination).once('error', noteFailure('Write')),
    );
  } catch (cause) {
    await rm(destination, { force: true });
    throw new Error(`${failedStep ?? 'Write'} failed: ${(cause as Error).message}`, { cause });
  }
}

function createDecompressor(): Transform {
  // The decoder reuses its buffers, so each block is copied.
  const decoder = new Decompress((block) => stream.push(Buffer.from(block)));
  const feed = (chunk: Uint8Array, isLast: boolean, done: (error?: Error) => void): void => {
    try {
      decoder.push(chunk, isLast);
    } catch (error) {
      return done(error as Error);
    }
    done();
  };
  const stream: Transform = new Transform({
    transform: (chunk: Buffer, _encoding, done) => feed(chunk, false, done),
    flush: (done) => feed(new Uint8Array(), true, done),
  });
  return stream;
}
