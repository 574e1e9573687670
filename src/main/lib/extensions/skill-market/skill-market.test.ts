import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { type ZipAttributes, type Zippable, zipSync } from 'fflate';
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { buildZip } from '#main/lib/system/test/archives.ts';
import { CodedError } from '#shared/errors.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { startTestBackend, type TestBackend } from '#services/local-backend/test-backend.ts';
import { RecoveredRoots } from '../plugins/package/recovered-roots.ts';
import { MarketplaceApiHttpError } from '../enterprise/market/marketplace-api-error.ts';
import { updateSkillMd } from '../skills/skill-document.ts';
import { SkillInstallResolver } from './sharing/resolved-install.ts';
import { PublicSkillSubmissionService } from './submissions/public-skill-submissions.ts';
import { document, openSkillMarket } from './test/skill-market.ts';

let backend: TestBackend;
let folder: string;

beforeEach(async () => {
  folder = temporaryDirectory();
  backend = await startTestBackend({ folder });
  onTestFinished(() => backend.close());
});

/** Puts a package into the market's folder. */
function publish(id: string, files: Record<string, string | Buffer>): void {
  const directory = path.join(folder, 'market/skills', id);
  mkdirSync(directory, { recursive: true });
  for (const [name, content] of Object.entries(files)) {
    writeFileSync(path.join(directory, name), content);
  }
}

test('a user finds a skill, installs it, keeps it switched off through an update, and removes it', async () => {
  const { market, installs, installer, userRoot, trash, listInstalled } = openSkillMarket(backend);
  const { skills } = await market.listPaginated({ keyword: 'minutes', page: 1, pageSize: 20 });
  expect(skills).toMatchObject([{ id: 'meeting-minutes', nameCn: '会议纪要' }]);
  expect(skills[0]).toMatchObject({ category: { code: 'meetings' } });

  publish('own', { 'SKILL.md': document('own') });
  await installs.installMarket('own');
  expect(await market.getIndustryMetadata('own')).toEqual({ visibleIndustries: [] });
  await expect(installs.installMarket('own')).rejects.toThrow('SKILL_TARGET_EXISTS');
  await updateSkillMd(path.join(userRoot, 'own'), { disabled: true });

  publish('own', { 'SKILL.md': document('own', '1.10.0', 'Do it better.') });
  const [offered] = await market.enrichWithLocalStatus([await market.getDetail('own')]);
  expect(offered).toMatchObject({ installedVersion: '1.0.0', isUpdateAvailable: true });
  await installs.updateMarket('own');
  expect(await listInstalled()).toMatchObject([
    { version: '1.10.0', disabled: true, installSource: 'official', marketSkillId: 'own' },
  ]);
  expect(readFileSync(path.join(userRoot, 'own/SKILL.md'), 'utf8')).toContain('Do it better.');
  expect(existsSync(trash)).toBe(false);

  await installer.uninstall('own');
  expect(readdirSync(userRoot)).toEqual([]);
  // The market never replaces what the user has written.
  mkdirSync(path.join(userRoot, 'own'));
  writeFileSync(path.join(userRoot, 'own/SKILL.md'), document('own'));
  const [written] = await market.enrichWithLocalStatus([await market.getDetail('own')]);
  expect(written).toMatchObject({ installed: false, isUpdateAvailable: false });

  await installer.uninstall('own');
  await installer.uninstall('own');
  await expect(installer.uninstall('.')).rejects.toThrow('Invalid skill ID: .');
});

test('an update asks before it replaces what the user has changed, and keeps it in the trash', async () => {
  const { installs, userRoot, trash } = openSkillMarket(backend);
  const file = path.join(userRoot, 'own/SKILL.md');
  publish('own', { 'SKILL.md': document('own'), 'notes.md': 'Old' });
  await installs.installMarket('own');
  writeFileSync(file, readFileSync(file, 'utf8').replace('Do it.', 'Use our template.'));
  publish('own', { 'SKILL.md': document('own', '1.1.0', 'Do it better.') });
  await expect(installs.updateMarket('own')).rejects.toThrow('SKILL_EDITED');
  expect(readFileSync(file, 'utf8')).toContain('Use our template.');

  await installs.updateMarket('own', { replacesEdits: true });
  expect(readFileSync(file, 'utf8')).toContain('Do it better.');
  expect(readFileSync(path.join(trash, 'own/SKILL.md'), 'utf8')).toContain('Use our template.');
  expect(readdirSync(userRoot)).toEqual(['own']);

  // Earlier versions of the application did not record what they had installed.
  rmSync(trash, { recursive: true });
  await updateSkillMd(path.join(userRoot, 'own'), { installed_digest: undefined });
  await installs.updateMarket('own');
  expect(readdirSync(trash)).toEqual(['own']);
});

