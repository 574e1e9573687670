import { isDeepStrictEqual } from 'node:util';
import { t } from '#main/lib/desktop/language.ts';
import type { OwnKeyModel } from '#platform/agent-sdk/options.ts';
import { NativeChatCommandError } from '#shared/chat-session/native-chat-command-error.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ModelExecutionRouteV2, ModelThinking } from '#shared/models/session-route.ts';
import type { ModelCatalogSnapshot } from '../models/catalog-snapshot.ts';
import { isOwnKeyModelKey } from '../models/custom-model-source.ts';
import { ModelCatalogError } from '../models/model-catalog-error.ts';
import type { ModelCatalogService } from '../models/model-catalog-service.ts';
import { modelSupportsImageInput } from '../models/image-input.ts';
import { isLocalInferenceModeKey } from '../models/local-model.ts';
import { resolveFrozenCatalogCandidate } from './frozen-candidate.ts';
import {
  buildNewSubChatModelExecutionFields,
  type NewSubChatModelFields,
  parseStoredRoutes,
  selectUpgradeSeed,
  toV2,
} from './route-records.ts';
import {
  readPendingModelRoute,
  sessionCatalogProvider,
  upgradeLocalInferenceRoute,
} from './route-state-rules.ts';
import { SessionModelRouteError } from './session-model-route-error.ts';
import {
  readSessionModelExecutionRouteState,
  type SessionRouteState,
  writePendingSessionRoute,
  writeSessionRoute,
} from './session-route-store.ts';
import { bindThinking, bindThinkingOrDefault, type KnownModels } from './thinking-levels.ts';

export interface SessionRoute {
  route: ModelExecutionRouteV2;
  thinking?: ModelThinking;
  supportsImages: boolean;
  /** Set for an own-key model. It holds the API key, so it must not be stored, logged or sent to a page. */
  ownKey?: OwnKeyModel;
}

interface Deps {
  catalog: Pick<
    ModelCatalogService,
    | 'connectOwnKeyRoute'
    | 'getSnapshot'
    | 'listModelsFromSnapshot'
    | 'resolveNewSessionRouteFromSnapshot'
    | 'resolveFrozenHarnessRouteFromSnapshot'
  >;
  /** Returns the user's default model for new conversations. */
  getModelLevel: () => string | undefined;
  /** Returns the user's default thinking level. Undefined leaves it to the model. */
  getThinkingLevel: () => string | undefined;
  /** Returns the user's preferred context window, if the profile lets them choose one. */
  getContextWindow: (modeKey: string) => number | undefined;
  /** Returns whether conversations that are older than stored routes use the agent SDK's catalogue. */
  legacySessionsUseSdkCatalog?: () => boolean;
  log: CategoryLogger;
}

interface NewSubChatRequest {
  modelLevel?: string | null;
  /** Applies together with `modelLevel`. Null asks for the model's default level. */
  thinkingLevel?: string | null;
  /** Used instead of the user's default model if it can be resolved. */
  preferredModel?: string;
  ext?: Record<string, unknown>;
}

/** A conversation's model key and its stored routes, in either form. */
interface StoredRouteInput {
  modeKey: string;
  fallbackModeKey?: string;
  modelExecutionRoute?: unknown;
  modelExecutionRouteV2?: unknown;
}

/** Gives each conversation its model route, and keeps it on the engine that it started on. */
export class SessionModelRouteService {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async resolveNewRoute(modelKey: string | undefined): Promise<ModelExecutionRouteV2> {
    return this.#resolveChosenRoute(await this.#deps.catalog.getSnapshot(), modelKey);
  }

