import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { silentLogger } from '#shared/logger.ts';
import { mcpServerConfigSchema, type ServerConfigEdit } from '#shared/mcp/server-config.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { testSecrets } from '../test/runtime.ts';
import { IdentityConnectorSqliteRepository } from './connector-repository.ts';
import { IdentityConnectorConfigStore } from './connector-store.ts';
import { editServerConfig } from './server-edit.ts';

const ann = testIdentityScope('ann');
const server = { url: 'https://mcp.example/api', headers: { Authorization: 'Bearer hidden' } };

function openStore(secrets = testSecrets()): IdentityConnectorConfigStore {
  return new IdentityConnectorConfigStore(
    new IdentityConnectorSqliteRepository({ secrets: () => secrets, log: silentLogger }),
  );
}

test('each identity has its own connectors, and nothing of them lies readable on the disk', () => {
  openTestDatabase();
  const secrets = testSecrets();
  const store = openStore(secrets);
  runWithTestIdentity(() => {
    store.createCustom(ann, 'Notes', server);
    store.mutateSync(ann, ({ preferences, connectors }) => {
      preferences.connectorDisabledTools[connectors[0]!.connectorId] = ['shred'];
    });
    expect(store.byName(ann, 'notes')).toMatchObject({ name: 'Notes', configRevision: 1 });
  }, 'ann');
  runWithTestIdentity(() => {
    expect(store.snapshot(testIdentityScope('bob')).connectors).toEqual([]);
    expect(() => store.snapshot(ann)).toThrow('IDENTITY_SCOPE_STALE');
    expect(() => store.createCustom(ann, 'Mail', server)).toThrow('IDENTITY_SCOPE_STALE');
  }, 'bob');

  const { $client } = getDatabase();
  $client.pragma('wal_checkpoint(TRUNCATE)');
  const bytes = readFileSync($client.name, 'latin1');
  for (const secret of ['hidden', 'mcp.example', 'shred']) expect(bytes).not.toContain(secret);
  // Somebody who can write to the file makes one identity's server another one's.
  const { identityKey } = testIdentityScope('bob');
  $client.prepare('UPDATE identity_connector_records SET identity_key = ?').run(identityKey);
  runWithTestIdentity(() => {
    expect(openStore(secrets).snapshot(testIdentityScope('bob')).connectors).toEqual([]);
  }, 'bob');
});

test('what a locked keyring hides is there again when it opens', () => {
  openTestDatabase();
  const secrets = testSecrets();
  runWithTestIdentity(() => {
    openStore(secrets).createCustom(ann, 'old', server);
    const locked = openStore(testSecrets());
    expect(locked.snapshot(ann).connectors).toEqual([]);
    locked.createCustom(ann, 'new', server);
    expect(() => locked.createCustom(ann, 'Old', server)).toThrow('IDENTITY_CONNECTOR_CONFLICT');
    expect(openStore(secrets).snapshot(ann).connectors).toMatchObject([{ name: 'old' }]);
  }, 'ann');
});

test('a change is stored whole or not at all', () => {
  openTestDatabase();
  const store = openStore();
  runWithTestIdentity(() => {
    store.createCustom(ann, 'one', server);
    store.createCustom(ann, 'two', server);
    expect(() => store.createCustom(ann, 'ONE', server)).toThrow('IDENTITY_CONNECTOR_CONFLICT');
    expect(() =>
      store.mutateSync(ann, ({ connectors }) => {
        connectors.length = 0;
        throw new Error('Changed my mind');
      }),
    ).toThrow('Changed my mind');
    store.mutateSync(ann, ({ connectors }) => {
      connectors.reverse();
      connectors[0]!.config = { command: 'serve' };
      connectors[1]!.enabled = false;
    });
    expect(store.snapshot(ann).connectors).toMatchObject([
      { name: 'two', configRevision: 2, config: { command: 'serve' }, enabled: true },
      { name: 'one', configRevision: 1, enabled: false },
    ]);
  }, 'ann');
});

test('changes that belong together are stored, and heard of, as one', async () => {
  openTestDatabase();
  const store = openStore();
  const heard: unknown[] = [];
  store.onChanged((scope) => heard.push(scope));
  await runWithTestIdentity(async () => {
    const addTwo = (): void => {
      store.createCustom(ann, 'one', server);
      store.batchSync(ann, () => store.createCustom(ann, 'two', server));
    };
    expect(() =>
      store.batchSync(ann, () => {
        addTwo();
        throw new Error('Changed my mind');
      }),
    ).toThrow('Changed my mind');
    expect(store.snapshot(ann).connectors).toEqual([]);
    store.batchSync(ann, addTwo);
    expect(store.snapshot(ann).connectors).toHaveLength(2);
    expect(heard).toEqual([ann]);
    expect(() => store.batchSync(ann, () => store.mutate(ann, async () => {}))).toThrow(
      'IDENTITY_CONNECTOR_ASYNC_BATCH_DENIED',
    );

    const record = { ...store.byName(ann, 'one')!, connectorId: 'now', name: 'now' };
    store.setRuntimeConnector(ann, 'now', record);
    expect(store.execution(ann, 'now')).toEqual(record);
    expect(store.snapshot(ann).connectors).toHaveLength(2);
    const conflict = { ...record, name: 'TWO' };
    expect(() => store.setRuntimeConnector(ann, 'TWO', conflict)).toThrow('CONFLICT');
    store.setRuntimeConnector(ann, 'now');
    expect(store.catalog(ann)).toHaveLength(2);
  }, 'ann');
});

test.each<[string, ServerConfigEdit, object]>([
  ['keeps what the page was not shown', { headers: { Authorization: null } }, server],
  ['forgets what is not named', {}, { ...server, headers: {} }],
  [
    'takes new values',
    { url: 'https://mcp.example/new', headers: { Authorization: null, Team: 'a' } },
    { url: 'https://mcp.example/new', headers: { ...server.headers, Team: 'a' } },
  ],
  [
    'hands no secret to another server',
    { url: 'https://other.example/api', headers: { Authorization: null, Team: 'a' } },
    { url: 'https://other.example/api', headers: { Team: 'a' } },
  ],
  ['may become a program', { command: 'serve', env: { KEY: null } }, { command: 'serve', env: {} }],
])('an edit %s', (_what, edit, expected) => {
  expect(editServerConfig(server, edit)).toEqual(expected);
});

test('configurations as people paste them', () => {
  const parse = (config: unknown) => mcpServerConfigSchema.safeParse(config).data;
  expect(parse({ command: 'npx', args: ['-y', 'x'], disabled: false, _source: 'market' })).toEqual({
    command: 'npx',
    args: ['-y', 'x'],
  });
  expect(parse({ type: 'http', url: 'https://mcp.example' })).toBeDefined();
  expect(parse({ command: 'npx', url: 'https://mcp.example' })).toBeUndefined();
  expect(parse({ url: 'file:///etc/passwd' })).toBeUndefined();
  expect(parse({})).toBeUndefined();
});