test('what Python leaves in a skill that has run is no change by the user', async () => {
  const { installs, userRoot, trash } = openSkillMarket(backend);
  publish('own', { 'SKILL.md': document('own'), 'run.py': 'import helper' });
  await installs.installMarket('own');
  mkdirSync(path.join(userRoot, 'own/__pycache__'));
  writeFileSync(path.join(userRoot, 'own/__pycache__/helper.cpython-313.pyc'), '');
  publish('own', { 'SKILL.md': document('own', '1.1.0') });
  expect(await installs.updateMarket('own')).toMatchObject({ version: '1.1.0' });
  expect(existsSync(trash)).toBe(false);
});

test('a script of a skill stays executable', async () => {
  const { installs, userRoot } = openSkillMarket(backend);
  publish('own', { 'SKILL.md': document('own'), 'run.sh': '#!/bin/sh' });
  chmodSync(path.join(folder, 'market/skills/own/run.sh'), 0o755);
  await installs.installMarket('own');
  const modeOf = (name: string) => statSync(path.join(userRoot, 'own', name)).mode & 0o111;
  expect([modeOf('run.sh'), modeOf('SKILL.md')]).toEqual([0o111, 0]);
});

test('a skill that is shared by link is installed as the other user has seen it', async () => {
  const { sharing, previews, userRoot } = openSkillMarket(backend);
  const own = path.join(userRoot, 'tips');
  mkdirSync(own, { recursive: true });
  writeFileSync(path.join(own, 'SKILL.md'), document('tips'));
  writeFileSync(path.join(own, '.env'), 'TOKEN=secret');
  await updateSkillMd(own, { disabled: true, install_source: 'connector', connector_id: 'kpw' });
  const { shareId, shareUrl } = await sharing.shareSkill('tips');
  expect(shareUrl).toBe(`nuvikwork://skills?shareId=${shareId}`);

  const other = openSkillMarket(backend);
  const request = { shareId, webContentsId: 7 };
  const { previewToken, author } = await other.previews.createSharedInstallPreview(request);
  expect(author).toBe('Alex');
  const install = (token: string, windowId = 7) =>
    other.sharing.installSharedSkill(shareId, { previewToken: token, windowId });
  expect(await install(previewToken)).toMatchObject({ folderName: 'tips', version: '1.0.0' });
  expect(readdirSync(path.join(other.userRoot, 'tips'))).toEqual(['SKILL.md']);
  // The usage data does not tell the name that the other user has given it.
  expect(other.tracked).toEqual([
    { event_type: 'skill_install_start', action: 'install' },
    { event_type: 'skill_install_result', action: 'install', result: 'success' },
  ]);
  const [installed] = await other.listInstalled();
  expect(installed).toMatchObject({ name: 'tips', disabled: false });
  // Otherwise it would pass for the instructions of that connector's tool.
  expect(installed!.installSource).toBeUndefined();
  await expect(install(previewToken)).rejects.toThrow('SKILL_PREVIEW_REQUIRED');
  const second = await other.previews.createSharedInstallPreview(request);
  await expect(install(second.previewToken, 8)).rejects.toThrow('SKILL_PREVIEW_MISMATCH');
  expect(await other.sharing.checkConflict('tips', { shareId })).toMatchObject({
    type: 'same_source',
  });
  await expect(previews.createSharedInstallPreview({ ...request, shareId: 'x' })).rejects.toThrow(
    'Share not found',
  );
});

