import type {
  ModelExecutionHarness,
  ModelExecutionRouteV2,
  ModelThinking,
} from '#shared/models/session-route.ts';
import { ModelCatalogError, type ModelCatalogErrorCode } from '../models/model-catalog-error.ts';
import type { ModelCatalogService } from '../models/model-catalog-service.ts';
import {
  type ModelCatalogSnapshot,
  resolveFrozenHarnessRouteFromSnapshot,
  resolveThinkingLevel,
} from '../models/model-routes.ts';
import {
  readSessionModelExecutionRouteState,
  type SessionRouteState,
  withRoute,
  writeSessionRoute,
} from './session-route-store.ts';

export interface SessionRoute {
  route: ModelExecutionRouteV2;
  thinking?: ModelThinking;
}

interface SessionModelRouteOptions {
  catalog: Pick<ModelCatalogService, 'getSnapshot' | 'resolveNewSessionRouteFromSnapshot'>;
  /** The model that the user has chosen for new conversations. */
  getModelLevel: () => string | undefined;
  /** How much they are to think, where the model has such a level. Undefined leaves it to the model. */
  getThinkingLevel: () => string | undefined;
}

/** Another model may still work where these are what is wrong with the one that was wanted. */
const modelFaults: ReadonlySet<ModelCatalogErrorCode> = new Set([
  'model_route_missing',
  'model_route_protocol_unsupported',
  'model_route_limits_incomplete',
]);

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
  }): Promise<{ modelLevel: string; ext: string }> {
    const { catalog, getModelLevel, getThinkingLevel } = this.#options;
    const snapshot = await catalog.getSnapshot();
    const preferred = snapshot.models.find(({ key }) => key === wanted.preferredModel)?.key;
    const modelKey = wanted.modelLevel ?? preferred ?? getModelLevel();
    const route = catalog.resolveNewSessionRouteFromSnapshot(snapshot, modelKey);
    const { thinkingLevel = getThinkingLevel() ?? null } = wanted;
    const thinking = bindThinking(snapshot, route, thinkingLevel);
    if (wanted.thinkingLevel && !thinking) {
      throw new ModelCatalogError('PRECONDITION_FAILED', 'thinking_level_unavailable');
    }
    const bound = thinking ?? bindThinking(snapshot, route, null);
    const ext = JSON.stringify(withRoute(wanted.ext ?? {}, route, bound));
    return { modelLevel: route.modeKey, ext };
  }

  /** The route for the next turn: the stored one, brought up to date when the catalogue has changed. */
  async resolveSessionRoute(subChatId: string): Promise<SessionRoute> {
    const snapshot = await this.#options.catalog.getSnapshot();
    // Read after the wait: the user may have chosen another model meanwhile.
    const state = requireState(subChatId);
    const { route, thinking } = state;
    const isCurrent =
      route?.catalogScopeId === snapshot.scopeId &&
      route.catalogVersion === snapshot.catalogVersion &&
      // The organisation may have taken it from the list.
      snapshot.models.some(({ key }) => key === route.modeKey);
    if (isCurrent) return { route, thinking };

    const next = this.#upgradeRoute(snapshot, state);
    const bound = thinking && bindThinking(snapshot, next, thinking.level);
    writeSessionRoute(subChatId, next, bound);
    return { route: next, thinking: bound };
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
    const { harness, modeKey, thinking } = requireState(subChatId);
    const route = resolveFrozenCatalogCandidate(snapshot, {
      preferredModeKey: targetModeKey,
      frozenHarness: harness,
      allowAlternatives: autoFallback,
    });
    const bound =
      thinking &&
      (bindThinking(snapshot, route, thinking.level) ?? bindThinking(snapshot, route, null));
    writeSessionRoute(subChatId, route, bound);
    return { status: route.modeKey === modeKey ? 'unchanged' : 'switched', route };
  }

  #upgradeRoute(snapshot: ModelCatalogSnapshot, state: SessionRouteState): ModelExecutionRouteV2 {
    const { catalog, getModelLevel } = this.#options;
    const modeKey = state.modeKey ?? getModelLevel();
    try {
      const route =
        modeKey === undefined
          ? catalog.resolveNewSessionRouteFromSnapshot(snapshot, undefined)
          : resolveFrozenHarnessRouteFromSnapshot(snapshot, modeKey, state.harness);
      return state.isLegacy ? { ...route, routeSource: 'legacy' } : route;
    } catch (error) {
      if (!state.route || !(error instanceof ModelCatalogError)) throw error;
      throw new ModelCatalogError(
        'model_route_catalog_scope_mismatch',
        'Current catalog has no compatible route for the frozen harness',
        error,
      );
    }
  }
}

/** The wanted model, or else the first one that the engine can run. */
export function resolveFrozenCatalogCandidate(
  snapshot: ModelCatalogSnapshot,
  wanted: {
    preferredModeKey: string;
    frozenHarness: ModelExecutionHarness;
    allowAlternatives: boolean;
  },
): ModelExecutionRouteV2 {
  const { preferredModeKey, frozenHarness, allowAlternatives } = wanted;
  const others = snapshot.models.filter(({ key }) => key !== preferredModeKey);
  const keys = [preferredModeKey, ...(allowAlternatives ? others.map(({ key }) => key) : [])];
  for (const key of keys) {
    try {
      return resolveFrozenHarnessRouteFromSnapshot(snapshot, key, frozenHarness);
    } catch (error) {
      const isOfModel = error instanceof ModelCatalogError && modelFaults.has(error.code);
      if (!allowAlternatives || !isOfModel) throw error;
    }
  }
  throw new ModelCatalogError(
    'model_route_missing',
    'Current catalog has no executable model for the frozen harness',
  );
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
