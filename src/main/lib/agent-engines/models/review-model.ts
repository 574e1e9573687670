import { isOwnKeyModelKey } from './custom-model-source.ts';
import type { ModelCatalogService } from './model-catalog-service.ts';
import { type AutoReviewModel, selectAutoReviewModel } from './model-choices.ts';

interface ReviewRequirement {
  contextWindow: number;
  /** The model that the organisation prescribes, or an empty text. */
  model: string;
  /** The model that the user works with. */
  selectedModelKey: string | undefined;
}

/**
 * Returns the model that reviews tool calls in place of the user. Unless the organisation prescribes one, a user who
 * works with an own-key model is reviewed by it, so that their work goes to no other server.
 */
export async function findAutoReviewModel(
  catalog: Pick<ModelCatalogService, 'getSnapshot' | 'listModelsFromSnapshot'>,
  { selectedModelKey, ...requirement }: ReviewRequirement,
): Promise<{ choice?: AutoReviewModel; transient: boolean }> {
  const snapshot = await catalog.getSnapshot().catch(() => undefined);
  if (!snapshot) return { transient: true };
  const { customModels } = catalog.listModelsFromSnapshot(snapshot);
  const candidates =
    !requirement.model && isOwnKeyModelKey(selectedModelKey)
      ? customModels
          .filter(({ key }) => key === selectedModelKey)
          .map(({ key, maxInputTokens }) => ({ enable: true, key, maxInputTokens, priceFactor: 0 }))
      : snapshot.models.map(({ enabled, key, capabilities, billing }) => ({
          enable: enabled,
          key,
          maxInputTokens: capabilities.maxInputTokens,
          priceFactor: billing.priceFactor,
        }));
  const choice = selectAutoReviewModel(candidates, requirement);
  return { choice, transient: !choice && snapshot.stale };
}
