import { type CustomModel, customThinkingPolicy } from '#shared/models/model-list.ts';
import type { ModelExecutionRouteV2, ModelThinking } from '#shared/models/session-route.ts';
import type { CatalogModel } from '../models/catalog-model.ts';
import { resolveThinkingLevel } from '../models/model-routes.ts';

export interface KnownModels {
  models: readonly CatalogModel[];
  customModels?: readonly CustomModel[];
}

/** Ties a thinking level to a route. Returns undefined if the route's model does not offer the level. */
export function bindThinking(
  { models, customModels }: KnownModels,
  { modeKey, harness, modelId, catalogScopeId }: ModelExecutionRouteV2,
  level: string | null,
): ModelThinking | undefined {
  const policy = customModels?.find(({ key }) => key === modeKey)?.isReasoning
    ? customThinkingPolicy
    : models.find(({ key }) => key === modeKey)?.capabilities.thinkingPolicy;
  const resolved = policy && resolveThinkingLevel(policy, level);
  return resolved && { ...resolved, route: { modeKey, harness, modelId, catalogScopeId } };
}

export function bindThinkingOrDefault(
  known: KnownModels,
  route: ModelExecutionRouteV2,
  level: string | null,
): ModelThinking | undefined {
  return bindThinking(known, route, level) ?? bindThinking(known, route, null);
}
