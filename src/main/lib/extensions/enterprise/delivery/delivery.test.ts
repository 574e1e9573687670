import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { installTestIdentity, testIdentityScope } from '#test/identity.ts';
import { markdown, writeTree } from '../../plugins/test/plugins.ts';
import { skillDocumentPath, updateSkillMd } from '../../skills/skill-document.ts';
import { organizationId, startEnterpriseRuntime } from '../test/enterprise-runtime.ts';
import { buildConvergenceNoticeSummary, computeConvergence } from './convergence.ts';
import { ConvergenceScheduler } from './delivery-scheduler.ts';
import { createLoadingGate } from '../../organization/loading-gate.ts';
import type { ManagedRecord } from './managed-registry.ts';
import type { ManifestItem } from './manifest.ts';

test('the manifest installs a skill and a plugin, a malformed entry removes nothing, an empty one removes them', async () => {
  const { store, scope, notices, converge, ...runtime } =
    await startEnterpriseRuntime(startTestBackend);
  const installed = async () => [
    ...(await store.listFolderNames(scope, 'skills')),
    ...(await store.listFolderNames(scope, 'plugins')),
  ];
  runtime.require({ skills: ['house-style'], plugins: ['project-kickoff'] });
  await converge();
  expect(await installed()).toEqual(['house-style', 'project-kickoff']);
  expect(notices[0]?.installed).toEqual([
    { resourceType: 'skill', count: 1, names: ['house-style'] },
    { resourceType: 'expert_kit', count: 1, names: ['Project kick-off'] },
  ]);
  expect(await converge()).toEqual([]);

  runtime.require({ entries: [{ resource_type: 'skill' }] });
  expect(await converge()).toEqual([]);
  expect(await installed()).toEqual(['house-style', 'project-kickoff']);

  const signOut = installTestIdentity('other');
  expect(await store.listFolderNames(testIdentityScope('other'), 'skills')).toEqual([]);
  signOut();

  runtime.require({});
  expect((await converge()).map(({ action }) => action)).toEqual(['release', 'release']);
  expect(await installed()).toEqual([]);
});

test('an update keeps the user’s switch, and a deleted resource comes back', async () => {
  const { backendFolder, store, scope, services, run, converge, ...runtime } =
    await startEnterpriseRuntime(startTestBackend);
  const publish = (text: string) =>
    writeTree(path.join(backendFolder, 'organisations', organizationId, 'skills/rules'), {
      'SKILL.md': markdown({ name: 'rules', description: text }),
    });
  publish('first');
  runtime.require({ skills: ['rules'] });
  await converge();
  const directory = store.packagePath(scope, 'skills', 'rules');
  const read = () => readFileSync(skillDocumentPath(directory), 'utf8');
  await updateSkillMd(directory, { disabled: true });
  publish('second version');
  expect(await converge()).toMatchObject([{ action: 'update', success: true }]);
  expect(read()).toContain('second version');
  expect(read()).toContain('disabled: true');
  expect(() => run(() => services.assertReplaceable('skills', 'rules'))).toThrow(
    'MANAGED_RESOURCE_LOCKED',
  );

  rmSync(directory, { recursive: true });
  expect(await converge()).toMatchObject([{ action: 'install', success: true }]);
});

test('a package that was installed, but not recorded, is still taken back', async () => {
  const { store, scope, converge, ...runtime } = await startEnterpriseRuntime(startTestBackend);
  const publish = store.publish.bind(store);
  store.publish = async (...request) => {
    await publish(...request);
    throw new Error('Interrupted');
  };
  runtime.require({ skills: ['house-style'] });
  expect(await converge()).toMatchObject([{ action: 'install', success: false }]);
  expect(await store.listFolderNames(scope, 'skills')).toEqual(['house-style']);
  store.publish = publish;
  runtime.require({});
  expect(await converge()).toMatchObject([{ action: 'release', success: true }]);
  expect(await store.listFolderNames(scope, 'skills')).toEqual([]);
});

test('nothing is loadable after the lease, and a folder of the user is never taken', async () => {
  const { backend, store, scope, clock, personalSkills, converge, ...runtime } =
    await startEnterpriseRuntime(startTestBackend);
  mkdirSync(path.join(personalSkills, 'client-brief'));
  runtime.require({ skills: ['house-style', 'client-brief'] });
  expect(await converge()).toMatchObject([{ resourceId: 'house-style', success: true }]);

  clock.now += 8 * 24 * 60 * 60_000;
  expect(await store.listFolderNames(scope, 'skills')).toEqual([]);
  await converge();
  expect(await store.listFolderNames(scope, 'skills')).toEqual(['house-style']);

  await backend.close();
  await expect(converge()).rejects.toThrow('fetch failed');
  expect(await store.listFolderNames(scope, 'skills')).toEqual(['house-style']);
});

