import { afterEach, beforeEach, expect, test } from 'vitest';
import { createTestTurn } from '#main/lib/permissions/test/test-permissions.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { installTestIdentity } from '#test/identity.ts';
import { ToolDiscoveryPreparations } from './discovery-preparation.ts';
import type { ToolAgent } from './runtime-capabilities.ts';

let signOut: Dispose;
beforeEach(() => (signOut = installTestIdentity()));
afterEach(() => signOut());

test('a turn’s preparation ends with the turn, and serves only that turn', () => {
  const released: string[] = [];
  const preparations = new ToolDiscoveryPreparations({
    prepareDirectory: () => ({ ready: Promise.resolve(), release: () => void released.push('x') }),
    log,
  });
  const abort = new AbortController();
  const first = createTestTurn();
  const second = createTestTurn({ signal: abort.signal });
  const agentOf = (turn: typeof first) =>
    ({ chatId: 'chat', subChatId: 'sub-chat', getRunningTurn: () => turn }) as unknown as ToolAgent;
  const find = (turn: typeof first) =>
    preparations.resolveToolDiscoveryPreparation({ agent: agentOf(turn) })?.turnId;
  preparations.beginToolDiscoveryPreparation(first);
  expect([find(first), find(second)]).toEqual([first.hostTurnId, undefined]);
  preparations.beginToolDiscoveryPreparation(second);
  expect([find(first), released.length]).toEqual([undefined, 1]);
  abort.abort();
  expect([find(second), released.length]).toEqual([undefined, 2]);
  preparations.beginToolDiscoveryPreparation(second).release();
  expect(released).toHaveLength(2);
});
