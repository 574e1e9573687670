import * as z from 'zod';
import { summarizeValidationIssues } from '../../profile-override/override-documents.ts';
import type { Prepared } from '../adapter-registry.ts';
import type { ClientConfig } from '../sources/source-strategy.ts';
import { defineModuleAdapter } from './held-value.ts';

const flatTextsSchema = z.record(z.string(), z.string());
const localizedTextsSchema = z.record(z.string(), flatTextsSchema);
const modelsSlotSchema = z.object({
  texts: z.union([flatTextsSchema, localizedTextsSchema]).optional(),
});

/** The texts of models, by language or the same for every language. */
type ModelTexts =
  | { kind: 'localized'; byLanguage: z.infer<typeof localizedTextsSchema> }
  | { kind: 'flat'; texts: z.infer<typeof flatTextsSchema> };

export function prepareClientConfigModelsTexts(config: ClientConfig): Prepared<ModelTexts | null> {
  if (config.models === undefined) return { ok: true, value: null };
  const { data, error } = modelsSlotSchema.safeParse(config.models);
  if (error) {
    return { ok: false, reason: `models slot invalid: ${summarizeValidationIssues(error.issues)}` };
  }
  if (!data.texts) return { ok: true, value: null };
  const flat = flatTextsSchema.safeParse(data.texts).data;
  const value: ModelTexts = flat
    ? { kind: 'flat', texts: flat }
    : { kind: 'localized', byLanguage: localizedTextsSchema.parse(data.texts) };
  return { ok: true, value };
}

export const modelTextsClientConfigAdapter = defineModuleAdapter({
  moduleKey: 'models',
  empty: null,
  prepare: (_module, config) => prepareClientConfigModelsTexts(config),
});

/** Returns the name that the configuration gives a model under "<model key>.name", if any. */
export function findConfiguredModelName(modelKey: string, language: string): string | undefined {
  const held = modelTextsClientConfigAdapter.get();
  const texts = held?.kind === 'localized' ? held.byLanguage[language] : held?.texts;
  return texts?.[`${modelKey}.name`] || undefined;
}
