import { getModelCatalogService } from '#main/lib/agent-engines/engines.ts';
import type { ModelCatalogService } from '#main/lib/agent-engines/models/model-catalog-service.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import type { ChatSessionService } from '#main/lib/chat-sessions/turns/chat-session-service.ts';
import type { RunningTurn } from '#main/lib/chat-sessions/turns/running-turn.ts';
import { attributionVariables } from '#main/lib/host-tools/shell/command-environment.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage } from '#shared/errors.ts';
import type { ModelExecutionRouteV2 } from '#shared/models/session-route.ts';

type Variables = Readonly<Record<string, string>>;

interface Deps {
  sessions: Pick<ChatSessionService, 'getRunningTurn'>;
  catalog: Pick<ModelCatalogService, 'getSnapshot' | 'resolveCatalogModelAttributionFromSnapshot'>;
}

/** Tells command-line tools for which model and conversation they run. */
export class TurnAttribution {
  readonly #deps: Deps;
  /** A turn keeps its attribution when the model catalogue changes. */
  readonly #variables = new WeakMap<RunningTurn, Promise<Variables>>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the variables for the tools of the conversation's running turn. Throws if there is none. */
  async getVariables(subChatId: string): Promise<Variables> {
    const turn = this.#deps.sessions.getRunningTurn(subChatId);
    if (!turn?.route) {
      throw new Error('Managed CLI Turn Lease attribution context is unavailable');
    }
    const known = this.#variables.get(turn);
    if (known) return known;
    const variables = this.#createVariables(subChatId, turn.route);
    this.#variables.set(turn, variables);
    return variables;
  }

  async #createVariables(subChatId: string, route: ModelExecutionRouteV2): Promise<Variables> {
    const safetyTag = await this.#findSafetyTag(route);
    return {
      DOVRI_MODEL: route.modeKey,
      DOVRI_SESSION_ID: subChatId,
      ...(safetyTag && { DOVRI_MODEL_SAFETY_TAG: safetyTag }),
    };
  }

  /** Returns a tag if the organisation counts the model as safe for its data. In doubt, it is not. */
  async #findSafetyTag(route: ModelExecutionRouteV2): Promise<string | undefined> {
    const { catalog } = this.#deps;
    const { catalogProvider: providerId } = route;
    try {
      const snapshot = await catalog.getSnapshot({ strategy: 'cache', providerId });
      const { model } = catalog.resolveCatalogModelAttributionFromSnapshot({ snapshot, route });
      const safety = model?.auditAttributes.enterpriseSafety;
      return safety?.state === 'enabled' ? safety.tag : undefined;
    } catch (error) {
      const details = { model: route.modeKey, error: errorMessage(error) };
      createCategoryLogger('CliConnectors').info('Safety of the model is unknown', details);
      return undefined;
    }
  }
}

let instance: TurnAttribution | undefined;

export function getTurnAttribution(): TurnAttribution {
  instance ??= new TurnAttribution({
    sessions: getChatSessions().sessions,
    catalog: getModelCatalogService(),
  });
  return instance;
}

/** Returns the environment with the attribution in place of any other, whose names may be in another letter case. */
export function projectManagedCliEnvironment(
  environment: Variables,
  attribution: Variables,
): Record<string, string> {
  const others = Object.entries(environment).filter(
    ([name]) => !attributionVariables.includes(name.toUpperCase()),
  );
  return { ...Object.fromEntries(others), ...attribution };
}
