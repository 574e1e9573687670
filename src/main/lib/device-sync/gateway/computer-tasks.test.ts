import { expect, onTestFinished, test, vi } from 'vitest';
import { createSessionWriter } from '#main/lib/cloud-tasks/provider/session-writer.ts';
import { classifyCloudProviderError } from '#main/lib/cloud-tasks/provider/provider-error.ts';
import { CloudContext } from '#main/lib/cloud-tasks/connection/cloud-context.ts';
import { CloudSessionManager } from '#main/lib/cloud-tasks/connection/cloud-session-manager.ts';
import { MemorySessionCache } from '#main/lib/cloud-tasks/connection/session-cache.ts';
import { createCloudSessionSource } from '#main/lib/cloud-tasks/connection/session-source.ts';
import { CHAT_SOCKET_PATH } from '#shared/cloud-sessions/protocol.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { eventually } from '#test/eventually.ts';
import { connectComputer, createGateway, setUpGateway } from './test/test-gateway.ts';
import { session, SessionLog, startPump } from './test/session-log.ts';

test('a task of another computer opens as one in the background does, and takes messages', async () => {
  const account = await setUpGateway();
  const gateway = await connectComputer(account);
  const sessionLog = new SessionLog();
  onTestFinished(gateway.serveRequests(sessionLog.serve));
  for (const text of ['a', 'b', 'c', 'd']) sessionLog.add(text, true);
  await gateway.publishSessionRecords({ records: [session], isComplete: true });
  startPump(gateway, sessionLog);

  const context = new CloudContext(account.manager);
  const { scope } = context.getScopeSnapshot();
  const source = createCloudSessionSource({
    id: 'cloud',
    apiBaseUrl: serviceOrigins.api,
    wsUrl: serviceOrigins.api.replace('https:', 'wss:') + CHAT_SOCKET_PATH,
    scope,
    context,
    accounts: account.manager,
    reconnect: { baseDelay: 1, maxDelay: 20 },
    createSession: () => account.api,
  });
  const transports = source.createTransports(log);
  const query = { view_cloud: false, view_desktop_device_ids: ['desk'] };
  expect(await transports.session.listSessions(query)).toMatchObject({
    items: [{ id: 's1', extra_data: { desktop_device_id: 'desk' } }],
  });
  expect((await transports.session.listSessions({})).items).toEqual([]);

  const manager = new CloudSessionManager({
    sources: [source],
    defaultSourceId: 'cloud',
    cache: new MemorySessionCache(),
    log,
  });
  onTestFinished(() => manager.dispose());
  const texts: unknown[] = [];
  manager.on('event', ({ raw }) => texts.push((raw.params as { text?: string }).text));
  await manager.loadSession({ sourceId: 'cloud', sessionId: 's1', deviceId: 'desk' });
  sessionLog.add('e');
  await eventually(() => texts).toEqual(['a', 'b', 'c', 'd', 'e']);
  account.backend.sockets.cut();
  sessionLog.add('f');
  await eventually(() => texts).toEqual(['a', 'b', 'c', 'd', 'e', 'f']);
  const serve = vi.spyOn(sessionLog, 'dispatch');
  await manager.prompt('p1', [{ type: 'text', text: 'Go on' }]);
  expect(serve.mock.lastCall).toMatchObject([
    { operationId: 'p1', sessionId: 's1', jsonRpcMessage: { id: 'p1', method: 'session/prompt' } },
  ]);
});

test('a new task runs on the computer that the user has chosen, once', async () => {
  const account = await setUpGateway();
  const { api } = account;
  const desk = createGateway(account);
  const writer = createSessionWriter({
    baseUrl: serviceOrigins.api,
    createSession: () => api,
    assertCurrent() {},
  });
  const request = {
    prompt: [{ type: 'text' as const, text: 'Count the cups' }],
    desktop_device_id: 'desk',
  };
  const create = () =>
    writer
      .create(request, { key: 'k1' })
      .catch((error: unknown) => classifyCloudProviderError(error));
  // The message is sent again until the computer answers.
  expect(await create()).toBe('NETWORK_UNAVAILABLE');

  const asked: unknown[] = [];
  onTestFinished(
    desk.serveRequests(async (method, params) => {
      asked.push({ method, ...(params as object) });
      return { session };
    }),
  );
  onTestFinished(desk.requestConnection());
  await eventually(() => desk.isGatewayConnected()).toBe(true);
  expect(await create()).toEqual({ session_id: 's1', turn_id: 'k1' });
  const initialTurn = { operationId: 'k1', prompt: request.prompt };
  expect(asked).toEqual([
    expect.objectContaining({ method: 'createSession', idempotencyKey: 'k1', initialTurn }),
  ]);
});
