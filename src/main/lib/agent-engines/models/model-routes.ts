import type { CategoryLogger } from '#shared/logger.ts';
import type {
  ModelApiProtocol,
  ModelExecutionHarness,
  ModelExecutionRouteV2,
  ReasoningEffort,
} from '#shared/models/session-route.ts';
import type { CatalogContent, CatalogModel } from './catalog-response.ts';
import { ModelCatalogError } from './model-catalog-error.ts';

/** One state of the catalogue. What was resolved from it names its scope and version. */
export interface ModelCatalogSnapshot extends CatalogContent {
  /** Whose catalogue it is, from which server, for which scene. */
  scopeId: string;
  fetchedAt: string;
  /** The server could not be asked whether it is still right; `refreshError` says why. */
  stale: boolean;
  refreshStatus: 'idle' | 'success' | 'failed';
  refreshError?: unknown;
}

/** The engines that can run a conversation, and what they speak with the model server. */
const protocolsByHarness: Partial<Record<ModelExecutionHarness, readonly ModelApiProtocol[]>> = {
  'dovri-cli': ['anthropic'],
};

/** The route of a new conversation. A model that is gone gives way to the first one of the catalogue. */
export function resolveNewSessionRouteFromSnapshot(
  snapshot: ModelCatalogSnapshot,
  modelKey: string | undefined,
  log: CategoryLogger,
): ModelExecutionRouteV2 {
  const wanted = snapshot.models.find(({ key }) => key === modelKey);
  if (!wanted && modelKey !== undefined) {
    log.warn('Saved model is unavailable, falling back to catalog default', {
      catalogVersion: snapshot.catalogVersion,
      scope: snapshot.scopeId.slice(-8),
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
): ModelExecutionRouteV2 {
  const model = snapshot.models.find(({ key }) => key === modelKey);
  if (!model) throw new ModelCatalogError('model_route_missing', 'The catalog has no such model');
  return toRoute(snapshot, model, harness);
}

/** The effort behind a thinking level, or behind the model's own default level; undefined without one. */
export function resolveThinkingLevel(
  { defaultThinkingLevel, thinkingEfforts }: CatalogModel,
  requested: string | null,
): { level: string; effort: ReasoningEffort | null } | undefined {
  const level = requested ?? defaultThinkingLevel;
  const effort = level === undefined ? undefined : thinkingEfforts.get(level);
  return level === undefined || effort === undefined ? undefined : { level, effort };
}

function harnessOf({ execution }: CatalogModel): ModelExecutionHarness | undefined {
  const { preferredHarness, routes } = execution;
  const harnesses = Object.keys(protocolsByHarness) as ModelExecutionHarness[];
  const runnable = harnesses.filter((harness) => routes[harness]?.enabled);
  return runnable.find((harness) => harness === preferredHarness) ?? runnable[0];
}

function toRoute(
  { catalogVersion, scopeId }: ModelCatalogSnapshot,
  { key, execution }: CatalogModel,
  harness: ModelExecutionHarness,
): ModelExecutionRouteV2 {
  const route = execution.routes[harness];
  if (!route?.enabled) {
    throw new ModelCatalogError('model_route_missing', `The model has no route for ${harness}`);
  }
  const { modelId, apiProtocol, providerStrategyId, limits } = route;
  if (!protocolsByHarness[harness]?.includes(apiProtocol)) {
    throw new ModelCatalogError(
      'model_route_protocol_unsupported',
      `${harness} does not speak ${apiProtocol}`,
    );
  }
  if (!limits.contextWindow || !limits.maxOutputTokens) {
    throw new ModelCatalogError(
      'model_route_limits_incomplete',
      'The limits of the model are missing',
    );
  }
  return {
    version: 2,
    modeKey: key,
    harness,
    modelId,
    apiProtocol,
    ...(providerStrategyId && { providerStrategyId }),
    limits,
    catalogVersion,
    catalogScopeId: scopeId,
    routeSource: 'server',
    catalogSource: 'server',
    resolvedAt: new Date().toISOString(),
  };
}
