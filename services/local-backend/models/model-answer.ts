import * as z from 'zod';

/** Texts in pieces leave as they are; one text is cut into pieces of a few words. */
const piecesSchema = z.union([z.string(), z.array(z.string())]);

/** What a model says to one request, and how it goes wrong. */
export const modelAnswerSchema = z.strictObject({
  /** Only for a request with this text somewhere in its body; others wait for the next answer. */
  match: z.string().optional(),
  /** Milliseconds before the answer begins. */
  wait: z.number().nonnegative().default(0),
  error: z
    .strictObject({
      status: z.int().min(400).max(599),
      message: z.string().default('Arranged by a test.'),
      retryAfterSeconds: z.number().optional(),
    })
    .optional(),
  thinking: piecesSchema.default([]),
  text: piecesSchema.default([]),
  toolCalls: z
    .array(z.strictObject({ name: z.string(), input: z.record(z.string(), z.unknown()) }))
    .default([]),
  /** Milliseconds between pieces; 0.5 makes 2,000 pieces a second. */
  pause: z.number().nonnegative().default(0),
  /** The last block stays open: the connection breaks or falls silent, or an error ends the stream. */
  end: z.enum(['complete', 'cut', 'hang', 'error']).default('complete'),
  stopReason: z.string().optional(),
});

export type ModelAnswerInput = z.input<typeof modelAnswerSchema>;
export type ModelAnswer = z.output<typeof modelAnswerSchema>;
