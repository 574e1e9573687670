import type { CategoryLogger } from '#shared/logger.ts';
import type {
  ModelExecutionHarness,
  ModelExecutionRouteV2,
  ReasoningEffort,
} from '#shared/models/session-route.ts';
import { MODEL_EXECUTION_HARNESSES } from '#shared/profile/schema/execution-modes.ts';
import { requireHarnessCapabilities, resolveModelLimits } from './harness-capabilities.ts';
import type { CatalogModel } from './catalog-model.ts';
import type { ModelCatalogSnapshot } from './catalog-snapshot.ts';
import { defaultScene } from './catalog-snapshots.ts';
import { isLocalInferenceModeKey } from './local-model.ts';
import { ModelCatalogError } from './model-catalog-error.ts';
import type { PhysicalModelRoute } from './model-execution.ts';

/** The result of route resolution. Conversations store it as a `ModelExecutionRouteV2`. */
export type ResolvedModelRoute = Omit<ModelExecutionRouteV2, 'version' | 'catalogProvider'>;

/** Decides which engine a new conversation gets. */
export interface HarnessPolicy {
  isAvailable(harness: ModelExecutionHarness): boolean;
  /** Returns the engine that the user has chosen for the model, if they may choose. */
  getUserChoice(modelKey: string): ModelExecutionHarness | undefined;
  /** Returns whether the catalogue may put a model on another engine than the built-in one. */
  isMultiHarnessEnabled(): boolean;
  isOpenCodeDefault(): boolean;
}

interface NewRouteOptions {
  requiredHarness?: ModelExecutionHarness;
  /** Without a policy, every model runs on the built-in engine. */
  harnesses?: HarnessPolicy;
  log: CategoryLogger;
}

const logicalProviderStrategyId = 'zezezizi-logical';

/** Returns the route of a new conversation. An unknown key falls back to the first model that can run. */
export function resolveNewCatalogRoute(
  snapshot: ModelCatalogSnapshot,
  modelKey: string | undefined,
  options: NewRouteOptions,
): ResolvedModelRoute {
  const requested = snapshot.models.find(({ key }) => key === modelKey);
  if (!requested && modelKey !== undefined) {
    options.log.warn('Saved model is unavailable, falling back to catalog default', {
      scene: snapshot.scope.scene,
      catalogVersion: snapshot.catalogVersion,
      scope: snapshot.scope.scopeId.slice(-8),
      fallbackApplied: true,
    });
  }
  const model = requested ?? snapshot.models.find((other) => chooseHarness(other, options));
  if (!model) throw new ModelCatalogError('model_route_missing', 'No model can be run here');
  return toRoute(
    snapshot,
    model,
    options.requiredHarness ?? chooseHarness(model, options) ?? 'dovri-cli',
  );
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

/** Lets the built-in engine run a model that has routes only for others. The gateway resolves the model's key. */
export function resolveZezezIziLogicalCompatibilityRoute({
  key,
  serverScene,
  execution,
}: CatalogModel): PhysicalModelRoute | undefined {
  if (serverScene !== defaultScene || !execution || isLocalInferenceModeKey(key)) return undefined;
  const { preferredHarness, routes } = execution;
  const candidates = [preferredHarness && routes[preferredHarness], ...Object.values(routes)];
  const route = candidates.find((candidate) => candidate?.enabled);
  if (!route || route.apiProtocol === 'gemini-generate-content') return undefined;
  return {
    ...route,
    modelId: key,
    apiProtocol: route.apiProtocol === 'anthropic' ? 'anthropic' : 'openai',
    providerStrategyId: logicalProviderStrategyId,
  };
}

function chooseHarness(
  model: CatalogModel,
  { requiredHarness, harnesses }: NewRouteOptions,
): ModelExecutionHarness | undefined {
  const { preferredHarness, preferredRouteDisabled } = model.execution ?? {};
  const hasRoute = (harness: ModelExecutionHarness): boolean =>
    findRoute(model, harness) !== undefined &&
    !(preferredRouteDisabled && harness === preferredHarness);
  if (requiredHarness) return hasRoute(requiredHarness) ? requiredHarness : undefined;
  const mayLeaveBuiltIn = harnesses?.isMultiHarnessEnabled() || isLocalInferenceModeKey(model.key);
  const ofCatalog = [
    harnesses?.isOpenCodeDefault() ? 'opencode' : undefined,
    preferredHarness,
  ] as const;
  const candidates = [
    harnesses?.getUserChoice(model.key),
    ...(mayLeaveBuiltIn ? [...ofCatalog, ...MODEL_EXECUTION_HARNESSES] : ['dovri-cli' as const]),
  ];
  return candidates.find(
    (harness) =>
      harness && hasRoute(harness) && (harness === 'dovri-cli' || harnesses?.isAvailable(harness)),
  );
}

function findRoute(
  model: CatalogModel,
  harness: ModelExecutionHarness,
): PhysicalModelRoute | undefined {
  const { routes, routeIssues, preferredRouteDisabled } = model.execution ?? {};
  const route = routes?.[harness];
  if (route) return route.enabled ? route : undefined;
  // What the server has switched off must not run under another name.
  if (harness !== 'dovri-cli' || routeIssues?.[harness] === 'disabled' || preferredRouteDisabled) {
    return undefined;
  }
  return resolveZezezIziLogicalCompatibilityRoute(model);
}

function toRoute(
  { catalogVersion, scope }: ModelCatalogSnapshot,
  model: CatalogModel,
  harness: ModelExecutionHarness,
): ResolvedModelRoute {
  const route = findRoute(model, harness);
  if (!route) {
    const isElsewhere = Object.values(model.execution?.routes ?? {}).some(({ enabled }) => enabled);
    throw new ModelCatalogError(
      isElsewhere ? 'model_route_harness_incompatible' : 'model_route_missing',
      `The model has no route for ${harness}`,
    );
  }
  const { modelId, apiProtocol, providerStrategyId } = route;
  if (!requireHarnessCapabilities(harness).protocols.includes(apiProtocol)) {
    throw new ModelCatalogError(
      'model_route_protocol_unsupported',
      `${harness} does not speak ${apiProtocol}`,
    );
  }
  const {
    source: _source,
    application: _application,
    ...limits
  } = resolveModelLimits(model, route, harness);
  if (!limits.contextWindow || !limits.maxOutputTokens) {
    throw new ModelCatalogError(
      'model_route_limits_incomplete',
      'The limits of the model are missing',
    );
  }
  const source = isLocalInferenceModeKey(model.key) ? 'local-inference' : 'server';
  return {
    modeKey: model.key,
    harness,
    ...(harness !== 'dovri-cli' && { engineId: harness }),
    modelId,
    apiProtocol,
    ...(providerStrategyId && { providerStrategyId }),
    limits,
    catalogVersion,
    catalogScopeId: scope.scopeId,
    routeSource: source,
    catalogSource: source,
    resolvedAt: new Date().toISOString(),
  };
}
