import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import type { Space, SpaceMember } from '#shared/spaces/records.ts';
import { startTestBackend } from '../test-backend.ts';
import type { SpaceChange } from './space-service.ts';
import { callerOf, openTeamSpace } from './test-spaces.ts';

interface Page<Item> {
  items: Item[];
}

const mySpaces = '/space/v1/users/me/spaces';

test('a space belongs to its members, and only its owner changes it', async () => {
  const { backend, alex, robin, space, path } = await openTeamSpace();
  const changes: SpaceChange[] = [];
  backend.spaces.changed.on((change) => changes.push(change));
  const key = { 'idempotency-key': 'once' };
  const create = () => alex<Space>('POST', '/space/v2/spaces', { name: ' Summer ' }, key);
  const [first, repeated] = [await create(), await create()];
  expect(first.data).toMatchObject({ name: 'Summer', role: 'owner', member_count: 1 });
  expect(repeated.data.id).toBe(first.data.id);

  const listed = await robin<Page<Space>>('GET', mySpaces);
  expect(listed.data.items).toEqual([{ ...space, role: 'member' }]);
  const members = await robin<Page<SpaceMember>>('GET', `${path}/members`);
  expect(members.data.items).toMatchObject([
    { id: 'user-local', kind: 'person', name: 'Alex', role: 'owner' },
    { id: 'user-robin', kind: 'person', name: 'Robin', role: 'member' },
    { kind: 'assistant', name: 'Assistant', role: 'member' },
  ]);
  const refusals = await Promise.all([
    robin('PATCH', path, { name: 'Mine' }),
    robin('DELETE', path),
    robin('POST', `${path}/members/batch-remove`, { member_ids: ['user-local'] }),
    alex('POST', `${path}/leave`),
    alex('POST', `${path}/members/batch-add`, { member_ids: ['user-nobody'] }),
    alex('PATCH', path, { name: '  ' }),
  ]);
  expect(refusals.map(({ status, data }) => [status, data.code])).toEqual([
    [403, 'permission_denied'],
    [403, 'permission_denied'],
    [403, 'permission_denied'],
    [409, 'owner_cannot_leave'],
    [404, 'member_not_found'],
    [400, 'invalid_request'],
  ]);

  expect((await alex('PATCH', path, { name: 'Fair' })).data.name).toBe('Fair');
  await alex('POST', `${path}/members/batch-remove`, { member_ids: ['user-robin'] });
  expect((await robin('GET', path)).status).toBe(404);
  await alex('POST', `${path}/members/batch-add`, { member_ids: ['user-robin'] });
  expect((await robin('POST', `${path}/leave`)).status).toBe(200);
  await alex('DELETE', path);
  expect((await alex('GET', path)).status).toBe(404);
  const spaceId = space.id;
  expect(changes.filter((change) => change.spaceId === spaceId)).toEqual([
    { spaceId, change: 'updated' },
    { spaceId, change: 'members', removed: ['robin-harbour'] },
    { spaceId, change: 'members' },
    { spaceId, change: 'members', removed: ['robin-harbour'] },
    { spaceId, change: 'removed', removed: ['local-harbour'] },
  ]);
});

test('other accounts of a member see nothing of the space', async () => {
  const { backend, path } = await openTeamSpace();
  const personal = callerOf(backend, 'local');
  expect((await personal<Page<Space>>('GET', mySpaces)).data.items).toEqual([]);
  for (const target of [path, `${path}/members`, `${path}/digital-employee`])
    expect(await personal('GET', target)).toMatchObject({
      status: 404,
      data: { code: 'not_found' },
    });
  expect((await personal('GET', '/space/v1/capabilities')).data).toMatchObject({
    teams: false,
    assistant: true,
  });
  expect((await personal('POST', '/space/v2/spaces', { name: 'Alone' })).data.code).toBe(
    'organization_required',
  );
});

test('nobody can invite a test account that this computer does not offer', async () => {
  const backend = await startTestBackend({ hasTestAccounts: false });
  onTestFinished(() => backend.close());
  const alex = callerOf(backend, 'local-harbour');
  const { data } = await alex<Page<SpaceMember>>('GET', '/space/v1/workspace/members');
  expect(data.items.map(({ id }) => id)).toEqual(['user-local']);
});

test('the space of a personal assistant is created once and stays out of the list', async () => {
  const { backend, alex, space } = await openTeamSpace();
  const { id } = backend.spaces.createAssistantSpace('local-harbour', 'Mo');
  expect(backend.spaces.createAssistantSpace('local-harbour', 'Other').id).toBe(id);
  const path = `/space/v1/spaces/${id}`;
  expect((await alex<Page<Space>>('GET', mySpaces)).data.items).toMatchObject([{ id: space.id }]);
  await alex('PATCH', `${path}/digital-employee`, { name: 'Kim' });
  expect((await alex('GET', path)).data).toMatchObject({ kind: 'assistant', name: 'Kim' });
  const added = await alex('POST', `${path}/members/batch-add`, { member_ids: ['user-robin'] });
  expect(added.data.code).toBe('not_a_team_space');
});

test('a space shows the icon that its owner has uploaded', async () => {
  const { alex, robin, path } = await openTeamSpace();
  const upload = (call: typeof alex, content: BlobPart) => {
    const form = new FormData();
    form.set('file', new File([content], 'icon'));
    return call<{ icon_id: string; code?: string }>('POST', '/space/v1/icons', form);
  };
  const create = { width: 600, height: 300, channels: 3, background: 'teal' } as const;
  const picture = new Uint8Array(await sharp({ create }).png().toBuffer());
  expect((await upload(alex, 'no picture')).data.code).toBe('invalid_argument');
  const { data: others } = await upload(robin, picture);
  expect((await alex('PATCH', path, others)).data.code).toBe('icon_not_found');
  const { data: own } = await upload(alex, picture);
  expect((await alex('PATCH', path, own)).data.has_icon).toBe(true);
  const { data } = await robin<{ url: string }>('GET', `${path}/icon-download-url`);
  const shown = Buffer.from(data.url.split(',')[1]!, 'base64');
  expect(await sharp(shown).metadata()).toMatchObject({ format: 'webp', width: 256, height: 256 });
  await alex('PATCH', path, { icon_id: null });
  expect((await robin('GET', `${path}/icon-download-url`)).status).toBe(404);
});
