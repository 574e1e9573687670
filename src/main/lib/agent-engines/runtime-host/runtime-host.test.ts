import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { TurnTransportContextRegistry } from '../model-gateway/turn-transport-context.ts';
import { createTestEngines } from '../test/engines.ts';
import { RuntimeBackgroundTaskRegistry } from './background-tasks.ts';
import { normalizeMcpServers } from './mcp-servers.ts';
import { DefaultAgentRuntimeHost } from './runtime-host.ts';

async function setUp() {
  const { modelProxy, asUser } = await createTestEngines();
  const turnRegistry = new TurnTransportContextRegistry();
  const limits = { maxRuntimes: 2, maxActiveTurns: 1 };
  const host = new DefaultAgentRuntimeHost({ modelProxy, turnRegistry, limits, log: silentLogger });
  const open = (runtimeScopeId: string, close = async () => {}, launched?: () => void) =>
    asUser(() =>
      host.openRuntime(
        { runtimeScopeId, modelProtocol: 'anthropic-messages' },
        async (lease, connection) => {
          launched?.();
          return { runtimeId: lease.runtimeId, turnId: 'turn', connection, close };
        },
      ),
    );
  return { host, open };
}

test('closing a turn aborts its tool calls, and limits hold until an idle runtime makes room', async () => {
  const { host, open } = await setUp();
  const one = await open('one');
  const two = await open('two');
  host.beginTurn(one);
  expect(() => host.beginTurn(two)).toThrow('Too many turns');
  await expect(open('three')).rejects.toMatchObject({ code: 'RUNTIME_LIMIT_REACHED' });

  const call = { version: 1, originRef: one.runtimeId, toolCallId: 'call' } as const;
  const { signal } = host.invocationRegistry.acquire(call, 'one', new AbortController().signal);
  expect(host.closeTurn({ ...one, turnId: 'other' })).toBe(false);
  expect([host.closeTurn(one), host.closeTurn(one), signal.aborted]).toEqual([true, false, true]);

  host.scheduleIdleClose(one, (reason) => host.closeRuntime(one.runtimeId, reason));
  await open('three');
  expect([one, two].map(({ connection }) => connection.isCurrent())).toEqual([false, true]);
});

test('runtimes that open at the same time all find room', async () => {
  const { host, open } = await setUp();
  for (const scope of ['one', 'two']) {
    const idle = await open(scope);
    host.scheduleIdleClose(idle, (reason) => host.closeRuntime(idle.runtimeId, reason));
  }
  const opened = await Promise.all([open('three'), open('four')]);
  expect(opened.map(({ connection }) => connection.isCurrent())).toEqual([true, true]);
  expect(host.getDiagnostics().activeRuntimeCount).toBe(2);
});

test('a failed clean-up is reported and tried again, and a runtime that opens during the close is discarded', async () => {
  const { host, open } = await setUp();
  let attempts = 0;
  await open('one', async () => {
    if (++attempts === 1) throw new Error('Still running');
  });
  await expect(host.closeRuntimeScope('one')).rejects.toThrow('scope cleanup failed');
  expect(host.getDiagnostics()).toMatchObject({ activeRuntimeCount: 0, failedCleanupCount: 1 });

  let closing: Promise<void> | undefined;
  const late = open(
    'late',
    async () => void (attempts += 1),
    () => void (closing = host.close('shutdown')),
  );
  await expect(late).rejects.toMatchObject({ code: 'HOST_CLOSING' });
  await closing;
  expect(attempts).toBe(3);
  expect(host.getDiagnostics()).toMatchObject({ activeRuntimeCount: 0, failedCleanupCount: 0 });
});

test('a background task counts until it says that it has ended or its signal aborts', async () => {
  const tasks = new RuntimeBackgroundTaskRegistry();
  const lifetime = new AbortController();
  tasks.register('ended', lifetime.signal, async () => false);
  tasks.register('unknown', lifetime.signal, () => Promise.reject(new Error('No answer')));
  expect([await tasks.hasRunning('ended'), await tasks.hasRunning('unknown')]).toEqual([
    false,
    true,
  ]);
  lifetime.abort();
  expect(tasks.hasRegistered('unknown')).toBe(false);
});

test('only HTTP servers with an address reach an engine', () => {
  expect(
    normalizeMcpServers({
      ' host ': {
        type: 'http',
        url: ' http://127.0.0.1/mcp ',
        hostInvocationContext: true,
        timeout: 1.9,
      },
      program: { type: 'stdio', url: 'http://127.0.0.1' },
      blank: { type: 'http', url: ' ' },
    }),
  ).toEqual({
    host: {
      type: 'http',
      url: 'http://127.0.0.1/mcp?toolInvocation=required',
      hostInvocationContext: true,
      timeout: 1,
    },
  });
});
