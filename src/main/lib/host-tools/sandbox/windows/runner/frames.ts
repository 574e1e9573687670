import * as z from 'zod';

const maxFrameBytes = 4 * 1024 * 1024;
const operationSchema = z.enum(['read', 'list', 'write', 'create', 'delete', 'rename']);

const hookRequestSchema = z.object({
  requestId: z.string(),
  /** The Windows function that the program called. */
  api: z.string(),
  operation: operationSchema,
  objectType: z.enum(['file', 'directory']),
  path: z.string(),
  normalizedPath: z.string().optional(),
  targetPath: z.string().optional(),
  metadataOnly: z.boolean().optional(),
  /** The program that asks. */
  imagePath: z.string().optional(),
  knownFolderContext: z.string().optional(),
});
export type HookRequest = z.infer<typeof hookRequestSchema>;

const accessEventSchema = z.object({
  requestId: z.string().optional(),
  operation: operationSchema,
  path: z.string().optional(),
  targetPath: z.string().optional(),
  result: z.string(),
});
export type AccessEvent = z.infer<typeof accessEventSchema>;

/** Validates what the runner and the hooks send. Each frame that asks something waits for an answer with its id. */
export const ipcFrameSchema = z.discriminatedUnion('type', [
  hookRequestSchema.extend({ type: z.literal('access_request') }),
  accessEventSchema.extend({ type: z.literal('access_event') }),
  z.object({
    type: z.literal('process_request'),
    requestId: z.string(),
    imagePath: z.string(),
    commandLine: z.string(),
    mergeStderr: z.boolean().default(false),
  }),
  z.object({ type: z.literal('startup_failure'), failure: z.unknown() }),
]);
export type VzxIpcFrame = z.infer<typeof ipcFrameSchema>;

export function encodeVzxIpcFrame(value: unknown): Buffer {
  const payload = Buffer.from(JSON.stringify(value));
  const length = Buffer.alloc(4);
  length.writeUInt32LE(payload.length);
  return Buffer.concat([length, payload]);
}

/** Returns the whole frames, and the bytes to put in front of the next chunk. Throws for a malformed frame. */
export function decodeVzxIpcFrames(buffer: Buffer): { frames: unknown[]; remainder: Buffer } {
  const frames: unknown[] = [];
  let remainder = buffer;
  while (remainder.length >= 4) {
    const length = remainder.readUInt32LE(0);
    if (length === 0 || length > maxFrameBytes)
      throw new Error(`Invalid sandbox IPC frame length: ${length}`);
    if (remainder.length < 4 + length) break;
    frames.push(JSON.parse(remainder.toString('utf8', 4, 4 + length)));
    remainder = remainder.subarray(4 + length);
  }
  return { frames, remainder };
}
