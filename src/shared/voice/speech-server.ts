import * as z from 'zod';

export const speechServerPath = '/speech/server';

/** A server that speaks the common transcriptions API (`POST /v1/audio/transcriptions`). */
export const speechServerSchema = z.object({
  // Browsers accept spaces in the name of a host and encode them.
  url: z.url({ protocol: /^https?$/, hostname: /^[^%]+$/ }),
  apiKey: z.string().trim().max(4000).optional(),
  /** Servers with a single model ignore it. */
  model: z.string().trim().max(200).optional(),
});

export type SpeechServer = z.infer<typeof speechServerSchema>;

export const speechStatusSchema = z.object({
  server: speechServerSchema.omit({ apiKey: true }).nullable(),
  /** Says why a server was not saved. */
  failure: z.enum(['unreachable', 'refused', 'unsuitable']).optional(),
});

export type SpeechStatus = z.infer<typeof speechStatusSchema>;
