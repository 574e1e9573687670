import { readFile } from 'node:fs/promises';
import { connect } from 'node:net';
import type { Readable, Writable } from 'node:stream';
import * as z from 'zod';
import { isRecord } from '#shared/json.ts';
import { createPipeFrameParser, encodePipeFrame } from '../server/pipe-frames.ts';

/** Names the file that says where the relay listens. The wrapper script sets it. */
export const PORT_FILE_VARIABLE = 'NUVIKWORK_BROWSER_RELAY';

/** The browser disconnects a program that sends a longer message. */
const maxBrowserMessageBytes = 1024 * 1024;

const portFileSchema = z.object({ nativePipePath: z.string().min(1) });

/**
 * Passes messages between the browser, on the standard streams, and the relay. Both use the same frames. Resolves when
 * either side has gone. Rejects if the relay does not run.
 */
export async function runNativeHost(
  portFile: string,
  { input, output }: { input: Readable; output: Writable },
): Promise<void> {
  const { nativePipePath } = portFileSchema.parse(JSON.parse(await readFile(portFile, 'utf8')));
  const relay = connect(nativePipePath);
  await new Promise<void>((resolve, reject) => {
    relay.once('connect', resolve);
    relay.once('error', reject);
  });
  const toBrowser = (message: unknown): void => void output.write(encode(message));
  const answerTooLarge = (message: unknown): void => {
    if (!isRecord(message)) return;
    const error = { message: 'This is too much for the browser. Send it in pieces.' };
    relay.write(encode({ id: message.id, error }));
  };
  const parse = createPipeFrameParser(
    (message) => {
      const isTooLarge = encode(message).length > maxBrowserMessageBytes;
      (isTooLarge ? answerTooLarge : toBrowser)(message);
    },
    () => {},
    () => relay.destroy(),
  );
  const ended = new Promise<void>((resolve) => {
    relay.once('close', () => resolve());
    input.once('close', () => resolve());
    input.once('end', () => resolve());
  });
  // A relay that quits breaks the connection; "close" follows.
  relay.on('error', () => {});
  output.on('error', () => relay.destroy());
  relay.on('data', parse);
  toBrowser({ method: 'connected' });
  input.pipe(relay);
  await ended;
  relay.destroy();
}

function encode(message: unknown): Buffer {
  return encodePipeFrame(JSON.stringify(message));
}