test("an update of a shared skill asks only if its sharer had changed the market's version", async () => {
  const { installs, sharing, userRoot } = openSkillMarket(backend);
  publish('own', { 'SKILL.md': document('own') });
  await installs.installMarket('own');
  const unchanged = await sharing.shareSkill('own');
  const file = path.join(userRoot, 'own/SKILL.md');
  writeFileSync(file, readFileSync(file, 'utf8').replace('Do it.', 'Use our template.'));
  const changed = await sharing.shareSkill('own');
  publish('own', { 'SKILL.md': document('own', '1.1.0') });
  const installAndUpdate = async ({ shareId }: { shareId: string }) => {
    const other = openSkillMarket(backend);
    const request = { shareId, webContentsId: 7 };
    const { previewToken } = await other.previews.createSharedInstallPreview(request);
    await other.sharing.installSharedSkill(shareId, { previewToken, windowId: 7 });
    return other.installs.updateMarket('own');
  };
  expect(await installAndUpdate(unchanged)).toMatchObject({ version: '1.1.0' });
  await expect(installAndUpdate(changed)).rejects.toThrow('SKILL_EDITED');
});

test('hooks of an organisation decide about skills that no market has reviewed', async () => {
  const { sharing, installs, userRoot } = openSkillMarket(backend);
  await installs.installMarket('clear-email');
  const { shareId } = await sharing.shareSkill('clear-email');

  const asked: string[] = [];
  const other = openSkillMarket(backend, {
    async approvePackageDirectory(event, directory, source) {
      asked.push(`${event} ${source}`);
      expect(existsSync(path.join(directory, 'SKILL.md'))).toBe(true);
      throw new CodedError('CLIENT_APPROVAL_REFUSED');
    },
  });
  const request = { shareId, webContentsId: 7 };
  const { previewToken } = await other.previews.createSharedInstallPreview(request);
  const options = { previewToken, windowId: 7 };
  const refusal = 'CLIENT_APPROVAL_REFUSED';
  await expect(other.sharing.installSharedSkill(shareId, options)).rejects.toThrow(refusal);
  const { downloadUrl: url } = await other.market.getDetail('clear-email');
  await expect(other.installs.installFromUrl({ url })).rejects.toThrow(refusal);
  expect(asked).toEqual(['SkillAdded manual_config', 'SkillAdded manual_config']);
  await other.installs.installMarket('clear-email');
  expect(readdirSync(other.userRoot)).toEqual(readdirSync(userRoot));
});

test('a skill that changes between its preview and its installation is refused', async () => {
  const { previews, installs, userRoot } = openSkillMarket(backend);
  publish('own', { 'SKILL.md': document('own') });
  const request = { name: 'own', webContentsId: 7 };
  const { previewToken } = await previews.createMarketInstallPreview(request);
  publish('own', { 'SKILL.md': document('own', '1.0.1') });
  const installation = installs.installPreviewed({ ...request, previewToken });
  await expect(installation).rejects.toThrow('SKILL_INSTALL_SOURCE_CHANGED');
  expect(existsSync(userRoot)).toBe(false);
});

const record = {
  id: 'own',
  name: 'own',
  description: '',
  descriptionCn: '',
  version: '1.0.0',
  downloadUrl: 'https://files.example/own.zip',
  iconUrl: '',
  tags: [],
};

test('a skill that others install meanwhile has not changed', async () => {
  let installCount = 0;
  const resolver = new SkillInstallResolver({
    async getSkill() {
      installCount += 1;
      return { ...record, installCount };
    },
    getSharedSkillDetail: () => Promise.reject(new Error('not used')),
    captureIndustry: () => ({ code: '', isCurrent: () => true, assertCurrent: () => {} }),
    now: Date.now,
  });
  const seen = await resolver.resolveMarketInstall('own');
  await expect(resolver.revalidateResolvedInstall(seen)).resolves.toBeUndefined();
});

test('a package is checked against the digest, however the market writes it', async () => {
  const zip = zipSync({ 'SKILL.md': text(document('own')) });
  const { installer } = openSkillMarket(backend, {
    fetchPackage: async () => new Response(new Uint8Array(zip)),
  });
  const install = (fileHash: string) =>
    installer.install({ ...record, fileHash }, record.downloadUrl);
  const other = `SHA256:${'A'.repeat(64)}`;
  expect(await install(other)).toMatchObject({ message: 'DOWNLOAD_DIGEST_MISMATCH' });
  expect(await install(`SHA256:${sha256Hex(zip).toUpperCase()}`)).toMatchObject({ success: true });
});

