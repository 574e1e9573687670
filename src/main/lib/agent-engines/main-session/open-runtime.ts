import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { QueryOptions } from '#platform/agent-sdk/options.ts';
import { withSdkConfigDirectory } from '#platform/agent-sdk/session/transcript-paths.ts';
import { untilAborted } from '#shared/async/abort.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ModelCatalogService } from '../models/model-catalog-service.ts';
import { modelSupportsImageInput } from '../models/model-routes.ts';
import type { ModelGateway } from '../model-gateway/model-gateway.ts';
import { toV2 } from '../session-routes/route-records.ts';
import type { SessionRoute } from '../session-routes/session-model-route-service.ts';
import { toModelSettings } from './model-settings.ts';
import { QueryRuntime, type RuntimeEvents } from './query-runtime.ts';
import { getAgentWorkerRuntimeError } from './runtime-errors.ts';

/** What belongs to the session itself. Everything else that the agent can be given comes from its starter. */
type SessionOption =
  | 'sessionId'
  | 'resume'
  | 'cwd'
  | 'additionalDirectories'
  | 'temporaryDirectory'
  | 'transport'
  | 'auth'
  | 'model'
  | 'resolveAgentModel'
  | 'onModelRetry'
  | 'abortController'
  | 'log';

export interface MainSessionStart extends Pick<RuntimeEvents, 'onTurnEnd' | 'onClose'> {
  subChatId: string;
  sessionId: string;
  /** The session exists; "AGENT_SESSION_EXPIRED" when it is gone. */
  resume: boolean;
  cwd: string;
  additionalDirectories: string[];
  model: SessionRoute;
  /** Prompt, tools, permissions, hooks, skills, shell: as the agent SDK takes them. */
  agent: Omit<QueryOptions, SessionOption>;
  signal?: AbortSignal;
}

export interface RuntimeEnvironment {
  gateway: Pick<ModelGateway, 'connect' | 'origin'>;
  catalog: Pick<ModelCatalogService, 'resolveSubAgentPhysicalRoute' | 'getSnapshot'>;
  /** Holds the transcripts. */
  configDirectory: () => string;
  temporaryDirectory: () => string;
  log: CategoryLogger;
}

/** Gets the agent ready. Nothing is left of an attempt that fails. */
export async function openRuntime(
  { gateway, catalog, configDirectory, temporaryDirectory, log }: RuntimeEnvironment,
  start: MainSessionStart,
  events: RuntimeEvents,
  { identityScope, signal }: { identityScope: LocalIdentityScope; signal: AbortSignal },
): Promise<QueryRuntime> {
  const { subChatId, sessionId, resume, cwd, additionalDirectories, agent, model } = start;
  const { query } = await import('#platform/agent-sdk/query.ts');
  const connection = gateway.connect({ scope: identityScope, sessionId });
  const queryOptions = {
    ...agent,
    ...connection,
    sessionId,
    resume,
    cwd,
    additionalDirectories,
    temporaryDirectory: temporaryDirectory(),
    resolveAgentModel: async (name: string) => {
      const route = toV2(await catalog.resolveSubAgentPhysicalRoute(name));
      const supportsImages = modelSupportsImageInput(await catalog.getSnapshot(), route.modeKey);
      return toModelSettings({ route, supportsImages });
    },
    log,
  };
  const runtime = await withSdkConfigDirectory(
    configDirectory(),
    async () =>
      new QueryRuntime({ ...events, subChatId, identityScope, model, query, queryOptions, log }),
  );
  try {
    // The first question need not wait for the key then. If it fails, so does the question, which tells why.
    connection.auth().catch(() => {});
    await untilAborted(runtime.initialize(), signal);
    assertLocalIdentityScope(identityScope);
    return runtime;
  } catch (error) {
    await runtime.close();
    throw getAgentWorkerRuntimeError(error) ?? error;
  }
}
