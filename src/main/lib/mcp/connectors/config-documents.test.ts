import { homedir } from 'node:os';
import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import type { StoredServerConfig } from '#shared/mcp/server-config.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { testSecrets } from '../test/runtime.ts';
import { renderMcpConfig, resolveEffectiveConfig } from './config-template.ts';
import { IdentityConnectorSqliteRepository } from './connector-repository.ts';
import { IdentityConnectorConfigStore } from './connector-store.ts';
import { readCustomMcpConfig, writeCustomMcpConfig } from './custom-mcp-config.ts';

const ann = testIdentityScope('ann');

function openStore(): IdentityConnectorConfigStore {
  openTestDatabase();
  const secrets = testSecrets();
  return new IdentityConnectorConfigStore(
    new IdentityConnectorSqliteRepository({ secrets: () => secrets, log: silentLogger }),
  );
}

test('a template takes what the user has filled in, and loses what they have left empty', () => {
  const parameters = [{ key: 'token', omitEmpty: true }, { key: 'team' }];
  const template = {
    command: 'serve',
    args: ['--team=${team}', '${token}', '~/notes', '${other}'],
    env: {},
    headers: { Authorization: '${token}' },
    note: 'Token: ${token}',
    timeout: 5,
  };
  const values = { token: '  ', team: '' };
  expect(renderMcpConfig(template, values, parameters)).toEqual({
    command: 'serve',
    args: ['--team=', '', `${homedir()}/notes`, '${other}'],
    note: 'Token:   ',
    timeout: 5,
  });
  const config = { url: 'https://a.example', v2: { url: 'https://b.example' } };
  const enterprise = { ...config, _source: 'enterprise' } as const;
  expect(resolveEffectiveConfig(enterprise, silentLogger)).toEqual({
    url: 'https://b.example',
    _source: 'enterprise',
  });
  expect(resolveEffectiveConfig(config, silentLogger)).toBe(config);
  const broken = { ...enterprise, v2: { url: 7 } } as StoredServerConfig;
  expect(resolveEffectiveConfig(broken, silentLogger)).toBe(broken);
});

test('edits of one document of connectors come together, unless they want different things', () => {
  const store = openStore();
  runWithTestIdentity(() => {
    const read = () => readCustomMcpConfig(store, ann);
    const write = (edited: ReturnType<typeof read>) => writeCustomMcpConfig(store, ann, edited);
    const first = read();
    first.mcpServers.mail = { command: 'mail' };
    write(first);

    const [one, two, late] = [read(), read(), read()];
    one.mcpServers.notes = { command: 'notes' };
    two.mcpServers.mail = { command: 'mail', enabled: false };
    write(one);
    write(two);
    expect(store.snapshot(ann).connectors).toMatchObject([
      { name: 'mail', enabled: false },
      { name: 'notes', enabled: true },
    ]);
    late.mcpServers.mail = { command: 'other' };
    expect(() => write(late)).toThrow('MCP_CONFIG_REVISION_STALE');

    const moved = read();
    delete moved.mcpServers.notes;
    moved.cliConnectors.notes = { command: 'notes' };
    write(moved);
    expect(store.byName(ann, 'notes')).toMatchObject({ configBucket: 'cliConnectors' });
  }, 'ann');
});

test('an import leads no known connector, with its credentials, somewhere else', () => {
  const store = openStore();
  runWithTestIdentity(() => {
    const config = { url: 'https://mcp.example/', headers: { Authorization: 'Bearer a' } };
    store.importCustom(ann, [{ name: 'mail', config }]);
    const expected = store.byName(ann, 'mail')!;
    const cases = [
      ['IDENTITY_CONNECTOR_REVISION_STALE', { config }],
      [
        'IDENTITY_CONNECTOR_REVISION_STALE',
        { config, expected: { ...expected, configRevision: 7 } },
      ],
      [
        'IDENTITY_CONNECTOR_IMPORT_AUTH_CONTEXT_CHANGED',
        { config: { ...config, url: 'https://evil.example/' }, expected },
      ],
      ['IDENTITY_CONNECTOR_PROTECTED_FIELD', { config: { ...config, _oauth: {} }, expected }],
      ['API_KEY_TEST_REQUIRED', { config: { ...config, _customApiKey: 'a' }, expected }],
    ] as const;
    for (const [code, imported] of cases) {
      expect(() => store.importCustom(ann, [{ name: 'mail', ...imported }])).toThrow(code);
    }
    const twice = [
      { name: 'a', config },
      { name: 'A', config },
    ];
    expect(() => store.importCustom(ann, twice)).toThrow('IDENTITY_CONNECTOR_CONFLICT');
    store.importCustom(ann, [{ name: 'mail', config: { ...config, timeout: 5 }, expected }]);
    expect(store.snapshot(ann).connectors).toMatchObject([{ config: { timeout: 5 } }]);
  }, 'ann');
});
