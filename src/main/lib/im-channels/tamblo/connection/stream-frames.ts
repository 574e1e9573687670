import * as z from 'zod';
import { parseJson } from '#shared/json.ts';

const frameSchema = z.object({
  type: z.enum(['SYSTEM', 'EVENT', 'CALLBACK']),
  headers: z.object({ topic: z.string(), messageId: z.string() }),
  /** JSON text. */
  data: z.string().catch('{}'),
});

export type StreamFrame = z.infer<typeof frameSchema>;

export function readFrame(text: string): StreamFrame | undefined {
  return frameSchema.safeParse(parseJson(text)).data;
}

/** Tells the platform that an event was handled. After any other code than 200 the event comes again. */
export function acknowledge({ headers }: StreamFrame, code = 200, data = '{}'): string {
  const { messageId } = headers;
  return JSON.stringify({
    code,
    headers: { messageId, contentType: 'application/json' },
    message: code === 200 ? 'OK' : 'Not handled',
    data,
  });
}
