import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { getDatabase } from '#main/lib/data/db/database.ts';
import {
  type McpServerConfig,
  mcpServerConfigSchema,
  type ServerConfigEdit,
  type StoredServerConfig,
} from '#shared/mcp/server-config.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { testSecrets } from '../test/runtime.ts';
import { openStore } from '../test/store.ts';
import type { ConnectorDocument } from './connector-document.ts';
import { createConnectorRecord } from './custom-config.ts';
import { editServerConfig } from './server-edit.ts';

const ann = testIdentityScope('ann');
const npx = (name: string, env = {}): object => ({ command: 'npx', args: ['-y', name], env });
const server = { url: 'https://mcp.example/api', headers: { Authorization: 'Bearer hidden' } };

test('each identity has its own connectors, which are encrypted on disk', () => {
  openTestDatabase();
  const secrets = testSecrets();
  const { store } = openStore(secrets);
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
  // This simulates an attacker who moves a row to another identity.
  const { identityKey } = testIdentityScope('bob');
  $client.prepare('UPDATE identity_connector_records SET identity_key = ?').run(identityKey);
  runWithTestIdentity(() => {
    expect(openStore(secrets).store.snapshot(testIdentityScope('bob')).connectors).toEqual([]);
  }, 'bob');
});

test('connectors hidden by a locked keyring return when it is unlocked', () => {
  openTestDatabase();
  const secrets = testSecrets();
  runWithTestIdentity(() => {
    openStore(secrets).store.createCustom(ann, 'old', server);
    const { store: locked } = openStore(testSecrets());
    expect(locked.snapshot(ann).connectors).toEqual([]);
    locked.createCustom(ann, 'new', server);
    expect(() => locked.createCustom(ann, 'Old', server)).toThrow('IDENTITY_CONNECTOR_CONFLICT');
    expect(openStore(secrets).store.snapshot(ann).connectors).toMatchObject([{ name: 'old' }]);

    // The user can also unlock it while the application runs.
    let isLocked = true;
    const decrypt = (bytes: Uint8Array): string => (isLocked ? '' : secrets.decrypt(bytes));
    const { store } = openStore({ encrypt: (text) => secrets.encrypt(text), decrypt });
    expect(store.list(ann)).toEqual([]);
    isLocked = false;
    expect(store.list(ann)).toMatchObject([{ name: 'old' }]);
  }, 'ann');
});

test.each<[string, object, object, boolean]>([
  ['a path', { url: 'https://a.example/1' }, { url: 'https://a.example/2' }, true],
  ['a server', { url: 'https://a.example/1' }, { url: 'https://b.example/1' }, false],
  ['a version', npx('notes@1.2.0'), npx('notes@1.3.0-beta.1'), true],
  ['a package', npx('@acme/notes@1.2.0'), npx('@acne/notes@1.2.0'), false],
  ['a program', npx('notes'), { command: 'uvx', args: ['-y', 'notes'] }, false],
  ['an option', npx('notes', { DEBUG: '1' }), npx('notes', { DEBUG: '2' }), true],
  [
    "the program's server",
    npx('notes', { API: 'https://a.example' }),
    npx('notes', { API: 'https://b.example' }),
    false,
  ],
])(
  'a connector that changes %s keeps the keys of the user only for whom they were meant',
  (_what, before, after, isKept) => {
    openTestDatabase();
    const { store } = openStore();
    const _parameters = { KEY: 'secret' };
    runWithTestIdentity(() => {
      store.createCustom(ann, 'notes', before as McpServerConfig);
      const change = (config: object): void =>
        store.mutateSync(ann, ({ connectors }) => {
          connectors[0]!.config = { ...config, _parameters } as StoredServerConfig;
        });
      change(before);
      expect(store.byName(ann, 'notes')!.config._parameters).toEqual(_parameters);
      change(after);
      expect(store.byName(ann, 'notes')!.config._parameters).toEqual(
        isKept ? _parameters : undefined,
      );
    }, 'ann');
  },
);

