import * as z from 'zod';

/** An array is streamed one element per delta. A string is split into deltas of a few words. */
const piecesSchema = z.union([z.string(), z.array(z.string())]);

/** Describes the model's answer to one request, including any injected fault. */
export const modelAnswerSchema = z.strictObject({
  /** Reserves the answer for a request whose body contains this text. */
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
  /** Begins the text with the user's latest message in quotation marks, which shows what the model answers. */
  quotesQuestion: z.boolean().default(false),
  toolCalls: z
    .array(z.strictObject({ name: z.string(), input: z.record(z.string(), z.unknown()) }))
    .default([]),
  /** Milliseconds between deltas; 0.5 gives 2,000 deltas a second. */
  pause: z.number().nonnegative().default(0),
  /** Any value but "complete" leaves the last block open: the connection breaks, hangs, or sends an error. */
  end: z.enum(['complete', 'cut', 'hang', 'error']).default('complete'),
  stopReason: z.string().optional(),
});

export type ModelAnswerInput = z.input<typeof modelAnswerSchema>;
export type ModelAnswer = z.output<typeof modelAnswerSchema>;