test('a package without a digest is not mistaken for another one of the same name', async () => {
  const { installer, userRoot } = openSkillMarket(backend, {
    fetchPackage: async (address) =>
      new Response(
        zipSync({ 'SKILL.md': text(document('own', '1.0.0', `By ${new Request(address).url}`)) }),
      ),
  });
  for (const author of ['ann', 'bob']) {
    const address = `https://files.example/${author}/package.zip`;
    await installer.install(record, address);
    expect(readFileSync(path.join(userRoot, 'own/SKILL.md'), 'utf8')).toContain(address);
    await installer.uninstall('own');
  }
});

test('links to archives of the same name install different skills', async () => {
  const { installs, userRoot, tracked } = openSkillMarket(backend, {
    fetchPackage: async (address) => {
      const name = path.basename(path.dirname(new Request(address).url));
      return new Response(zipSync({ 'main/SKILL.md': text(document(name)) }));
    },
  });
  await installs.installFromUrl({ url: 'https://files.example/notes/main.zip' });
  await installs.installFromUrl({ url: 'https://files.example/report/main.zip' });
  expect(readdirSync(userRoot)).toEqual(['notes', 'report']);
  expect(tracked.filter(({ result }) => result === 'success')).toHaveLength(2);
});

const text = (content: string): Uint8Array => Buffer.from(content);
const link: ZipAttributes = { os: 3, attrs: 0o120777 * 2 ** 16 };

test.each<[string, Zippable, string]>([
  ['a path that leads out of it', { '../SKILL.md': text(document('own')) }, 'ARCHIVE_REFUSED'],
  [
    'a link',
    { 'SKILL.md': text(document('own')), secret: [text('/etc/passwd'), link] },
    'ARCHIVE_REFUSED',
  ],
  ['no skill', { 'README.md': text('Hello') }, 'SKILL_PACKAGE_INVALID'],
  [
    'too many files',
    Object.fromEntries(Array.from({ length: 4001 }, (_, index) => [`${index}`, text('')])),
    'ARCHIVE_REFUSED',
  ],
  [
    "an organisation's skill",
    { 'SKILL.md': text('---\nname: own\nenterprise_org_id: a\n---\n') },
    'managed by an organisation',
  ],
])('a package with %s leaves the installed version', async (_case, files, message) => {
  const zip = zipSync(files);
  const { installs, userRoot } = openSkillMarket(backend, {
    fetchPackage: async () => new Response(new Uint8Array(zip)),
  });
  const installed = path.join(userRoot, 'own');
  mkdirSync(installed, { recursive: true });
  writeFileSync(path.join(installed, 'SKILL.md'), document('own'));
  const request = { url: 'https://files.example/own.zip', name: 'own', forceUpdate: true };
  await expect(installs.installFromUrl(request)).rejects.toThrow(message);
  expect(readFileSync(path.join(installed, 'SKILL.md'), 'utf8')).toBe(document('own'));
  expect(readdirSync(userRoot)).toEqual(['own']);
});

/** What reading a body throws when the server closes the connection. */
const terminated = new TypeError('terminated', { cause: { code: 'UND_ERR_SOCKET' } });
const stalled = new TypeError('terminated', { cause: { code: 'UND_ERR_BODY_TIMEOUT' } });

test.each<[string, () => Response | Promise<Response>, string]>([
  ['has another digest', () => new Response('something else'), 'DOWNLOAD_DIGEST_MISMATCH'],
  [
    'is cut off',
    () => new Response(new ReadableStream({ pull: (stream) => stream.error(terminated) })),
    'DOWNLOAD_CONNECTION_LOST',
  ],
  [
    'stalls',
    () => new Response(new ReadableStream({ pull: (stream) => stream.error(stalled) })),
    'DOWNLOAD_CONNECTION_LOST',
  ],
  [
    'is gone',
    () => new Response('', { status: 404, statusText: 'Not Found' }),
    'Download failed: 404',
  ],
  [
    'moves to an insecure address',
    () => new Response('', { status: 302, headers: { location: 'http://files.example/own.zip' } }),
    'DOWNLOAD_ADDRESS_REFUSED',
  ],
])('a download that %s installs nothing', async (_case, answer, message) => {
  const { installs, userRoot, home } = openSkillMarket(backend, {
    fetchPackage: async () => answer(),
  });
  await expect(installs.installMarket('meeting-minutes')).rejects.toThrow(message);
  expect(existsSync(userRoot)).toBe(false);
  const files = readdirSync(home, { recursive: true }).map(String);
  expect(files.filter((name) => name.includes('.zip'))).toEqual([]);
});

