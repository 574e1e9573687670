import { expect, test } from 'vitest';
import {
  type AppConnectorRecord,
  buildPrivateAppConnector,
  validateAppConnectorBinding,
  validateAppMcpConnectorConfig,
} from './connector-bindings.ts';
import { unpackSample } from './test/installed-sample.ts';

const url = 'https://example.com/mcp';

test.each([
  [{ command: 'server', args: ['--fast'] }],
  [{ type: 'stdio', command: 'server' }],
  [{ type: 'sse', url }],
  [{ url, authType: 'oauth' }],
])('an application may submit the configuration %o', (config) => {
  expect(validateAppMcpConnectorConfig('mail', config)).toEqual(config);
});

test.each([
  [{ command: 'server', url }, 'Provide either'],
  [{ type: 'sse', command: 'server' }, 'Provide either'],
  [{ type: 'stdio', url }, 'Provide either'],
  [{}, 'Provide either'],
  [{ url, enabled: true }, 'Use enabled outside config'],
  [{ url: 'file:///etc/hosts' }, 'Invalid MCP connector configuration'],
  [{ url, _managedByPlugin: 'mail' }, 'Invalid MCP connector configuration'],
])('the configuration %o is refused: %s', (config, reason) => {
  expect(() => validateAppMcpConnectorConfig('mail', config)).toThrow(reason);
});

test('a binding names its connector, its agent and a known way to run it', () => {
  const binding = { serverName: ' mail ', agentId: 'main', executionMode: 'mcp' };
  expect(validateAppConnectorBinding(binding)).toEqual({ ...binding, serverName: 'mail' });
  const invalid = [{ agentId: undefined }, { executionMode: 'MCP' }, { agentId: 'x'.repeat(129) }];
  for (const change of invalid) {
    expect(() => validateAppConnectorBinding({ ...binding, ...change })).toThrow('Connector');
  }
});

test('a private connector is available only as it was built', async () => {
  const app = await unpackSample();
  const record: AppConnectorRecord = {
    serverName: 'mail',
    type: 'nkapp',
    visibility: 'private',
    enabled: true,
    config: { url },
  };
  let current = record;
  const deps = { readCurrent: () => current, isApplicationAvailable: () => true };
  const { name, runtimePolicy } = buildPrivateAppConnector(app, record, deps);
  expect(name).toMatch(/^nkc_[\da-f]{24}$/);
  expect(runtimePolicy.isAvailable()).toBe(true);
  const changes = [{ visibility: 'public' }, { enabled: false }, { config: { url: `${url}2` } }];
  for (const change of changes) {
    current = { ...record, ...change } as AppConnectorRecord;
    expect(runtimePolicy.isAvailable()).toBe(false);
  }
});
