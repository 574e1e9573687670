import { existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { strFromU8, unzipSync } from 'fflate';
import { expect, test, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { openTestDatabase } from '#test/database.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  normalizeBootstrapUrl,
  normalizeSessionOrigin,
  parseSsoSessionReuseDuration,
  TrustedUrlPolicyService,
} from './frame-declarations.ts';
import { readWorkbenchPackage } from './manifest.ts';
import { loadVadavorPackageContents } from './package-contents.ts';
import { readPackageDocument } from './page-documents.ts';
import {
  getExternalRovodizeDir,
  isSafeVadavorId,
  resolveIdentityWorkbenchPackagePath,
  stagingRootOf,
} from './paths.ts';
import { workbenchRegistry as registry } from './registry.ts';
import { createGuestPolicy, sanitizeNetworkPolicy } from './security-policy.ts';
import { packageVadavorToZipBuffer } from './share-package.ts';
import { samplePackage, useWorkbenchHome, writePackage } from './test/workbench-packages.ts';

useWorkbenchHome();

test('each identity has its own packages, and a broken one does not hide the others', async () => {
  openTestDatabase();
  const agent = '---\ndescription: Checks notes\n---\nCheck them.';
  await runWithTestIdentity(async () => {
    const root = getExternalRovodizeDir();
    const contents = { systemPrompt: 'prompt.md', agents: 'agents' };
    writePackage(path.join(root, 'notes'), {
      ...samplePackage(contents),
      'prompt.md': 'Use notes.\n',
      'agents/checker.md': agent,
    });
    const old = { vadavorId: 'old', serverName: 'old', bundleFile: 'x.js', exportName: 'old' };
    writePackage(path.join(root, 'old'), { 'manifest.json': JSON.stringify(old), 'x.js': '' });
    const missing = { ...old, vadavorId: 'gone', serverName: 'gone', bundleFile: 'y.js' };
    writePackage(path.join(root, 'gone'), { 'manifest.json': JSON.stringify(missing) });
    writePackage(path.join(root, 'broken'), { 'manifest.json': '{' });
    writePackage(path.join(root, 'copy'), samplePackage({ id: 'copy' }));
    // An update of this one was cut off.
    const cutOff = samplePackage({ id: 'cut', mcp: undefined });
    writePackage(path.join(stagingRootOf(root), 'cut/previous'), cutOff);
    await registry.init();
    // The copy uses the same server name as the first package.
    expect(registry.list().map(({ manifest }) => manifest.id)).toEqual(['copy', 'cut', 'old']);
    writePackage(path.join(root, 'copy'), { 'manifest.json': '{' });
    await registry.refresh();
    expect(registry.get('notes')?.mcpServerName).toBe('notes');
    expect(await loadVadavorPackageContents('notes')).toEqual({
      systemPrompt: 'Use notes.',
      agents: { checker: { description: 'Checks notes', prompt: 'Check them.' } },
    });
  }, 'ana');
  await runWithTestIdentity(async () => {
    await registry.init();
    expect(registry.list()).toEqual([]);
    expect(await loadVadavorPackageContents('notes')).toEqual({ systemPrompt: null, agents: {} });
  }, 'li');
});

test('links and paths never lead out of a package', async () => {
  const outside = writePackage(temporaryDirectory(), { secret: 'key' });
  const root = writePackage(temporaryDirectory(), samplePackage());
  symlinkSync(path.join(outside, 'secret'), path.join(root, 'logo.png'));
  symlinkSync(path.join(root, 'ui'), path.join(root, 'pages'));
  const resolve = (file: unknown) => resolveIdentityWorkbenchPackagePath(root, file);
  expect(await resolve('pages/index.html')).toBe(path.join(root, 'ui/index.html'));
  for (const file of ['logo.png', '../x/..', '/etc/passwd', String.raw`C:\x`, 7]) {
    await expect(resolve(file)).rejects.toThrow('VADAVOR_PACKAGE_PATH_INVALID');
  }
  writePackage(root, samplePackage({ ui: { entry: 'logo.png', resourceUris: ['ui://x'] } }));
  await expect(readWorkbenchPackage(root)).rejects.toThrow('invalid declared path');
  const ids = ['notes', 'com.x.notes', '..', 'a/b', 'a..b', 'a.', 'con', 'CON.x', ''];
  expect(ids.filter(isSafeVadavorId)).toEqual(['notes', 'com.x.notes']);
});

test('a shared package has what its manifest names, without secrets and stored state', async () => {
  const root = writePackage(temporaryDirectory(), {
    ...samplePackage({ skills: { enabled: true, dir: 'skills' } }),
    'skills/write/SKILL.md': '# Write',
    'skills/write/.env': 'TOKEN=1',
    'ui/style.css': '',
    'ui/server.key': 'key',
    '.runtime-state.json': '{}',
    'customers.csv': 'private',
    LICENSE: 'MIT',
  });
  symlinkSync('/etc/hostname', path.join(root, 'ui/host.txt'));
  const request = { packageRoot: root, vadavorId: 'notes', modeId: 'writing' };
  const packed = await packageVadavorToZipBuffer(request, silentLogger);
  expect(Object.keys(unzipSync(packed.buffer))).toEqual([
    'LICENSE',
    'dist/notes.mjs',
    'manifest.json',
    'skills/write/SKILL.md',
    'ui/index.html',
    'ui/style.css',
  ]);
  expect(packed).toMatchObject({
    fileName: 'notes-v1.0.0.zip',
    fileSize: packed.buffer.length,
    preview: { capabilities: ['tools', 'views', 'skills'], recommendedModeId: 'writing' },
  });
  const warn = vi.fn<(message: string) => void>();
  writePackage(root, samplePackage({ version: undefined }));
  const renamed = await packageVadavorToZipBuffer({ ...request, vadavorId: 'other' }, { warn });
  expect([renamed.fileName, warn.mock.calls.length]).toEqual(['notes.zip', 1]);
  mkdirSync(path.join(root, 'empty'));
  const empty = { packageRoot: path.join(root, 'empty'), vadavorId: 'notes' };
  await expect(packageVadavorToZipBuffer(empty, silentLogger)).rejects.toThrow('missing manifest');
  writeFileSync(path.join(root, 'manifest.json'), '[]');
  await expect(packageVadavorToZipBuffer(request, silentLogger)).rejects.toThrow(
    'Invalid workbench',
  );
});

test('a shared page keeps its pictures, wherever they lie in the package', async () => {
  const packageRoot = writePackage(temporaryDirectory(), {
    ...samplePackage({ ui: { entry: 'index.html', resourceUris: ['ui://notes/page'] } }),
    'index.html': '<img src="logo.svg"><img src="art/cover.svg?v=2"><img src="gone.svg">',
    'logo.svg': '<svg/>',
    'art/cover.svg': '<svg/>',
    'art/draft.svg': '<svg/>',
  });
  const request = { packageRoot, vadavorId: 'notes' };
  const { buffer } = await packageVadavorToZipBuffer(request, silentLogger);
  const shared = writePackage(
    temporaryDirectory(),
    Object.fromEntries(
      Object.entries(unzipSync(buffer)).map(([name, content]) => [name, strFromU8(content)]),
    ),
  );
  expect(existsSync(path.join(shared, 'art/draft.svg'))).toBe(false);
  const page = await readPackageDocument(shared, 'index.html');
  expect(page).toBe(await readPackageDocument(packageRoot, 'index.html'));
  expect(page.match(/data:image/g)).toHaveLength(2);
});

test('a package gets no more network, time and API than the rules allow', () => {
  const allowedHosts = [' API.example.com ', 'api.example.com', 'a b', 'x_y', 7];
  expect(sanitizeNetworkPolicy({ mode: 'allowlist', allowedHosts })).toEqual({
    mode: 'allowlist',
    allowedHosts: ['api.example.com'],
  });
  for (const value of [
    undefined,
    7,
    { mode: 'all' },
    { mode: 'allowlist', allowedHosts: ['x_y'] },
  ]) {
    expect(sanitizeNetworkPolicy(value)).toEqual({ mode: 'none' });
  }
  expect(sanitizeNetworkPolicy({ mode: 'system', allowedHosts })).toEqual({ mode: 'system' });
  const misleading = ['@evil.example/x', '//evil.example', '/a/../b', '/a?b', '.x'];
  const credentials = ['/auth/oauth/session', '/models/v1/keys', '/api/v1/sso-tickets'];
  const apiPaths = ['/api/v1/notes', ...misleading, ...credentials];
  const declared = { apiPaths, resourceLimits: { toolTimeoutMs: 1e9 } };
  expect(createGuestPolicy(declared)).toEqual({
    ...createGuestPolicy(),
    apiPaths: ['/api/v1/notes'],
  });
});

test('signed-in frames have canonical origins and fixed addresses', () => {
  const origin = 'https://crm.example';
  expect(normalizeSessionOrigin(origin, 'sessionOrigin')).toBe(origin);
  for (const value of [
    `${origin}/`,
    `${origin}:443`,
    'HTTPS://crm.example',
    'http://crm.example',
  ]) {
    expect(() => normalizeSessionOrigin(value, 'sessionOrigin')).toThrow('canonical HTTPS Origin');
  }
  expect(normalizeBootstrapUrl(`${origin}/start`, origin, 'url')).toBe(`${origin}/start`);
  for (const value of [`${origin}/start?to=x`, 'https://other.example/start', `${origin}/#x`]) {
    expect(() => normalizeBootstrapUrl(value, origin, 'url')).toThrow(
      'url must be a fixed HTTPS URL',
    );
  }
  expect(parseSsoSessionReuseDuration('30m')?.milliseconds).toBe(1_800_000);
  expect(parseSsoSessionReuseDuration(undefined)).toBeUndefined();
  for (const value of ['0m', '10s', '', 5, '1.5h']) {
    expect(() => parseSsoSessionReuseDuration(value)).toThrow('must be a positive duration');
  }
  expect(() => parseSsoSessionReuseDuration(`${2 ** 40}d`)).toThrow('safe duration limit');

  const policy = new TrustedUrlPolicyService([origin]);
  expect(policy.validate(`${origin}/a?sso_ticket=1&b=2`)).toEqual({
    value: { cleanUrl: `${origin}/a?b=2`, origin },
  });
  expect(policy.validate('http://crm.example')).toEqual({ errorCode: 'INVALID_URL' });
  expect(policy.validate('https://u:p@crm.example')).toEqual({ errorCode: 'INVALID_URL' });
  policy.replaceAllowedOrigins([]);
  expect(policy.validate(origin)).toEqual({ errorCode: 'URL_NOT_ALLOWED' });
});