  /** Null asks for the model's default level. `thinking` is absent if the model does not offer the level. */
  async resolveNewRouteWithThinking(
    modelKey: string,
    thinkingLevel: string | null,
  ): Promise<Pick<SessionRoute, 'route' | 'thinking'>> {
    const snapshot = await this.#deps.catalog.getSnapshot();
    const route = this.#resolveChosenRoute(snapshot, modelKey);
    return { route, thinking: bindThinking(this.#modelsOf(snapshot), route, thinkingLevel) };
  }

  /** Returns the model columns of a new conversation. Throws if a requested thinking level is unavailable. */
  async resolveNewSubChatModelExecutionFields(
    request: NewSubChatRequest,
  ): Promise<NewSubChatModelFields> {
    const { modelLevel, thinkingLevel, ext } = request;
    const isExplicit = modelLevel && thinkingLevel !== undefined;
    const { route, thinking } = isExplicit
      ? await this.resolveNewRouteWithThinking(modelLevel, thinkingLevel)
      : await this.#resolveWithDefaults(request);
    if (isExplicit && !thinking) {
      const message = t('chatSession.thinkingLevelUnavailable');
      throw new NativeChatCommandError('PRECONDITION_FAILED', message);
    }
    return buildNewSubChatModelExecutionFields({
      modelLevel: route.modeKey,
      modelExecutionRouteV2: route,
      modelThinking: thinking,
      ext,
    });
  }

  /** Returns the route for the next turn. If the catalogue has changed, the route is renewed and stored. */
  async resolveSessionRoute(subChatId: string): Promise<SessionRoute> {
    const { catalog, getModelLevel, getThinkingLevel, log } = this.#deps;
    const { snapshot, providerId } = await this.#readSessionCatalog(subChatId);
    // Read after the wait, because the user may have switched the model meanwhile.
    const state = requireState(subChatId);
    const seed = selectUpgradeSeed(state.routes, state.modelLevel ?? getModelLevel() ?? null);
    const modeKey =
      readPendingModelRoute(state)?.modeKey ??
      seed.modeKey ??
      this.#resolveNewRoute(snapshot, undefined).modeKey;
    const route = this.resolveLegacyRouteFromSnapshot(
      { ...state.stored, modeKey },
      snapshot,
      providerId,
    );
    const list = catalog.listModelsFromSnapshot(snapshot);
    const supportsImages = modelSupportsImageInput(list, route.modeKey, log);
    const ownKey = catalog.connectOwnKeyRoute(route);
    if (ownKey) {
      // The user can turn reasoning on or off at any time, so the level is bound again for each turn.
      const level = state.thinking?.level ?? getThinkingLevel() ?? null;
      const thinking = bindThinkingOrDefault(this.#modelsOf(snapshot), route, level);
      writeSessionRoute(subChatId, route, thinking);
      return { route, thinking, supportsImages, ownKey };
    }
    if (isDeepStrictEqual(route, state.routes.v2)) {
      return { route, thinking: state.thinking, supportsImages };
    }
    const thinking = state.thinking && bindThinking(snapshot, route, state.thinking.level);
    writeSessionRoute(subChatId, route, thinking);
    return { route, thinking, supportsImages };
  }

  /** Returns the key of the conversation's model or, without a conversation, of the user's default model. */
  getSelectedModelKey(subChatId?: string): string | undefined {
    const state = subChatId ? readSessionModelExecutionRouteState(subChatId) : undefined;
    return state?.modelLevel ?? this.#deps.getModelLevel();
  }

  /** Upgrades a stored route against the current catalogue. It writes nothing. */
  async resolveLegacyRoute(input: StoredRouteInput): Promise<ModelExecutionRouteV2> {
    return this.resolveLegacyRouteFromSnapshot(input, await this.#deps.catalog.getSnapshot());
  }

  /** Returns the stored route if it came from this snapshot, and otherwise resolves it again on its engine. */
  resolveLegacyRouteFromSnapshot(
    input: StoredRouteInput,
    snapshot: ModelCatalogSnapshot,
    catalogProvider?: string,
  ): ModelExecutionRouteV2 {
    const { catalog } = this.#deps;
    const { modeKey, fallbackModeKey = modeKey } = input;
    const routes = parseStoredRoutes(input);
    const { harness, legacy } = selectUpgradeSeed(routes, fallbackModeKey);
    const stored = routes.v2?.modeKey === modeKey ? routes.v2 : undefined;
    if (isLocalInferenceModeKey(modeKey)) {
      const fresh = catalog.resolveFrozenHarnessRouteFromSnapshot(snapshot, modeKey, harness);
      return upgradeLocalInferenceRoute(routes, toV2(fresh, legacy ? 'legacy' : undefined));
    }
    if (stored && isFromSnapshot(stored, snapshot)) {
      return catalogProvider ? { ...stored, catalogProvider } : stored;
    }
    try {
      const resolved = catalog.resolveFrozenHarnessRouteFromSnapshot(snapshot, modeKey, harness);
      const provider = catalogProvider ?? routes.v2?.catalogProvider;
      const route = toV2(resolved, legacy ? 'legacy' : undefined, provider);
      return this.#applyContextWindowPreference(route, snapshot);
    } catch (error) {
      if (!stored || !(error instanceof ModelCatalogError)) throw error;
      throw new SessionModelRouteError(
        'model_route_catalog_scope_mismatch',
        'Current catalog has no compatible route for the frozen harness',
        error,
      );
    }
  }

  /** Switches the conversation to another model on the same engine, from its next turn on. */
  async switchModel(request: {
    subChatId: string;
    targetModeKey: string;
    /** The user did not choose the target, so any other model that runs is acceptable. */
    autoFallback?: boolean;
  }): Promise<{ status: 'switched' | 'unchanged'; route: ModelExecutionRouteV2 }> {
    const { catalog } = this.#deps;
    const { subChatId, targetModeKey, autoFallback = false } = request;
    const snapshot = await catalog.getSnapshot();
    const { routes, modelLevel, thinking, sessionId, stored } = requireState(subChatId);
    const seed = selectUpgradeSeed(routes, modelLevel ?? targetModeKey);
    const { modeKey, harness } = seed;
    const isLocalSession = seed.versionFrom > 0 && isLocalInferenceModeKey(modeKey);
    if (isLocalSession && targetModeKey !== modelLevel) {
      throw new CodedError('LOCAL_MODEL_SESSION_MODEL_LOCKED');
    }
    const candidate = resolveFrozenCatalogCandidate({
      catalog,
      snapshot,
      preferredModeKey: targetModeKey,
      frozenHarness: harness,
      allowAlternatives: autoFallback,
    });
    const route = this.#applyContextWindowPreference(toV2(candidate.route), snapshot);
    const bound =
      thinking && bindThinkingOrDefault(this.#modelsOf(snapshot), route, thinking.level);
    // An OpenCode session stays on its model until the next turn starts.
    const isPending = harness === 'opencode' && sessionId !== null && route.modeKey !== modeKey;
    if (isPending) writePendingSessionRoute(subChatId, route, bound);
    else writeSessionRoute(subChatId, route, bound);
    const selected = stored.pendingModelExecutionRouteV2 === undefined ? modeKey : modelLevel;
    return { status: route.modeKey === selected ? 'unchanged' : 'switched', route };
  }

  /** Returns the catalogue that the conversation depends on, or the default one while that cannot be had. */
  async #readSessionCatalog(
    subChatId: string,
  ): Promise<{ snapshot: ModelCatalogSnapshot; providerId?: string }> {
    const { catalog, legacySessionsUseSdkCatalog, log } = this.#deps;
    const state = requireState(subChatId);
    const { harness } = selectUpgradeSeed(state.routes, null);
    const policy = { legacySessionsUseSdkCatalog: legacySessionsUseSdkCatalog?.() ?? false };
    const providerId = sessionCatalogProvider(state, harness, policy);
    try {
      if (providerId) return { snapshot: await catalog.getSnapshot({ providerId }), providerId };
    } catch (error) {
      log.warn("Failed to read the agent SDK's model catalog", { error: errorMessage(error) });
    }
    return { snapshot: await catalog.getSnapshot() };
  }

  async #resolveWithDefaults({
    modelLevel,
    preferredModel,
  }: NewSubChatRequest): Promise<Pick<SessionRoute, 'route' | 'thinking'>> {
    const { catalog, getModelLevel, getThinkingLevel } = this.#deps;
    const snapshot = await catalog.getSnapshot();
    const route = modelLevel
      ? this.#resolveChosenRoute(snapshot, modelLevel)
      : (this.#tryPreferredModel(snapshot, preferredModel) ??
        this.#resolveNewRoute(snapshot, getModelLevel()));
    const level = getThinkingLevel() ?? null;
    return { route, thinking: bindThinkingOrDefault(this.#modelsOf(snapshot), route, level) };
  }

  #modelsOf(snapshot: ModelCatalogSnapshot): KnownModels {
    const { customModels } = this.#deps.catalog.listModelsFromSnapshot(snapshot);
    return { models: snapshot.models, customModels };
  }

  #tryPreferredModel(
    snapshot: ModelCatalogSnapshot,
    modelKey: string | undefined,
  ): ModelExecutionRouteV2 | undefined {
    if (!modelKey) return undefined;
    try {
      const route = this.#resolveNewRoute(snapshot, modelKey);
      return route.modeKey === modelKey ? route : undefined;
    } catch {
      // A preference is only a hint, so the user's default model takes over.
      return undefined;
    }
  }

  /** Throws if an own-key model is gone, because what the user writes to it must go to no other server. */
  #resolveChosenRoute(
    snapshot: ModelCatalogSnapshot,
    modelKey: string | undefined,
  ): ModelExecutionRouteV2 {
    const route = this.#resolveNewRoute(snapshot, modelKey);
    if (route.modeKey === modelKey || !isOwnKeyModelKey(modelKey)) return route;
    throw new ModelCatalogError('model_route_missing', 'The own-key model is unavailable');
  }

  #resolveNewRoute(
    snapshot: ModelCatalogSnapshot,
    modelKey: string | undefined,
  ): ModelExecutionRouteV2 {
    const route = this.#deps.catalog.resolveNewSessionRouteFromSnapshot(snapshot, modelKey);
    return this.#applyContextWindowPreference(toV2(route), snapshot);
  }

  #applyContextWindowPreference(
    route: ModelExecutionRouteV2,
    { models, catalogVersion }: ModelCatalogSnapshot,
  ): ModelExecutionRouteV2 {
    const { modeKey, limits, harness } = route;
    if (harness !== 'dovri-cli') return route;
    const contextWindow = this.#deps.getContextWindow(modeKey);
    const model = models.find(({ key }) => key === modeKey);
    const isOffered =
      contextWindow && model?.capabilities.availableContextWindows.includes(contextWindow);
    if (!isOffered || contextWindow === limits.contextWindow) return route;
    this.#deps.log.info('Model context window preference applied', {
      modeKey,
      contextWindow,
      previousContextWindow: limits.contextWindow,
      catalogVersion,
    });
    const usedWholeWindow = limits.maxInputTokens === limits.contextWindow;
    const maxInputTokens = usedWholeWindow ? contextWindow : limits.maxInputTokens;
    return { ...route, limits: { ...limits, contextWindow, maxInputTokens } };
  }
}

function isFromSnapshot(route: ModelExecutionRouteV2, snapshot: ModelCatalogSnapshot): boolean {
  return (
    route.catalogSource !== 'local-byok' &&
    route.catalogScopeId === snapshot.scope.scopeId &&
    route.catalogVersion === snapshot.catalogVersion &&
    // The organisation can hide a model without the catalogue's version changing.
    snapshot.models.some(({ key }) => key === route.modeKey)
  );
}

function requireState(subChatId: string): SessionRouteState {
  const state = readSessionModelExecutionRouteState(subChatId);
  if (!state) throw new Error('Sub-chat not found');
  return state;
}
