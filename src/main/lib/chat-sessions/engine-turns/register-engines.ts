import { getChatIdentityScope } from '#main/auth/identity/scope.ts';
import { EngineSessionBindingRepository } from '#main/lib/agent-engines/bindings/binding-repository.ts';
import { EngineSessionBindingService } from '#main/lib/agent-engines/bindings/binding-service.ts';
import type { InProcessLocalModelProxy } from '#main/lib/agent-engines/model-proxy/model-proxy.ts';
import { turnTransportContextRegistry } from '#main/lib/agent-engines/model-gateway/turn-transport-context.ts';
import { RuntimeBackgroundTaskRegistry } from '#main/lib/agent-engines/runtime-host/background-tasks.ts';
import { DefaultAgentRuntimeHost } from '#main/lib/agent-engines/runtime-host/runtime-host.ts';
import { registerResourceProvider } from '#main/lib/observability/resource-snapshot.ts';
import { SessionContextBudgetService } from '../context-budget/session-context-budget-service.ts';
import type { ChatSessions } from '../create-chat-sessions.ts';
import type { TurnEngine } from '../turns/turn-engine.ts';
import { McpToolResultSidecar } from '../sdk-events/mcp-tool-result-sidecar.ts';
import { engineModeHarnesses } from './engine-mode.ts';
import type { EngineModeDeps } from './engine-mode-engine.ts';
import { EngineToolServer } from './tool-server.ts';

type Chat = Pick<ChatSessions, 'engines' | 'extensions' | 'sessions'>;

interface Deps extends Pick<
  EngineModeDeps,
  'buildAgentOptions' | 'fetch' | 'temporaryDirectory' | 'mediaStore' | 'apiErrors' | 'log'
> {
  getModelProxy: () => InProcessLocalModelProxy;
  loadPrograms: () => Promise<EngineModeDeps['programs']>;
}

/** Lets conversations run on the child-process engines. Their code is loaded by the first turn that needs it. */
export function registerEngineModeEngine(chat: Chat, deps: Deps): void {
  let loading: Promise<TurnEngine> | undefined;
  const engine: TurnEngine = {
    open: async (request) => (await (loading ??= createEngine(chat, deps))).open(request),
    addDirectories: async (...request) => (await loading)?.addDirectories?.(...request) ?? false,
    release: async (...request) => (await loading)?.release(...request) ?? 'not-needed',
    releaseFor: async (...request) => (await loading)?.releaseFor?.(...request),
    releaseAll: async (...request) => (await loading)?.releaseAll(...request),
  };
  for (const harness of engineModeHarnesses) chat.engines.register(harness, engine);
}

async function createEngine({ extensions, sessions }: Chat, deps: Deps): Promise<TurnEngine> {
  const { log } = deps;
  const { EngineModeEngine } = await import('./engine-mode-engine.ts');
  const host = new DefaultAgentRuntimeHost({
    turnRegistry: turnTransportContextRegistry,
    modelProxy: deps.getModelProxy(),
    log,
  });
  registerResourceProvider('engines', () => host.getDiagnostics());
  return new EngineModeEngine({
    ...deps,
    programs: await deps.loadPrograms(),
    host,
    bindings: new EngineSessionBindingService({
      repository: new EngineSessionBindingRepository(),
      getOwnerScopeKey: () => getChatIdentityScope()?.identityKey,
      log,
    }),
    backgroundTasks: new RuntimeBackgroundTaskRegistry(),
    toolServer: new EngineToolServer({ log }),
    sidecar: new McpToolResultSidecar(),
    contextBudget: new SessionContextBudgetService({ log }),
    plugins: extensions.plugins,
    sessionHooks: extensions.sessionHooks,
    getRunningTurn: (subChatId) => sessions.getRunningTurn(subChatId),
  });
}
