import * as z from 'zod';

const choice = z.string().min(1).nullable().catch(null);

/** What new tasks begin with; null leaves it to the catalogue and to the model. */
export const modelPreferenceSchema = z.object({
  /** The key of a `ListedModel`. */
  modelLevel: choice,
  /** Counts for models that have this level. */
  thinkingLevel: choice,
});

export type ModelPreference = z.infer<typeof modelPreferenceSchema>;
