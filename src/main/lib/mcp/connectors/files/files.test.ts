import { linkSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { PathManager } from '#main/lib/data/paths/path-manager.ts';
import { bindClaimSourceRoot } from '#main/lib/system/claim-files/source-root.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { openStore } from '../../test/store.ts';
import { ConnectorGenerations } from './connector-generations.ts';
import {
  decodeMcpConfigFiles,
  mcpConfigFileDigest,
  publishMcpConfigFiles,
  readFileAsync,
} from './generation-files.ts';
import {
  commitSharedCustomConfig,
  readSharedCustomConfig,
  readSharedCustomConfigSync,
} from './shared-custom-file.ts';

const ann = testIdentityScope('ann');

test('the shared file merges edits of different servers and refuses conflicting ones', async () => {
  const file = path.join(temporaryDirectory(), 'mcp.json');
  const commit = (document: Record<string, unknown>) =>
    commitSharedCustomConfig(file, document, () => {});
  const read = () => readSharedCustomConfigSync(file, true);
  commit({ note: 'kept', mcpServers: { mail: { command: 'mail' } } });
  const [one, two, late] = [read(), await readSharedCustomConfig(file, true), read()];
  one.mcpServers!.notes = { command: 'notes' };
  two.mcpServers!.mail = { command: 'post' };
  late.mcpServers!.mail = { command: 'other' };
  for (const document of [one, two, two]) commit(document);
  expect(() => commit(late)).toThrow('MCP_CONFIG_REVISION_STALE');
  const stale = () => {
    throw new Error('Signed out');
  };
  expect(() => commitSharedCustomConfig(file, {}, stale)).toThrow('Signed out');
  expect(read()).toEqual({
    note: 'kept',
    mcpServers: { mail: { command: 'post' }, notes: { command: 'notes' } },
  });
  expect(readdirSync(path.dirname(file))).toEqual(['mcp.json']);

  writeFileSync(file, '{"mcpServers":[]}');
  expect(read).toThrow('Invalid custom MCP config structure');
  expect(readSharedCustomConfigSync(file, false)).toEqual({});
});

test('only the current generation is kept, it holds no secret, and tampering is detected', async () => {
  openTestDatabase();
  const { store, repository } = openStore();
  const root = temporaryDirectory();
  const paths = (key: string, name: string) =>
    PathManager.identityMcpConfigPaths(root, key, false, name);
  const generations = new ConnectorGenerations({ repository, paths });
  await runWithTestIdentity(async () => {
    const config = { url: 'https://mcp.example/hidden?key=hidden', headers: { key: 'hidden' } };
    store.createCustom(ann, 'mail', config);
    await generations.publish(ann);
    store.createCustom(ann, 'notes', { command: 'notes', args: ['hidden'], env: { A: 'hidden' } });
    await generations.publish(ann);
    const digest = repository.head(ann.identityKey)!.sourceDigest!;
    const { custom } = paths(ann.identityKey, digest);
    expect(readdirSync(path.join(custom, '../..'))).toEqual([digest]);
    expect(JSON.parse(readFileSync(custom, 'utf8')).mcpServers).toEqual({
      mail: { url: 'https://mcp.example', enabled: true },
      notes: { command: 'notes', enabled: true },
    });

    const reading = await generations.readCatalogAsync(ann);
    expect(reading.document?.connectors[0]?.config).toEqual(config);
    writeFileSync(custom, '{}');
    expect((await generations.readCatalogAsync(ann)).error).toMatchObject({
      code: 'IDENTITY_CONNECTOR_FILE_CHANGED',
    });
    store.createCustom(ann, 'more', { command: 'more' });
    expect(reading.isCurrent()).toBe(false);
  }, 'ann');
});

test('a published file is never replaced, and a hard link is never read', async () => {
  const root = temporaryDirectory();
  const paths = (digest: string) =>
    PathManager.identityMcpConfigPaths(root, ann.identityKey, false, digest);
  const publish = () => publishMcpConfigFiles({ custom: {}, builtin: {} }, paths);
  const { custom } = paths(await publish());
  await publish();
  writeFileSync(custom, 'other');
  await expect(publish()).rejects.toThrow('IDENTITY_CONNECTOR_FILE_CONFLICT');
  linkSync(custom, path.join(root, 'link'));
  await expect(readFileAsync(custom)).rejects.toThrow('IDENTITY_CONNECTOR_UNSAFE_SOURCE');
});

test('connectors can be stored in a home folder that is a link', async () => {
  const home = path.join(temporaryDirectory(), 'home');
  symlinkSync(temporaryDirectory(), home);
  bindClaimSourceRoot(home);
  const paths = (digest: string) =>
    PathManager.identityMcpConfigPaths(home, ann.identityKey, false, digest);
  const { custom } = paths(await publishMcpConfigFiles({ custom: {}, builtin: {} }, paths));
  expect(await readFileAsync(custom)).toBeDefined();
});

test('copied files must match their manifest and their name', () => {
  const files = { custom: Buffer.from('{"mcpServers":{}}') };
  const digest = mcpConfigFileDigest(files);
  const decode = (manifest: object, name: string | null) =>
    decodeMcpConfigFiles({ ...files, copyManifest: Buffer.from(JSON.stringify(manifest)) }, name);
  const manifest = { jobId: '7', digest };
  expect(decode(manifest, `base:${digest}`)).toMatchObject({ copyBinding: `7:${digest}` });
  const changed = 'IDENTITY_CONNECTOR_FILE_CHANGED';
  expect(() => decode({ ...manifest, jobId: '07' }, null)).toThrow(changed);
  expect(() => decode({ ...manifest, digest: 'a'.repeat(64) }, null)).toThrow(changed);
  // A digest generation needs both files.
  expect(() => decode(manifest, digest)).toThrow(changed);
});
