import * as z from 'zod';

export const MODEL_ACTIVITY_API_PATH = '/api/v1/model-activities';

/** A campaign that the model service runs for one model. */
export const modelActivitySchema = z.object({
  activityId: z.string(),
  /** The key of the model. */
  modelName: z.string(),
  used: z.number().default(0),
  tag: z.string(),
  tagStyle: z.string().default(''),
  detailUrl: z
    .url({ protocol: /^https$/ })
    .optional()
    .catch(undefined),
});

export type ModelActivity = z.infer<typeof modelActivitySchema>;
