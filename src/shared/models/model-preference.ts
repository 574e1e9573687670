import * as z from 'zod';

const choice = z.string().min(1).nullable().catch(null);

/** The defaults for new tasks. Null leaves the choice to the catalogue or the model. */
export const modelPreferenceSchema = z.object({
  /** The key of a `ListedModel`. */
  modelLevel: choice,
  /** Applies only to models that offer this level. */
  thinkingLevel: choice,
});

export type ModelPreference = z.infer<typeof modelPreferenceSchema>;
