import { assertLocalIdentityScope } from '#main/auth/identity/scope.ts';
import type { ModelSettings, QueryOptions } from '#platform/agent-sdk/options.ts';
import { withSdkConfigDirectory } from '#platform/agent-sdk/session/transcript-paths.ts';
import { untilAborted } from '#shared/async/abort.ts';
import type { TurnRequester } from '#shared/chat-session/turn-policy.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ModelCatalogService } from '../models/model-catalog-service.ts';
import { modelSupportsImageInput } from '../models/image-input.ts';
import type { ModelGateway } from '../model-gateway/model-gateway.ts';
import { traceModelFetch, withTracedServer } from '../model-gateway/request-traces.ts';
import { toV2 } from '../session-routes/route-records.ts';
import type { SessionRoute } from '../session-routes/session-model-route-service.ts';
import { toModelSettings } from './model-settings.ts';
import { QueryRuntime, type RuntimeEvents } from './query-runtime.ts';
import type { SandboxPaths } from './reminders.ts';
import { getAgentWorkerRuntimeError } from './runtime-errors.ts';
import type { StreamLifecycleRecorder } from './stream-lifecycle.ts';

/** The options that the runtime sets itself. The caller provides all others. */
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
  | 'onModelRequest'
  | 'onModelRetry'
  | 'abortController'
  | 'log';

export interface MainSessionStart extends Pick<RuntimeEvents, 'onTurnEnd' | 'onClose'> {
  subChatId: string;
  sessionId: string;
  /** Continues an existing session. The start fails with `AGENT_SESSION_EXPIRED` if its transcript is gone. */
  resume: boolean;
  cwd: string;
  additionalDirectories: string[];
  model: SessionRoute;
  /** The agent's prompt, tools, permissions, hooks, skills and shell, as SDK options. */
  agent: Omit<QueryOptions, SessionOption>;
  /** Whose agent it is. Its background commands are kept for them. By default it is the owner's. */
  requester?: TurnRequester;
  /** Identifies the turn policy that `agent` was built from. The runtime is reused only under the same one. */
  policySignature?: string;
  /** Says where the agent's shell finds directories. Absent unless it runs in the virtual machine. */
  readVmPaths?: () => SandboxPaths;
  /** Lists the connector tools that load on demand. Returns an empty text if there are none. */
  buildToolListReminder?: () => string;
  signal?: AbortSignal;
}

export interface RuntimeEnvironment {
  gateway: Pick<ModelGateway, 'connect' | 'origin'>;
  catalog: Pick<
    ModelCatalogService,
    | 'resolveSubAgentPhysicalRoute'
    | 'listModels'
    | 'connectOwnKeyRoute'
    | 'connectParentOwnKeyRoute'
  >;
  /** Returns the directory that holds the transcripts. */
  configDirectory: () => string;
  temporaryDirectory: () => string;
  recordStream: StreamLifecycleRecorder;
  log: CategoryLogger;
}

/** Opens a runtime and waits until it is ready. A failed attempt leaves nothing running. */
export async function openRuntime(
  { gateway, catalog, configDirectory, temporaryDirectory, recordStream, log }: RuntimeEnvironment,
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
    transport: {
      ...connection.transport,
      fetch: traceModelFetch(connection.transport.fetch, subChatId),
    },
    sessionId,
    resume,
    cwd,
    additionalDirectories,
    temporaryDirectory: temporaryDirectory(),
    resolveAgentModel: async (name: string): Promise<ModelSettings> => {
      // The names in agent definitions refer to the gateway's models, which must not see an own-key conversation.
      if (runtime.model.ownKey) {
        const ownKey = catalog.connectParentOwnKeyRoute(runtime.model.route);
        return withTracedServer(toModelSettings({ ...runtime.model, ownKey }), subChatId);
      }
      const route = toV2(await catalog.resolveSubAgentPhysicalRoute(name));
      const supportsImages = modelSupportsImageInput(
        await catalog.listModels(),
        route.modeKey,
        log,
      );
      const ownKey = catalog.connectOwnKeyRoute(route);
      return withTracedServer(toModelSettings({ route, supportsImages, ownKey }), subChatId);
    },
    log,
  };
  const runtime = await withSdkConfigDirectory(
    configDirectory(),
    async () =>
      new QueryRuntime({
        ...events,
        subChatId,
        identityScope,
        model,
        query,
        queryOptions,
        recordStream,
        log,
      }),
  );
  try {
    // Prefetches the gateway key for the first request. A failure is reported when that request needs the key.
    if (!model.ownKey) connection.auth().catch(() => {});
    await untilAborted(runtime.initialize(), signal);
    assertLocalIdentityScope(identityScope);
    return runtime;
  } catch (error) {
    await runtime.close();
    throw getAgentWorkerRuntimeError(error) ?? error;
  }
}
