import { writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { ZipFile } from 'yazl';
import { buffer } from 'node:stream/consumers';
import { buildZip } from '#main/lib/system/test/archives.ts';
import { withTemporaryDirectory } from '#main/lib/system/temporary-directory.ts';
import { unpackZip } from '#main/lib/system/unpack.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { markdown, salesKit, writeTree } from '../../plugins/test/plugins.ts';
import { startEnterpriseRuntime } from '../test/enterprise-runtime.ts';
import { EnterpriseConnectorSubmissionService } from './connector-submission.ts';
import {
  EnterprisePluginSubmissionService,
  MAX_DIRECT_PLUGIN_PACKAGE_SIZE,
} from './plugin-submission.ts';
import { inspectPluginPackage, packPlugin } from './plugin-package.ts';
import { SkillSubmissionPackageFacade } from '../../skill-market/submissions/skill-package.ts';
import { EnterpriseSkillSubmissionService } from './skill-submission.ts';
import { mapBizAdminRowToCompatibleResponse } from './submission-records.ts';
import { EnterpriseSubmissionService } from './submission-service.ts';
import {
  EnterpriseJupaUploadProvider,
  parseUploadCredentials,
} from '../../skill-market/submissions/upload-provider.ts';
import { listEntries, MAX_NEW_PLUGIN_ZIP_ENTRIES, zipDirectory } from './zip-archive.ts';

test('what a member submits appears in the organisation’s market', async () => {
  const { api, backend, run, services } = await startEnterpriseRuntime(startTestBackend);
  const submissions = new EnterpriseSubmissionService({ api });
  const jupaUploadProvider = new EnterpriseJupaUploadProvider({ fetchImpl: backend.fetch });
  const directory = writeTree(temporaryDirectory(), {
    'SKILL.md': markdown({ name: 'travel-plan', description: 'Plans trips.', version: '2.0.0' }),
    '.env': 'SECRET=1',
  });
  const packageFacade = new SkillSubmissionPackageFacade({
    listSkills: async () =>
      [{ folderName: 'travel', path: directory, source: 'user', name: 'travel-plan' }] as never,
  });
  const deps = { apiClient: api, submissionService: submissions, jupaUploadProvider };
  const skills = new EnterpriseSkillSubmissionService({ ...deps, packageFacade });
  const submitted = await run(() => skills.submit({ folderName: 'travel', displayName: 'Trips' }));
  expect(submitted).toMatchObject({ type: 'skill', status: 'approved', version: '2.0.0' });
  const list = await run(() => submissions.list({ page: 1, pageSize: 10 }));
  expect(list).toMatchObject({ totalSize: 1, submissions: [{ name: 'travel-plan' }] });
  await run(() => services.installs.installSkillFromItem({ id: 'travel-plan' }));

  const connectors = new EnterpriseConnectorSubmissionService({ submissions });
  const connector = await run(() =>
    connectors.submit({
      serverKey: 'crm',
      url: 'https://crm.example/mcp',
      transport: 'streamable_http',
      authType: 'none',
      presentation: { name: ' CRM ' },
      displayNameCn: ' ',
    }),
  );
  expect(await run(() => submissions.get(connector.submissionId))).toEqual(connector);
  expect(connector).toMatchObject({ type: 'connector', clients: ['desktop'] });
});

test('a draft says what is wrong with its package', async () => {
  const directory = temporaryDirectory();
  const write = (name: string, content: Buffer | string): string => {
    const file = path.join(directory, name);
    writeFileSync(file, content);
    return file;
  };
  const service = new EnterprisePluginSubmissionService({
    submissionService: { submit: async () => undefined as never },
    apiClient: { post: async () => ({ upload_id: 'u', object_key: 'k', bucket_endpoint: 'b' }) },
    packageFacade: async () => {
      throw new Error('Plugin package is missing plugin.json');
    },
  });
  const zip = await buildZip({
    'kit/.dovri-plugin/plugin.json': '{"name":"kit","displayName":"Kit","version":"1.2.0"}',
    'kit/skills/a/SKILL.md': markdown({ name: 'a', description: 'A' }),
  });
  const draft = await service.prepareDraftPackage(write('kit.ZIP', zip));
  expect(draft.metadata).toMatchObject({ name: 'kit', skills: [{ id: 'a', description: 'A' }] });
  const names = (await listEntries(draft.buffer)).entries.map(({ name }) => name);
  expect(names).toContain('kit/.claude-plugin/plugin.json');
  expect(await service.inspectDraftPackage(write('kit.zip', zip))).toEqual({
    name: 'kit',
    displayNameCn: 'Kit',
    version: '1.2.0',
  });
  await expect(service.inspectDraftPackage(write('kit.tar', zip))).rejects.toMatchObject({
    submissionCode: 'plugin_manifest_invalid',
    details: { reason: 'package_file_invalid' },
  });
  const large = write('large.zip', Buffer.alloc(MAX_DIRECT_PLUGIN_PACKAGE_SIZE + 1));
  await expect(service.inspectDraftPackage(large)).rejects.toMatchObject({
    submissionCode: 'package_size_exceeded',
  });
  await expect(service.preparePackage({ folderName: 'x' })).rejects.toMatchObject({
    details: { errorCode: '46705' },
  });
  await expect(service.issueUploadCredentials('kit')).rejects.toMatchObject({
    submissionCode: 'invalid_submission_response',
  });
  const credentials = { upload_id: 'u', object_key: 'k', form_data: {} };
  expect(() => parseUploadCredentials(credentials)).toThrow('invalid_submission_response');
  const insecure = { ...credentials, bucket_endpoint: 'http://files.example' };
  await expect(
    new EnterpriseJupaUploadProvider({
      fetchImpl: async () => new Response(),
    }).upload(insecure, zip, 'kit.zip'),
  ).rejects.toThrow('invalid_submission_response');
});

test('a package keeps the permissions of its scripts', async () => {
  const zip = new ZipFile();
  zip.addBuffer(Buffer.from('echo'), 'run.sh', { mode: 0o100755 });
  zip.end();
  const archive = await buffer(zip.outputStream);
  const { entries } = await listEntries(archive);
  await withTemporaryDirectory('zip-', async (directory) => {
    await unpackZip(archive, directory, { maxEntries: 10, maxBytes: 100 });
    const again = await listEntries(await zipDirectory(directory, entries));
    expect(again.entries[0]!.mode & 0o777).toBe(0o755);
  });
  const many = new ZipFile();
  for (let index = 0; index <= MAX_NEW_PLUGIN_ZIP_ENTRIES; index += 1) {
    many.addEmptyDirectory(`${index}`);
  }
  many.end();
  const listing = await listEntries(await buffer(many.outputStream));
  expect([listing.entries.length, listing.tooManyEntries]).toEqual([
    MAX_NEW_PLUGIN_ZIP_ENTRIES,
    true,
  ]);
  await expect(listEntries(Buffer.from('text'))).rejects.toThrow('Invalid plugin ZIP');
  const directory = writeTree(temporaryDirectory(), { ...salesKit(), '.env': 'TOKEN=secret' });
  const packed = (await listEntries(await packPlugin(directory))).entries.map(({ name }) => name);
  expect(packed).toContain('.claude-plugin/plugin.json');
  expect(packed).not.toContain('.env');
  const kit = await inspectPluginPackage(directory);
  expect(kit.skills.length).toBeGreaterThan(0);
});

test('review rows of the premium edition read like other submissions', () => {
  expect(
    mapBizAdminRowToCompatibleResponse({
      id: 5,
      resource_type: 'expert_kit',
      status: 'pending',
      reject_reason: ' ',
      created_at: '1970-01-01T00:00:01Z',
      snapshot: { name: ' kit ', clients: ['desktop', 1] },
    }),
  ).toEqual({
    submission_id: '5',
    type: 'plugin',
    status: 'pending',
    name: 'kit',
    clients: ['desktop'],
    created_at: 1000,
  });
});
