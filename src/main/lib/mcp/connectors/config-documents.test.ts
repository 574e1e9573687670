import { homedir } from 'node:os';
import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { type StoredServerConfig, storedServerConfigSchema } from '#shared/mcp/server-config.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { openStore } from '../test/store.ts';
import { renderMcpConfig, resolveEffectiveConfig } from './config-template.ts';
import { readIdentityMcpConfig, writeIdentityMcpConfig } from './identity-projection.ts';
import { managedMcpUrl, pellumInstallConfig } from './pellum-config.ts';

const ann = testIdentityScope('ann');

test('a template gets its values and drops empty optional entries', () => {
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

test('concurrent edits of the custom document are merged unless they conflict', () => {
  openTestDatabase();
  const { store } = openStore();
  runWithTestIdentity(() => {
    const read = () => readIdentityMcpConfig(store, 'custom');
    const write = (edited: ReturnType<typeof read>) =>
      writeIdentityMcpConfig(store, edited, () => {});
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
    moved.cliConnectors = { notes: { command: 'notes' } };
    moved.mcpServers.office = { command: 'office', _managedByPlugin: 'office:mail' };
    write(moved);
    expect(store.byName(ann, 'notes')).toMatchObject({ configBucket: 'cliConnectors' });
    expect(store.byName(ann, 'office')).toMatchObject({ source: 'plugin' });
  }, 'ann');
});

test('a hub connector must have a plain server URL on an allowed origin', () => {
  const origins = ['https://hub.example'];
  const url = 'https://hub.example/oauth/server/org-mail';
  expect(managedMcpUrl(url, origins)).toBe('https://hub.example/server/org-mail');
  const refused = [
    `${url}?a=1`,
    `${url}/more`,
    url.replace('hub', 'evil'),
    url.replace('//', '//me@'),
  ];
  for (const other of refused)
    expect(() => managedMcpUrl(other, origins)).toThrow('PELLUM_INVALID_MCP_URL');
  const item = {
    mcpId: '1',
    sourceOrgId: 'org',
    source: 'hub',
    displayName: 'Mail',
    config: { url },
  };
  const config = pellumInstallConfig(
    item,
    { importIdentityKey: 'ann', importCorpId: 'corp' },
    origins,
  );
  expect(storedServerConfigSchema.parse(config)).toMatchObject({
    url,
    authType: 'oauth',
    _tambloPellum: { importCorpId: 'corp' },
  });
});