test('a change is stored whole or not at all', () => {
  openTestDatabase();
  const { store } = openStore();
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

test('a batch is stored and announced as one change', async () => {
  openTestDatabase();
  const { store } = openStore();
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
    expect(() => store.createCustom(ann, 'NOW', server)).toThrow('CONFLICT');
    const conflict = { ...record, name: 'TWO' };
    expect(() => store.setRuntimeConnector(ann, 'TWO', conflict)).toThrow('CONFLICT');
    store.setRuntimeConnector(ann, 'now');
    expect(store.catalog(ann).connectors).toHaveLength(2);
  }, 'ann');
});

test('a guided setup is read back after a restart', () => {
  openTestDatabase();
  const secrets = testSecrets();
  const record = createConnectorRecord('shop', { type: 'guided-setup', _source: 'market' });
  runWithTestIdentity(() => {
    openStore(secrets).store.mutateSync(ann, ({ connectors }) => connectors.push(record));
    expect(openStore(secrets).store.list(ann)).toEqual([record]);
  }, 'ann');
});

test.each<[string, object, string]>([
  ['a command and a URL', { config: { ...server, command: 'serve' } }, 'CONFLICT'],
  ['a custom connector without a transport', { config: {} }, 'CONFLICT'],
  [
    'a built-in connector in a bucket',
    { source: 'builtin_connector', configBucket: 'cliConnectors' },
    'CONFLICT',
  ],
  ['OAuth tokens', { config: { ...server, _oauth: { accessToken: 'a' } } }, 'PROTECTED_FIELD'],
])('the store refuses %s and leaves the name free', (_what, fields, code) => {
  openTestDatabase();
  const { store } = openStore();
  const add = ({ connectors }: ConnectorDocument) =>
    connectors.push({ ...createConnectorRecord('mail', server), ...fields });
  runWithTestIdentity(() => {
    expect(() => store.mutateSync(ann, add)).toThrow(`IDENTITY_CONNECTOR_${code}`);
    expect(store.createCustom(ann, 'mail', server).name).toBe('mail');
  }, 'ann');
});

test('storage must be initialised, and a running change blocks synchronous ones', async () => {
  openTestDatabase();
  const { store } = openStore();
  const eve = testIdentityScope('eve');
  await runWithTestIdentity(async () => {
    expect(() => store.snapshot(eve)).toThrow('IDENTITY_CONNECTOR_NOT_INITIALIZED');
    expect(store.catalog(eve).connectors).toEqual([]);
    store.initialize(eve);
    const change = store.mutate(eve, async ({ preferences }) => {
      Object.assign(preferences, { unknownKey: 1 });
    });
    expect(() => store.setPreference(eve, 'kpwEnabled', true)).toThrow('MUTATION_BUSY');
    await expect(change).rejects.toThrow('IDENTITY_CONNECTOR_PREFERENCE_DENIED');
    store.setPreference(eve, 'pluginConnectorEnabledList', ['office:mail']);
    expect(store.preference(eve, 'pluginConnectorEnabledList')).toEqual(['office:mail']);
  }, 'eve');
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

test.each<[string, ServerConfigEdit, string[] | undefined]>([
  ['the same program in another folder', { command: '/opt/npx' }, ['--token', 'plum']],
  ['no other program', { command: 'curl' }, undefined],
  ['another program if the user says so', { command: 'bunx', args: null }, ['--token', 'plum']],
])('stored arguments go to %s', (_what, edit, args) => {
  const program = { command: 'npx', args: ['--token', 'plum'] };
  expect(editServerConfig(program, edit).args).toEqual(args);
});

test('pasted configurations keep every known field and are otherwise validated', () => {
  const parse = (config: unknown) => mcpServerConfigSchema.safeParse(config).data;
  expect(parse({ command: 'npx', args: ['-y', 'x'], disabled: false, _source: 'market' })).toEqual({
    command: 'npx',
    args: ['-y', 'x'],
  });
  expect(parse({ type: 'http', url: 'https://mcp.example' })).toBeDefined();
  expect(parse({ command: 'npx', url: 'https://mcp.example' })).toBeUndefined();
  expect(parse({ url: 'file:///etc/passwd' })).toBeUndefined();
  expect(parse({})).toBeUndefined();
  const oauth = {
    url: 'https://mcp.example',
    oauthClientId: 'id',
    oauthBaseUrl: 'https://id.example',
    useLocalCallback: true,
    gatewayProfile: 'acg',
  };
  expect(parse(oauth)).toEqual(oauth);
});
