import type { CategoryLogger } from '#shared/logger.ts';
import type {
  ModelApiProtocol,
  ModelExecutionHarness,
  ModelExecutionRouteV2,
  ReasoningEffort,
} from '#shared/models/session-route.ts';
import type { CatalogModel } from './catalog-model.ts';
import type { ModelCatalogSnapshot } from './catalog-snapshot.ts';
import { ModelCatalogError } from './model-catalog-error.ts';

/** The engines that can run a conversation, and what they speak with the model server. */
const protocolsByHarness: Partial<Record<ModelExecutionHarness, readonly ModelApiProtocol[]>> = {
  'dovri-cli': ['anthropic'],
};

/** A way to run a model now. What a conversation keeps of it is a `ModelExecutionRouteV2`. */
export type ResolvedModelRoute = Omit<ModelExecutionRouteV2, 'version' | 'catalogProvider'>;

/** The route of a new conversation. A model that is gone gives way to the first one of the catalogue. */
export function resolveNewSessionRouteFromSnapshot(
  snapshot: ModelCatalogSnapshot,
  modelKey: string | undefined,
  log: CategoryLogger,
): ResolvedModelRoute {
  const wanted = snapshot.models.find(({ key }) => key === modelKey);
  if (!wanted && modelKey !== undefined) {
    log.warn('Saved model is unavailable, falling back to catalog default', {
      scene: snapshot.scope.scene,
      catalogVersion: snapshot.catalogVersion,
      scope: snapshot.scope.scopeId.slice(-8),
      fallbackApplied: true,
    });
  }
  const model = wanted ?? snapshot.models.find((candidate) => harnessOf(candidate) !== undefined);
  if (!model) throw new ModelCatalogError('model_route_missing', 'No model can be run here');
  return toRoute(snapshot, model, harnessOf(model) ?? 'dovri-cli');
}

/** The route of a model on the engine with which the conversation began. */
export function resolveFrozenHarnessRouteFromSnapshot(
  snapshot: ModelCatalogSnapshot,
  modelKey: string,
  harness: ModelExecutionHarness,
): ResolvedModelRoute {
  const model = snapshot.models.find(({ key }) => key === modelKey);
  if (!model) throw new ModelCatalogError('model_route_missing', 'The catalog has no such model');
  return toRoute(snapshot, model, harness);
}

/** The effort behind a thinking level, or behind the model's own default level; undefined without one. */
export function resolveThinkingLevel(
  { capabilities }: CatalogModel,
  requested: string | null,
): { level: string; effort: ReasoningEffort | null } | undefined {
  const { defaultLevel, efforts } = capabilities.thinkingPolicy;
  const level = requested ?? defaultLevel;
  const effort = level === undefined ? undefined : efforts.get(level);
  return level === undefined || effort === undefined ? undefined : { level, effort };
}

/** One that is not in the list is given them: its server knows better. */
export function modelSupportsImageInput(
  { models }: ModelCatalogSnapshot,
  modelKey: string,
): boolean {
  return models.find(({ key }) => key === modelKey)?.capabilities.vision ?? true;
}

/** The engine that suits the model best, of those that there are. */
export function harnessOf({ execution }: CatalogModel): ModelExecutionHarness | undefined {
  if (!execution) return undefined;
  const { preferredHarness, preferredRouteDisabled, routes } = execution;
  const harnesses = Object.keys(protocolsByHarness) as ModelExecutionHarness[];
  const runnable = harnesses.filter(
    (harness) =>
      routes[harness]?.enabled && !(preferredRouteDisabled && harness === preferredHarness),
  );
  return runnable.find((harness) => harness === preferredHarness) ?? runnable[0];
}

function toRoute(
  { catalogVersion, scope }: ModelCatalogSnapshot,
  { key, execution }: CatalogModel,
  harness: ModelExecutionHarness,
): ResolvedModelRoute {
  const { routes = {} } = execution ?? {};
  const route = routes[harness];
  if (!route?.enabled) {
    const isElsewhere = Object.values(routes).some(({ enabled }) => enabled);
    throw new ModelCatalogError(
      isElsewhere ? 'model_route_harness_incompatible' : 'model_route_missing',
      `The model has no route for ${harness}`,
    );
  }
  const { modelId, apiProtocol, providerStrategyId, limits } = route;
  if (!protocolsByHarness[harness]?.includes(apiProtocol)) {
    throw new ModelCatalogError(
      'model_route_protocol_unsupported',
      `${harness} does not speak ${apiProtocol}`,
    );
  }
  if (!limits?.contextWindow || !limits.maxOutputTokens) {
    throw new ModelCatalogError(
      'model_route_limits_incomplete',
      'The limits of the model are missing',
    );
  }
  return {
    modeKey: key,
    harness,
    modelId,
    apiProtocol,
    ...(providerStrategyId && { providerStrategyId }),
    limits,
    catalogVersion,
    catalogScopeId: scope.scopeId,
    routeSource: 'server',
    catalogSource: 'server',
    resolvedAt: new Date().toISOString(),
  };
}
