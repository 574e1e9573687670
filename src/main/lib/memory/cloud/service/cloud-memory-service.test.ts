import { readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { beforeAll, expect, it, onTestFinished } from 'vitest';
import { Lease } from '#main/lib/system/lease.ts';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { CloudMemorySnapshotStore } from '../replica/snapshot-store.ts';
import { openTestService } from '../test/cloud-device.ts';
import { createEditorStep } from './editor-writes.ts';
import { planCoreEdit } from './plan-edits.ts';

beforeAll(() => AppProfile.bootstrap(profileDefinition));

async function openService() {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const { accessToken, identity } = backend.signIn();
  const account = { accessToken, accountId: identity.userId, orgId: null, fetch: backend.fetch };
  return openTestService(account, temporaryDirectory());
}

const lost = () => Promise.reject(new TypeError('connection lost'));
const addition = (memory: string) => ({
  action: 'add' as const,
  scope: 'memory' as const,
  memory,
  metadata: {},
});

it('sends a write again under the same key when its answer was lost', async () => {
  const { network, service, list } = await openService();
  let attempts = 0;
  network.intercept = async ({ method }, send) => {
    const response = await send();
    return method === 'POST' && ++attempts === 1 ? lost() : response;
  };
  const draft = { scope: 'memory', memory: 'Once', metadata: {} } as const;
  await service.writeEditorStep(createEditorStep(undefined, draft));
  expect([attempts, await list()]).toEqual([2, ['Once']]);

  network.intercept = async () =>
    Response.json({ code: 'BUSY' }, { status: 503, headers: { 'retry-after': '60' } });
  const refused = service.writeEditorStep(createEditorStep(undefined, draft));
  await expect(refused).rejects.toMatchObject({ code: 'BUSY', retryAfterMs: 60_000 });
});

it('edits an entry that another device changes at the same time', async () => {
  const { client, network, service, add, list } = await openService();
  for (const entry of ['Has a cat', 'Has a dog']) await add(entry);
  const [cat, dog] = await client.list({ scope: 'memory' }, true);
  const overtake = (...step: Parameters<typeof createEditorStep>) => {
    network.intercept = async (request, send) => {
      if (request.method === 'GET') return send();
      network.intercept = (_next, sendNext) => sendNext();
      await client.write(createEditorStep(...step));
      return send();
    };
  };
  const edit = (before: string, after: string[]) =>
    service.edit((snapshot) => planCoreEdit(snapshot, 'memory', [before], after), 'memory');
  overtake(cat, { scope: 'memory', memory: 'Has two cats', metadata: {} });
  await edit('Has a cat', ['Has a bird']);
  overtake(dog, undefined);
  await edit('Has a dog', []);
  expect(await list()).toEqual(['Has two cats', 'Has a bird']);
});

it('keeps a strict rule strict when it is reworded below a new entry', async () => {
  const { client, service, add } = await openService();
  const rule = 'Never send a mail before I have approved it';
  const draft = { scope: 'memory', memory: rule, metadata: { importance: 'critical' } } as const;
  await client.write(createEditorStep(undefined, draft));
  await add('The printer is on the second floor');
  const before = [rule, 'The printer is on the second floor'];
  const reworded = 'Never send a mail before I have read and approved it';
  const after = ['Office plants are watered on Mondays', reworded, before[1]!];
  await service.edit((snapshot) => planCoreEdit(snapshot, 'memory', before, after), 'memory');
  const records = await client.list({ scope: 'memory' }, true);
  expect(records.map(({ memory, metadata }) => [memory, metadata.importance ?? 'normal'])).toEqual([
    [reworded, 'critical'],
    [before[1], 'normal'],
    [after[0], 'normal'],
  ]);
});

it('keeps the personal memory apart from that of the organisation', async () => {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const [personal, member] = backend.accounts.identities.map((identity) => {
    const { accessToken } = backend.signIn(identity);
    const orgId = identity.organization?.id ?? null;
    return { accessToken, accountId: identity.userId, orgId, fetch: backend.fetch };
  });
  const own = await openTestService(personal!, temporaryDirectory());
  await own.add('Has a cat');
  const work = await openTestService(member!, temporaryDirectory());
  await work.service.refresh(true);
  expect([await own.list(), await work.list()]).toEqual([['Has a cat'], []]);
  const mixed = await openTestService({ ...member!, orgId: null }, temporaryDirectory());
  await expect(mixed.service.refresh(true)).rejects.toThrow('STATE_OWNER_MISMATCH');
});

it('applies a reflection once, also after a restart, and never under two plans', async () => {
  const { network, service, start, add, list } = await openService();
  await add('Old');
  const { datasetId, coreETag, records } = await service.reflectionSnapshot();
  const [old] = records;
  const plan = {
    datasetId,
    coreETag,
    changes: [
      { action: 'remove' as const, memory_id: old!.id, version: old!.version },
      addition('New'),
    ],
  };
  network.intercept = async ({ path: address }, send) => {
    const response = await send();
    return address.endsWith('/reflection') ? lost() : response;
  };
  await expect(service.commitReflection(plan, 'review')).rejects.toThrow('unreachable');
  network.intercept = (_request, send) => send();

  const restarted = await start();
  expect(restarted.pendingReflection()).toMatchObject({ datasetId });
  await expect(restarted.commitReflection(plan, 'other')).rejects.toThrow('REFLECTION_PENDING');
  expect(await restarted.recoverReflection(() => {})).toMatchObject({ replica: 'synced' });
  expect(await restarted.commitReflection(plan, 'review')).toMatchObject({ replica: 'synced' });
  expect(await list()).toEqual(['New']);
  const changed = { ...plan, changes: [addition('Newer')] };
  await expect(restarted.commitReflection(changed, 'review')).rejects.toThrow(
    'IDEMPOTENCY_CONFLICT',
  );
  // The core has moved on, so the plan is rejected for good.
  await expect(restarted.commitReflection(changed, 'late')).rejects.toThrow('CORE_VIEW_CHANGED');
  await expect(restarted.commitReflection(changed, 'late')).rejects.toMatchObject({
    code: 'CORE_VIEW_CHANGED',
    status: 409,
  });
  const huge = { ...plan, changes: [addition('x'.repeat(600_000))] };
  await expect(restarted.commitReflection(huge, 'huge')).rejects.toThrow('REFLECTION_TOO_LARGE');
});

it('counts the size of what it writes, but always takes critical entries', async () => {
  const { service, add, list } = await openService();
  await add('x'.repeat(16_000));
  await expect(add('y'.repeat(1000))).rejects.toThrow('CAPACITY_EXCEEDED');
  await add('Never call', 'critical');
  const grow = createEditorStep(undefined, { scope: 'memory', memory: 'z', metadata: {} });
  const [large] = await service.client.list({ scope: 'memory' }, false);
  const shrink = createEditorStep(large, undefined);
  expect(await service.validateCoreEditorQuota('memory', [grow, shrink])).toEqual([shrink, grow]);
  expect(await list()).toHaveLength(2);
});

it('accepts a persona whose answer was lost if the service has it', async () => {
  const { network, service, client } = await openService();
  await service.refresh(true);
  const { config_version: version } = (await client.readPersonaConfig())!;
  let answers = 0;
  network.intercept = async (_request, send) => {
    const response = await send();
    return ++answers === 1 ? lost() : response;
  };
  await service.saveConfiguredPersona('Be kind', version);
  expect(await service.readPersonaForEditor()).toMatchObject({
    content: 'Be kind',
    version: expect.stringMatching(/^config:/),
    safetyCleared: true,
  });
  await expect(service.saveConfiguredPersona('x'.repeat(9000), version)).rejects.toThrow(
    'CAPACITY_EXCEEDED',
  );
  await expect(service.saveConfiguredPersona('Be rude', version)).rejects.toThrow(
    'VERSION_CONFLICT',
  );
});

it('reads its copy while the service is gone, but not a damaged one', async () => {
  const { network, root, start, add } = await openService();
  await add('Coffee');
  network.intercept = lost;
  // The application was killed after it had stored newer memory, but before it had written the files.
  const snapshot = path.join(root, 'snapshot.json');
  writeFileSync(snapshot, readFileSync(snapshot, 'utf8').replaceAll('"Coffee"', '"Tea"'));
  const offline = await start();
  await offline.readable();
  expect(readFileSync(path.join(offline.getDirectory(), 'MEMORY.md'), 'utf8')).toBe('Tea');
  expect(offline.getCore()?.files[0]?.rows).toMatchObject([{ content: 'Tea', entry: { from: 1 } }]);
  writeFileSync(snapshot, '{');
  await expect((await start()).readable()).rejects.toThrow('unreachable');
});

it('keeps its journal short, and refuses a link in place of its directory', async () => {
  const { service, root } = await openService();
  const { store } = service;
  const plan = { method: 'POST', path: '/', headers: {}, json: { changes: [addition('x')] } };
  const imported = { ...plan, json: { ...plan.json, migration_sources: ['a'] } };
  const result = { success: true, outcome: 'applied' };
  const operationOf = (own: typeof plan) => ({
    inputHash: '',
    reflection: { datasetId: 'd', plan: own },
    result,
  });
  store.operations = Object.fromEntries([
    ['import', operationOf(imported)],
    ...Array.from({ length: 600 }, (_, index) => [`key-${index}`, operationOf(plan)]),
  ]) as typeof store.operations;
  await store.saveOperation('last', operationOf(plan));
  const keys = Object.keys(store.operations);
  expect([keys.length, keys[0], keys[1], keys.at(-1)]).toEqual([513, 'import', 'key-89', 'last']);

  store.dirty = Number.MAX_SAFE_INTEGER;
  await expect(store.markDirty()).rejects.toThrow('generation overflow');
  const linked = path.join(path.dirname(root), 'linked');
  symlinkSync(root, linked);
  const other = new CloudMemorySnapshotStore({
    root: linked,
    awarenessDir: store.awarenessDir,
    lease: new Lease(),
  });
  await expect(other.markDirty()).rejects.toThrow('Invalid cloud memory directory');
});
