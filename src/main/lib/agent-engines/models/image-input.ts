import type { CategoryLogger } from '#shared/logger.ts';
import type { ModelList } from '#shared/models/model-list.ts';

/** Returns whether the model accepts images. When the list cannot say, images are allowed and its server decides. */
export function modelSupportsImageInput(
  { models, customModels, catalogState }: ModelList,
  modelKey: string,
  log: CategoryLogger,
): boolean {
  const model = [...models, ...customModels].find(({ key }) => key === modelKey);
  if (model) return model.isVl;
  const warning = catalogState.available
    ? 'Model not found in model list, allowing image input by default'
    : 'Failed to resolve model image input capability, allowing image input';
  log.warn(warning, { modelKey });
  return true;
}
