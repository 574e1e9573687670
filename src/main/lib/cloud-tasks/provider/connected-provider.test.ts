import { expect, onTestFinished, test, vi } from 'vitest';
import { NuvikWorkApiSession, type TokenSource } from '#main/auth/api/api-session.ts';
import { ScriptedRunner } from '#services/local-backend/sessions/test-runner.ts';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { addressMapVariable } from '#shared/address-map.ts';
import { CHAT_SOCKET_PATH } from '#shared/cloud-sessions/protocol.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { eventually } from '#test/eventually.ts';
import { CloudSessionManager } from '../connection/cloud-session-manager.ts';
import { MemorySessionCache } from '../connection/session-cache.ts';
import { createCloudSessionSource } from '../connection/session-source.ts';
import { CloudSessionProvider } from './cloud-session-provider.ts';

const scope = { runtimeId: 'test', generation: 1 };
const text = (value: string) => [{ type: 'text' as const, text: value }];

async function setUp() {
  const backend = await startTestBackend({ taskRunner: new ScriptedRunner() });
  onTestFinished(() => backend.close());
  vi.stubEnv(addressMapVariable, backend.addressMapFile);
  onTestFinished(() => void vi.unstubAllEnvs());
  const { accessToken: token } = backend.signIn();
  const accounts: TokenSource = {
    ensureFreshAccessToken: async () => token,
    recoverAccessTokenFromUnauthorized: async () => token,
  };
  const lease = { token, identityKey: 'local', scope };
  const context = {
    acquireCredential: async () => ({ kind: 'ready' as const, lease }),
    getScopeSnapshot: () => ({ ready: true, scope }),
    subscribeContext: () => () => {},
  };
  const cache = new MemorySessionCache();
  const createSession = (): CloudSessionManager => {
    const source = createCloudSessionSource({
      id: 'cloud',
      apiBaseUrl: serviceOrigins.api,
      wsUrl: serviceOrigins.api.replace('https:', 'wss:') + CHAT_SOCKET_PATH,
      scope,
      context,
      accounts,
      reconnect: { baseDelay: 1, maxDelay: 20 },
      createSession: (config) =>
        new NuvikWorkApiSession({
          config,
          fetchImpl: backend.fetch,
          resolveAuthManager: () => accounts,
        }),
    });
    return new CloudSessionManager({ sources: [source], defaultSourceId: 'cloud', cache, log });
  };
  const follow = (taskId: string): CloudSessionProvider => {
    const provider = new CloudSessionProvider(
      { scope, taskId },
      {
        createSession,
        context,
        occupancy: (task) => ({ ...task, kind: 'none' }),
        waiting: () => [],
        log,
        publishMs: 1,
      },
    );
    onTestFinished(() => provider.dispose());
    return provider;
  };
  return { backend, follow };
}

test('each message is shown once, although the connection is cut again and again', async () => {
  const { backend, follow } = await setUp();
  const { session_id: taskId } = backend.sessions.create('local', 'k', { prompt: text('ask a b') });
  const provider = follow(taskId);
  expect(await provider.open()).toMatchObject({ state: 'ready' });
  const [question] = provider.getSnapshot().view.facts.activeInteractions;
  await provider.answerQuestion(question!.interactionKey, { 'Why?': 'So' });
  await eventually(() => provider.getSnapshot().view.sendAvailability).toEqual({ canSend: true });
  for (let round = 0; round < 6; round++) {
    backend.sessions.prompt('local', taskId, `p${round}`, text('c d e'));
    backend.sockets.cut();
  }
  const texts = (): string[] =>
    provider
      .getSnapshot()
      .view.projection.messages.flatMap(({ parts }) => parts)
      .flatMap((part) => (part.type === 'text' ? part.text : []));
  const rounds = Array.from({ length: 6 }, () => ['c d e', 'cde']).flat();
  await eventually(texts).toEqual(['ask a b', 'ab', ...rounds]);
  expect(await follow('gone').open()).toMatchObject({
    state: 'disconnected',
    errorCode: 'NOT_FOUND',
  });
});
