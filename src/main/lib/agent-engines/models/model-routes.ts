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

/** The available engines, and the model API protocols that each one supports. */
const protocolsByHarness: Partial<Record<ModelExecutionHarness, readonly ModelApiProtocol[]>> = {
  'dovri-cli': ['anthropic'],
};

/** The result of route resolution. Conversations store it as a `ModelExecutionRouteV2`. */
export type ResolvedModelRoute = Omit<ModelExecutionRouteV2, 'version' | 'catalogProvider'>;

/** Returns the route of a new conversation. An unknown key falls back to the first model that can run. */
export function resolveNewCatalogRoute(
  snapshot: ModelCatalogSnapshot,
  modelKey: string | undefined,
  { requiredHarness, log }: { requiredHarness?: ModelExecutionHarness; log: CategoryLogger },
): ResolvedModelRoute {
  const requested = snapshot.models.find(({ key }) => key === modelKey);
  if (!requested && modelKey !== undefined) {
    log.warn('Saved model is unavailable, falling back to catalog default', {
      scene: snapshot.scope.scene,
      catalogVersion: snapshot.catalogVersion,
      scope: snapshot.scope.scopeId.slice(-8),
      fallbackApplied: true,
    });
  }
  const model = requested ?? snapshot.models.find((other) => chooseHarness(other, requiredHarness));
  if (!model) throw new ModelCatalogError('model_route_missing', 'No model can be run here');
  return toRoute(snapshot, model, requiredHarness ?? chooseHarness(model) ?? 'dovri-cli');
}

/** Returns the route of a catalogue model on one engine. Throws if the model cannot run there. */
export function resolveCatalogRoute(
  snapshot: ModelCatalogSnapshot,
  modelKey: string,
  harness: ModelExecutionHarness,
): ResolvedModelRoute {
  const model = snapshot.models.find(({ key }) => key === modelKey);
  if (!model) throw new ModelCatalogError('model_route_missing', 'The catalog has no such model');
  return toRoute(snapshot, model, harness);
}

/** Returns the requested level (or the model's default) with its effort, or undefined if the model lacks it. */
export function resolveThinkingLevel(
  { defaultLevel, efforts }: CatalogModel['capabilities']['thinkingPolicy'],
  requested: string | null,
): { level: string; effort: ReasoningEffort | null } | undefined {
  const level = requested ?? defaultLevel;
  const effort = level === undefined ? undefined : efforts.get(level);
  return level === undefined || effort === undefined ? undefined : { level, effort };
}

/** Returns the model's preferred engine if it is available, else any available engine that has a route. */
function chooseHarness(
  { execution }: CatalogModel,
  requiredHarness?: ModelExecutionHarness,
): ModelExecutionHarness | undefined {
  if (!execution) return undefined;
  const { preferredHarness, preferredRouteDisabled, routes } = execution;
  const available = Object.keys(protocolsByHarness) as ModelExecutionHarness[];
  const harnesses = requiredHarness ? [requiredHarness] : available;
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
