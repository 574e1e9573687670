import { expect, test, vi } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import type { BuiltinConnectorBridgeItem } from '#shared/mcp/connector-bridge/builtin-connectors.ts';
import { testLease } from '../test/test-lease.ts';
import { bindIdentityConnectorEvents } from './connector-events.ts';

const item = (serverName: string): BuiltinConnectorBridgeItem => ({
  serverName,
  displayName: { en: serverName },
  enabled: true,
  source: 'builtin',
  transport: 'native',
  authState: 'authenticated',
});

test('tells of built-in connectors in order, until the identity leaves', async () => {
  const changes = new Emitter();
  const answers: ((items: BuiltinConnectorBridgeItem[]) => void)[] = [];
  const sent: unknown[] = [];
  const lease = testLease();
  const source = {
    onSnapshot: () => () => {},
    onBuiltinChanged: changes.on,
    listBuiltin: () =>
      new Promise<BuiltinConnectorBridgeItem[]>((resolve) => void answers.push(resolve)),
  };
  bindIdentityConnectorEvents(lease, source, (_event, { servers, version }) => {
    sent.push([version, ...servers.map(({ serverName, status }) => `${serverName} ${status}`)]);
  });
  changes.emit();
  changes.emit();
  answers[1]!([item('apple')]);
  answers[0]!([item('outdated')]);
  await vi.waitFor(() => expect(sent).toEqual([[1, 'apple connected']]));

  // Most changes concern other connectors.
  changes.emit();
  answers[2]!([item('apple')]);
  changes.emit();
  answers[3]!([item('ms365')]);
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  changes.emit();
  lease.revoke();
  answers[4]!([item('apple')]);
  changes.emit();
  await Promise.resolve();
  expect([sent.length, answers.length]).toEqual([2, 5]);
});
