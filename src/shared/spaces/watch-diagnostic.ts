import * as z from 'zod/mini';

const hash = z.string().check(z.regex(/^[\da-zA-Z-]{1,64}$/));
const word = z.string().check(z.regex(/^[A-Za-z][\w.-]{0,63}$/));

/** What a page tells about its watches. It has no field in which a text of the user could stand. */
export const watchDiagnosticSchema = z.strictObject({
  contextId: z.string().check(z.maxLength(64)),
  event: z.string().check(z.regex(/^client\.watch\.[a-z_.]{1,64}$/)),
  fields: z.strictObject({
    kind: z.optional(z.enum(['conversation', 'window', 'attention', 'ask_human', 'other'])),
    watchHash: z.optional(hash),
    groupHash: z.optional(hash),
    groupGeneration: z.optional(z.int()),
    readAttemptHash: z.optional(hash),
    watchState: z.optional(z.enum(['first_read', 'loaded'])),
    reconcileRequired: z.optional(z.boolean()),
    stage: z.optional(word),
    durationMs: z.optional(z.int().check(z.nonnegative())),
    outcome: z.optional(z.enum(['completed', 'failed', 'unknown'])),
    failureStage: z.optional(z.enum(['transport', 'decode', 'handler', 'receipt'])),
    code: z.optional(word),
    guardReason: z.optional(word),
    attemptHash: z.optional(hash),
    ownerHash: z.optional(hash),
    permissionChangeHash: z.optional(hash),
  }),
});
export type WatchDiagnostic = z.infer<typeof watchDiagnosticSchema>;