const item = (id: string, changes: Partial<ManifestItem> = {}): ManifestItem => ({
  resource_type: 'skill',
  resource_origin: 'enterprise_market',
  resource_id: id,
  source_market_item_id: '',
  resolved_revision_id: 'r1',
  target_version: '1',
  content_hash: 'h1',
  display_name: '',
  ...changes,
});

const record = (changes: Partial<ManagedRecord>) =>
  ({
    resourceType: 'skill',
    resourceId: 'a',
    folderName: 'a',
    resolvedRevisionId: 'r1',
    targetVersion: '1',
    contentHash: 'h1',
    ...changes,
  }) as ManagedRecord;

test('compares the manifest with the records', () => {
  const compare = (items: ManifestItem[], records: ManagedRecord[], taken = '') => {
    const plan = computeConvergence({ items }, records, {
      resolveFolderName: ({ resource_id: id }) => id,
      folderExists: (name) => name === taken,
    });
    return Object.entries(plan).flatMap(([list, entries]) => (entries.length > 0 ? [list] : []));
  };
  const connector = { resource_type: 'connector', content_hash: 'other' } as const;
  for (const [expected, items, records, taken] of [
    [[], [item('a')], [record({})]],
    [['toUpdate'], [item('a', { resolved_revision_id: 'r2' })], [record({})]],
    [[], [item('a', connector)], [record({ resourceType: 'connector' })]],
    [
      ['toUpdate'],
      [item('a', { ...connector, target_version: '2' })],
      [record({ resourceType: 'connector' })],
    ],
    [['toInstall', 'toRelease'], [item('a')], [record({ resourceType: 'expert_kit' })]],
    [['conflicts'], [item('a')], [], 'a'],
    [['toRelease'], [], [record({})]],
  ] as [string[], ManifestItem[], ManagedRecord[], string?][]) {
    expect(compare(items, records, taken)).toEqual(expected);
  }
  const done = { success: true, action: 'install', resourceType: 'skill' } as const;
  const toInstall = [item('k7'), item('k8', { display_name: 'B' })].map((entry) => ({
    item: entry,
    displayName: entry.display_name,
  }));
  const results = [
    { ...done, resourceId: 'k7' },
    { ...done, resourceId: 'k8' },
    { ...done, resourceId: 'k9', success: false },
  ];
  expect(buildConvergenceNoticeSummary(results, { toInstall, toUpdate: [] })).toEqual({
    installed: [{ resourceType: 'skill', count: 2, names: ['k7', 'B'] }],
    updated: [],
  });
});

test('the gate names the folders that it hides', () => {
  let now = 5;
  const gate = createLoadingGate({ now: () => now });
  expect(gate.isLoadable('skill', 'a')).toBe(true);
  gate.applySnapshot({ folders: { skill: ['b', 'a'], expert_kit: ['k'] }, leaseExpiresAt: 10 });
  expect([gate.isLoadable('skill', 'a'), gate.extensionVisibilityKey()]).toEqual([true, '']);
  now = 10;
  expect([gate.isLoadable('skill', 'a'), gate.isLoadable('skill', 'own')]).toEqual([false, true]);
  expect(gate.isLoadable('expert_kit', 'a')).toBe(true);
  expect(gate.extensionVisibilityKey()).toBe('[["a","b"],["k"]]');
  now = 0;
  gate.reset();
  expect(gate.isLoadable('skill', 'a')).toBe(false);
});

test('a change during a check leads to another one, and a sign-out ends them', async () => {
  const checks: (() => void)[] = [];
  const scheduler = new ConvergenceScheduler({
    converge: () => new Promise<void>((resolve) => checks.push(resolve)),
    log,
  });
  scheduler.start({ scope: testIdentityScope(), organizationId, userId: 'user' });
  scheduler.runNow();
  expect(checks).toHaveLength(1);
  checks[0]!();
  await expect.poll(() => checks.length).toBe(2);
  scheduler.stop();
  scheduler.runNow();
  expect(checks).toHaveLength(2);
});
