import { modelPreferenceSchema } from '#shared/models/model-preference.ts';
import { defineSetting } from './define-setting.ts';

/** The model that new conversations use; null leaves the choice to the catalogue. */
export const modelLevelSetting = defineSetting({
  key: 'modelLevel',
  schema: modelPreferenceSchema.shape.modelLevel,
  default: null,
  scope: 'identity',
});

/** How long that model thinks; null leaves the choice to the model. */
export const thinkingLevelSetting = defineSetting({
  key: 'thinkingLevel',
  schema: modelPreferenceSchema.shape.thinkingLevel,
  default: null,
  scope: 'identity',
});

/** A selective migration copies these settings, so they cannot be changed while one runs. */
export const MODEL_PREFERENCE_KEYS: ReadonlySet<string> = new Set([
  modelLevelSetting.key,
  thinkingLevelSetting.key,
]);
