import * as z from 'zod';

export const mediaTasksPath = '/vendors/tasks';
export const mediaServerPath = '/vendors/server';

const model = z.string().trim().max(200).optional();

/** A server that speaks the common images, speech and videos API. Each kind needs the name of its model. */
export const mediaServerSchema = z.object({
  url: z.url({ protocol: /^https?$/ }),
  apiKey: z.string().trim().optional(),
  imageModel: model,
  speechModel: model,
  videoModel: model,
});

export type MediaServer = z.infer<typeof mediaServerSchema>;

export const mediaStatusSchema = z.object({
  server: mediaServerSchema.omit({ apiKey: true }).nullable(),
  /** The generation routes that can be served. */
  routes: z.array(z.string()),
  /** Says why a server was not saved. */
  failure: z.enum(['unreachable', 'refused']).optional(),
});

export type MediaStatus = z.infer<typeof mediaStatusSchema>;
