import type { CategoryLogger } from '#shared/logger.ts';
import type { ModelExecutionRouteV2, ModelThinking } from '#shared/models/session-route.ts';
import type { ModelCatalogSnapshot } from '../models/catalog-snapshot.ts';
import { ModelCatalogError } from '../models/model-catalog-error.ts';
import type { ModelCatalogService } from '../models/model-catalog-service.ts';
import {
  resolveFrozenHarnessRouteFromSnapshot,
  modelSupportsImageInput,
  resolveThinkingLevel,
} from '../models/model-routes.ts';
import { resolveFrozenCatalogCandidate } from './frozen-candidate.ts';
import {
  buildNewSubChatModelExecutionFields,
  type NewSubChatModelFields,
  selectUpgradeSeed,
  toV2,
} from './route-records.ts';
import { SessionModelRouteError } from './session-model-route-error.ts';
import {
  readSessionModelExecutionRouteState,
  type SessionRouteState,
  writeSessionRoute,
} from './session-route-store.ts';

export interface SessionRoute {
  route: ModelExecutionRouteV2;
  thinking?: ModelThinking;
  supportsImages: boolean;
}

interface SessionModelRouteOptions {
  catalog: Pick<ModelCatalogService, 'getSnapshot' | 'resolveNewSessionRouteFromSnapshot'>;
  /** The model that the user has chosen for new conversations. */
  getModelLevel: () => string | undefined;
  /** How much they are to think, where the model has such a level. Undefined leaves it to the model. */
  getThinkingLevel: () => string | undefined;
  /** How much of a conversation the model is to read, where the user may choose that. */
  getContextWindow: (modeKey: string) => number | undefined;
  log: CategoryLogger;
}

/** Gives each conversation its model and keeps it on the engine with which it began. */
export class SessionModelRouteService {
  readonly #options: SessionModelRouteOptions;

  constructor(options: SessionModelRouteOptions) {
    this.#options = options;
  }

  /** What a new row of `sub_chats` gets. Without a model it is the one that the user prefers. */
  async resolveNewSubChatModelExecutionFields(wanted: {
    modelLevel?: string | null;
    /** Null asks for the model's own default. */
    thinkingLevel?: string | null;
    /** Taken if there is such a model. */
    preferredModel?: string;
    ext?: Record<string, unknown>;
  }): Promise<NewSubChatModelFields> {
    const { catalog, getModelLevel, getThinkingLevel } = this.#options;
    const snapshot = await catalog.getSnapshot();
    const preferred = snapshot.models.find(({ key }) => key === wanted.preferredModel)?.key;
    const modelKey = wanted.modelLevel ?? preferred ?? getModelLevel();
    const route = this.#resolveNewRoute(snapshot, modelKey);
    const { thinkingLevel = getThinkingLevel() ?? null } = wanted;
    const thinking = bindThinking(snapshot, route, thinkingLevel);
    if (wanted.thinkingLevel && !thinking) {
      throw new ModelCatalogError('PRECONDITION_FAILED', 'thinking_level_unavailable');
    }
    return buildNewSubChatModelExecutionFields({
      modelLevel: route.modeKey,
      modelExecutionRouteV2: route,
      modelThinking: thinking ?? bindThinking(snapshot, route, null),
      ext: wanted.ext,
    });
  }

  /** The route for the next turn: the stored one, brought up to date when the catalogue has changed. */
  async resolveSessionRoute(subChatId: string): Promise<SessionRoute> {
    const snapshot = await this.#options.catalog.getSnapshot();
    // Read after the wait: the user may have chosen another model meanwhile.
    const state = requireState(subChatId);
    const route = this.#resolveLegacyRouteFromSnapshot(state, snapshot);
    const supportsImages = modelSupportsImageInput(snapshot, route.modeKey);
    if (route === state.route) return { route, thinking: state.thinking, supportsImages };
    const thinking = state.thinking && bindThinking(snapshot, route, state.thinking.level);
    writeSessionRoute(subChatId, route, thinking);
    return { route, thinking, supportsImages };
  }

