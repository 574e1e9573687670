import path from 'node:path';
import type { TestContext } from 'vitest';
import { createAcpEngineSession } from '#main/lib/agent-engines/acp/acp-engine-adapter.ts';
import {
  createEngineFixture,
  realEngineLaunch,
} from '#main/lib/agent-engines/acp/test/engine-fixture.ts';
import { resolveHarnessStorage } from '#main/lib/agent-engines/harness-storage/harness-storage.ts';
import { temporaryDirectoryOf } from '#main/lib/agent-engines/nuvik-code/contract.ts';
import { createAgentGuards } from '#main/lib/permissions/agent-guards.ts';
import { createTestPermissions } from '#main/lib/permissions/test/test-permissions.ts';
import { silentLogger } from '#shared/logger.ts';
import { whenFinished } from '#test/finish.ts';
import type { ChatSessionsDeps } from '../../create-chat-sessions.ts';
import type { AgentLoopDebugObserver } from '../../debug-recorder/observer.ts';
import type { AgentSession } from '../../turns/turn-extensions.ts';
import { RuntimeMediaAssetStore } from '../../media/runtime-media-asset-store.ts';
import { createTestChat } from '../../test/test-chat.ts';
import { registerEngineModeEngine } from '../register-engines.ts';

type TestHarness = 'dovri-cli' | 'opencode' | 'codex' | 'vudivadaz';

/** A PNG of one pixel, in Base64. */
export const redPixel =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mP8z8BQDwAEhQGAhKmMIQAAAABJRU5ErkJggg==';

/** Creates a conversation in approval mode whose turns run on the real program of an engine. */
export async function createEngineChat(
  harness: TestHarness,
  context: TestContext,
  debug?: AgentLoopDebugObserver,
  pluginRuntime?: ChatSessionsDeps['pluginRuntime'],
) {
  const engineId = harness === 'dovri-cli' ? 'opencode' : harness;
  const { deps, root } = createEngineFixture(realEngineLaunch(engineId, context));
  const environment = { PATH: process.env.PATH, HOME: path.join(root, 'home') };
  const guards = createTestPermissions();
  const agentOptions = (session: AgentSession) => ({
    systemPrompt: 'You are Nuvi.',
    ...createAgentGuards({ ...session, getShellDirectory: async () => session.cwd }, guards),
  });
  const chat = await createTestChat({ harness, agentOptions, debug, pluginRuntime });
  const { directory } = chat;
  const residentEngines = new Set<string>();
  registerEngineModeEngine(chat, {
    buildAgentOptions: agentOptions,
    getModelProxy: () => chat.modelProxy,
    loadPrograms: async () => ({
      createSession: (config, handler) =>
        createAcpEngineSession({ ...config, environment }, handler, deps),
      describeOpenCode: (taskId) => ({
        storageNamespace: resolveHarnessStorage('opencode', taskId, deps.agentDataPath).environment
          .OPENCODE_DB!,
        artifactIdentity: 'test',
      }),
      findStoredResults: (engine, taskId) =>
        engine === 'vudivadaz'
          ? temporaryDirectoryOf(resolveHarnessStorage(engine, taskId, deps.agentDataPath).homeDir)
          : undefined,
      isResident: (engine) => residentEngines.has(engine),
      shutdownResidentProcesses: () => deps.pool.shutdown(),
    }),
    fetch,
    temporaryDirectory: () => path.join(directory, 'tmp'),
    mediaStore: new RuntimeMediaAssetStore({ getUploadsDirectory: () => directory }),
    apiErrors: {},
    log: silentLogger,
  });
  whenFinished(async () => {
    await chat.sessions.dispose();
    await chat.engines.releaseAll('shutdown');
  });
  const { models, faultInjector } = chat.account.backend;
  const prefix = {
    'dovri-cli': '',
    opencode: 'nk-builtin_',
    codex: 'mcp__nk_builtin__',
    vudivadaz: 'mcp__nk-builtin__',
  }[harness];
  return {
    ...chat,
    guards,
    residentEngines,
    work: path.join(directory, 'work'),
    arrange: models.arrange.bind(models),
    /** Returns a model answer that calls one of the host's tools, under the name that the engine gives it. */
    call: (name: string, input: Record<string, unknown>) => ({
      toolCalls: [{ name: prefix + name, input }],
    }),
    lastRequest: () =>
      JSON.stringify(
        faultInjector.received.findLast((at) => /^\/v1\/(messages|responses)/.test(at.path))?.body,
      ),
    lastAnswer: () => chat.messages().findLast(({ role }) => role === 'assistant')!,
    async ask(text: string): Promise<void> {
      await chat.submit(text);
      await chat.idle();
    },
  };
}