test('an update that a crash has cut off leaves the old version', async () => {
  const { installs, userRoot, listInstalled } = openSkillMarket(backend);
  const suffix = '5f0c1b1e-7a5e-4d8e-9f6b-2f1c3a4b5c6d';
  for (const name of [`.old-own-${suffix}`, `.new-own-${suffix}`]) {
    mkdirSync(path.join(userRoot, name), { recursive: true });
  }
  writeFileSync(path.join(userRoot, `.old-own-${suffix}/SKILL.md`), document('own'));
  await new RecoveredRoots().recover(userRoot);
  expect(readdirSync(userRoot)).toEqual(['own']);
  expect(await listInstalled()).toMatchObject([{ name: 'own' }]);
  await installs.installMarket('clear-email');
  expect(readdirSync(userRoot)).toEqual(['clear-email', 'own']);
});

test('names that are taken, however they are spelled, are refused', async () => {
  const { installs, userRoot, builtinRoot } = openSkillMarket(backend);
  publish('own', { 'SKILL.md': document('own') });
  mkdirSync(path.join(userRoot, 'OWN'), { recursive: true });
  await expect(installs.installMarket('own')).rejects.toThrow('SKILL_TARGET_EXISTS');
  mkdirSync(path.join(builtinRoot, 'other'), { recursive: true });
  writeFileSync(path.join(builtinRoot, 'other/SKILL.md'), document('Meeting-Minutes'));
  const installation = installs.installMarket('meeting-minutes');
  await expect(installation).rejects.toThrow('SKILL_RUNTIME_NAME_CONFLICT');
  expect(readdirSync(userRoot)).toEqual(['OWN']);
});

test('a submitted skill appears in the market, and one without a description is rejected', async () => {
  const { market, uploads } = openSkillMarket(backend);
  const { accessToken } = backend.signIn();
  const send = async (method: string, address: string, body?: unknown): Promise<unknown> => {
    const response = await backend.fetch(serviceOrigins.api + address, {
      method,
      headers: { authorization: `Bearer ${accessToken}` },
      body: body === undefined ? undefined : JSON.stringify(body),
    });
    const answer = (await response.json()) as { code?: string };
    if (response.ok) return answer;
    throw new MarketplaceApiHttpError({ status: response.status, businessCode: answer.code });
  };
  let description = '';
  const service = new PublicSkillSubmissionService({
    client: {
      get: (address) => send('GET', address),
      post: (address, body) => send('POST', address, body),
    },
    packages: {
      preparePackage: async () => ({
        buffer: await buildZip({ 'tips/SKILL.md': `---\nname: tips\n${description}---\nHello` }),
        fileName: 'tips.zip',
        name: 'tips',
        description: 'Tips',
        readme: 'Hello',
      }),
    },
    uploads,
    getAccount: () => ({ userId: 'local', isPersonalVersion: true }),
    captureIdentity: () => () => {},
  });
  const input = { source: { kind: 'installed', folderName: 'tips' }, form: { nameCn: '提示' } };
  const { submissionId, ...rejected } = await service.submit(input);
  expect(rejected).toMatchObject({ status: 'rejected', nameCn: '提示' });
  description = 'description: Gives tips\n';
  const accepted = await service.resubmit({ submissionId, input });
  expect(accepted).toMatchObject({ status: 'approved', submissionId });
  expect(await service.listMine()).toEqual({
    submissions: [accepted],
    page: { currentPage: 1, pageSize: 20, totalSize: 1, lastPage: 1 },
  });
  expect(await market.getDetail('tips')).toMatchObject({ description: 'Gives tips' });

  const unknownCategory = { ...input, form: { category: 'none' } };
  await expect(service.submit(unknownCategory)).rejects.toMatchObject({
    trpcDetails: { httpStatus: '400', reason: 'invalid_category' },
  });
  const elsewhere = { ...input, source: { kind: 'folder', folderName: 'tips' } };
  await expect(service.submit(elsewhere)).rejects.toMatchObject({
    trpcDetails: { reason: 'invalid_submission_form', field: 'source' },
  });
});