  /** Goes on with another model, on the same engine. The next turn uses it. */
  async switchModel(wanted: {
    subChatId: string;
    targetModeKey: string;
    /** Nobody chose the model, so any other that works will do as well. */
    autoFallback?: boolean;
  }): Promise<{ status: 'switched' | 'unchanged'; route: ModelExecutionRouteV2 }> {
    const { subChatId, targetModeKey, autoFallback = false } = wanted;
    const snapshot = await this.#options.catalog.getSnapshot();
    const { ext, modelLevel, thinking } = requireState(subChatId);
    const { modeKey, harness } = selectUpgradeSeed(ext, modelLevel ?? targetModeKey);
    const candidate = resolveFrozenCatalogCandidate(snapshot, {
      preferredModeKey: targetModeKey,
      frozenHarness: harness,
      allowAlternatives: autoFallback,
    });
    const route = this.#applyContextWindowPreference(toV2(candidate.route), snapshot);
    const bound =
      thinking &&
      (bindThinking(snapshot, route, thinking.level) ?? bindThinking(snapshot, route, null));
    writeSessionRoute(subChatId, route, bound);
    return { status: route.modeKey === modeKey ? 'unchanged' : 'switched', route };
  }

  #resolveNewRoute(
    snapshot: ModelCatalogSnapshot,
    modelKey: string | undefined,
  ): ModelExecutionRouteV2 {
    const route = this.#options.catalog.resolveNewSessionRouteFromSnapshot(snapshot, modelKey);
    return this.#applyContextWindowPreference(toV2(route), snapshot);
  }

  /** The stored route itself while it is still right. */
  #resolveLegacyRouteFromSnapshot(
    { ext, modelLevel, route }: SessionRouteState,
    snapshot: ModelCatalogSnapshot,
  ): ModelExecutionRouteV2 {
    const seed = selectUpgradeSeed(ext, modelLevel ?? this.#options.getModelLevel() ?? null);
    const isCurrent =
      route?.catalogScopeId === snapshot.scope.scopeId &&
      route.catalogVersion === snapshot.catalogVersion &&
      // The organisation may have taken it from the list.
      snapshot.models.some(({ key }) => key === route.modeKey);
    if (isCurrent) return route;
    try {
      const next =
        seed.modeKey === null
          ? this.#resolveNewRoute(snapshot, undefined)
          : toV2(resolveFrozenHarnessRouteFromSnapshot(snapshot, seed.modeKey, seed.harness));
      const upgraded = seed.legacy ? { ...next, routeSource: 'legacy' } : next;
      return this.#applyContextWindowPreference(upgraded, snapshot);
    } catch (error) {
      if (!route || !(error instanceof ModelCatalogError)) throw error;
      throw new SessionModelRouteError(
        'model_route_catalog_scope_mismatch',
        'Current catalog has no compatible route for the frozen harness',
        error,
      );
    }
  }

  #applyContextWindowPreference(
    route: ModelExecutionRouteV2,
    { models, catalogVersion }: ModelCatalogSnapshot,
  ): ModelExecutionRouteV2 {
    const { modeKey, limits } = route;
    const contextWindow = this.#options.getContextWindow(modeKey);
    const model = models.find(({ key }) => key === modeKey);
    const isOffered =
      contextWindow && model?.capabilities.availableContextWindows.includes(contextWindow);
    if (!isOffered || contextWindow === limits.contextWindow) return route;
    this.#options.log.info('Model context window preference applied', {
      modeKey,
      contextWindow,
      before: limits.contextWindow,
      catalogVersion,
    });
    const wasWhole = limits.maxInputTokens === limits.contextWindow;
    const maxInputTokens = wasWhole ? contextWindow : limits.maxInputTokens;
    return { ...route, limits: { ...limits, contextWindow, maxInputTokens } };
  }
}

/** A level counts for the model it was chosen on; undefined when the model has no such level. */
function bindThinking(
  { models }: ModelCatalogSnapshot,
  { modeKey, harness, modelId, catalogScopeId }: ModelExecutionRouteV2,
  level: string | null,
): ModelThinking | undefined {
  const model = models.find(({ key }) => key === modeKey);
  const resolved = model && resolveThinkingLevel(model, level);
  return resolved && { ...resolved, route: { modeKey, harness, modelId, catalogScopeId } };
}

function requireState(subChatId: string): SessionRouteState {
  const state = readSessionModelExecutionRouteState(subChatId);
  if (!state) throw new Error('Sub-chat not found');
  return state;
}
