import { readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { expect, test } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { buildZip } from '#main/lib/system/test/archives.ts';
import { readPluginManifest } from '../../plugins/package/manifest.ts';
import { skillDocumentPath } from '../../skills/skill-document.ts';
import { startEnterpriseRuntime } from '../test/enterprise-runtime.ts';
import {
  bizClientConnectorToApiConnectorResponse,
  resolveConnectorInstallServers,
} from './connector-definitions.ts';
import { createPackageRequest } from './package-download.ts';
import { enterpriseFolderName } from './package-records.ts';
import { EnterprisePluginDownload } from './plugin-download.ts';

test('installs a skill and a plugin from the market with the organisation’s marks', async () => {
  const { services, run, store, scope } = await startEnterpriseRuntime(startTestBackend);
  const { installs } = services;
  // The address comes from the market, whatever a page says.
  const item = { id: 'client-brief', downloadUrl: 'https://evil.example/package.zip' };
  const { result } = await run(() => installs.installSkillFromItem(item));
  expect(result).toEqual({ success: true, folderName: 'client-brief', version: '1.0.0' });
  const document = readFileSync(
    skillDocumentPath(store.packagePath(scope, 'skills', 'client-brief')),
  );
  expect(document.toString()).toContain('install_source: enterprise-market');

  const invalidYaml = '---\nname: sums\ndescription: Use it for: sums\n---\n';
  const target = { scope, folderName: 'sums', origin: { id: 'sums', installedAt: '' } };
  const archive = await buildZip({ 'SKILL.md': invalidYaml });
  expect(await services.packages.installSkill(archive, target)).toMatchObject({ name: 'sums' });

  const plugin = await run(() =>
    installs.installEnterprisePlugin({ item: { id: 'project-kickoff' } }),
  );
  const directory = store.packagePath(scope, 'plugins', plugin.folderName);
  expect(await readPluginManifest(directory)).toMatchObject({
    dovriEnterprise: { pluginId: 'project-kickoff', orgId: 'org-harbour' },
  });
  const detail = await run(() =>
    installs.getEnterpriseSkillDetail({ item: { id: 'house-style' } }),
  );
  expect(detail).toMatchObject({ name: 'house-style', item: { version: '1.0.0' } });
});

test('an expired address is renewed once', async () => {
  const stages: string[] = [];
  const expired = Object.assign(new Error('Download failed: 403'), { status: 403 });
  let failures = 1;
  const download = new EnterprisePluginDownload({
    ensureItemDownloadUrl: async (item) => item,
    refreshItem: async (item) => ({ ...item, downloadUrl: 'https://files/new' }),
    downloadZip: async ({ downloadUrl }) => {
      failures -= 1;
      if (failures >= 0) throw expired;
      return { file: downloadUrl, fileSize: 1 };
    },
    outcomeOf: () => 'failure',
    onExpired: () => {},
  });
  const diagnostics = {
    start: (stage: string, { attempt }: { attempt?: number } = {}) =>
      void stages.push(`${stage} ${attempt}`),
    end: () => {},
    retry: () => void stages.push('retry'),
    request: () => {},
  };
  const item = { id: 'a', downloadUrl: 'https://files/old' };
  const result = await download.downloadPluginZipWithRefresh(item, tmpdir(), diagnostics);
  expect(result.download.file).toBe('https://files/new');
  expect(stages).toEqual([
    'market_detail 1',
    'package_fetch 1',
    'retry',
    'market_detail 2',
    'package_fetch 2',
  ]);
  failures = 2;
  await expect(download.downloadPluginZipWithRefresh(item, tmpdir())).rejects.toBe(expired);
  await expect(download.downloadPluginZip({ id: 'a' }, tmpdir())).rejects.toThrow(
    'ENTERPRISE_MARKET_DOWNLOAD_URL_MISSING',
  );
});

test('a package of unknown size may be as large as any other', () => {
  const item = { downloadUrl: 'https://files.example/a.zip', fileSize: 0 };
  expect(createPackageRequest(item, tmpdir()).expectedFileSize).toBeNull();
});

test('a bad package leaves the installed version', async () => {
  const { services, run, store, scope } = await startEnterpriseRuntime(startTestBackend);
  await run(() => services.installs.installSkillFromItem({ id: 'house-style' }));
  const installed = store.packagePath(scope, 'skills', 'house-style');
  const before = readFileSync(skillDocumentPath(installed), 'utf8');
  const target = { scope, folderName: 'house-style', origin: { id: 'x', installedAt: '' } };
  const document = '---\nname: a\n---\n';
  const zips = await Promise.all([
    buildZip({ 'SKILL.md': document, 'nested/SKILL.md': document }),
    buildZip({ 'README.md': 'nothing' }),
    buildZip({ 'SKILL.md': 'no header' }),
  ]);
  const refusals = [
    'SKILL_PACKAGE_ROOT_AMBIGUOUS',
    'SKILL_PACKAGE_ROOT_AMBIGUOUS',
    'SKILL_PACKAGE_INVALID',
  ];
  for (const [index, zip] of zips.entries()) {
    const install = (archive: Buffer) => services.packages.installSkill(archive, target);
    await expect(install(zip)).rejects.toThrow(refusals[index]);
    const cut = zip.subarray(0, zip.length / 2);
    await expect(install(cut)).rejects.toThrow('ARCHIVE_REFUSED');
  }
  expect(readFileSync(skillDocumentPath(installed), 'utf8')).toBe(before);
});

test('different resources never share a folder', () => {
  expect(enterpriseFolderName('house-style')).toBe('house-style');
  for (const id of ['..', 'a/b', ' ', 'x'.repeat(200)]) {
    expect(enterpriseFolderName(id)).toMatch(/^[\w-]+$/);
  }
  expect(enterpriseFolderName('a b')).not.toBe(enterpriseFolderName('a/b'));
});

test('reads the servers of a connector in every form', () => {
  const resolve = (config: Record<string, unknown>) =>
    resolveConnectorInstallServers({ name: 'item' }, config);
  expect(resolve({ servers: [{ server_key: 'a', url: 'u' }, 1] })).toEqual({
    a: { url: 'u', type: 'http' },
  });
  expect(resolve({ mcpServers: { a: { url: 'u' }, b: 1 } })).toEqual({ a: { url: 'u' } });
  expect(resolve({ command: 'run' })).toEqual({ item: { command: 'run' } });
  expect(() => resolve({ servers: [] })).toThrow('ENTERPRISE_MARKET_CONNECTOR_CONFIG_MISSING');
  expect(bizClientConnectorToApiConnectorResponse({ connector_id: ' ' }, {})).toBeNull();
});
