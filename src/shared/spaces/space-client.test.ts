import { expect, it } from 'vitest';
import { createSpaceApiClient } from './space-client.ts';

const scope = { userId: 'user', orgId: 'org' };

/** Creates a client whose requests all get the same answer. */
function clientWith(data: unknown, status = 200) {
  const paths: string[] = [];
  const client = createSpaceApiClient(async (_scope, { path }) => {
    paths.push(path);
    return { ok: status < 300, status, data };
  });
  return { client, paths };
}

const disconnected = { code: 'not_found', message: 'no connected Tamblo account' };

it.each([
  ['/space/v1/tamblo/groups/members', 404, disconnected, 'tamblo_not_connected'],
  ['/space/v1/spaces/x', 404, disconnected, 'not_found'],
  ['/space/v1/spaces/x', 502, undefined, 'request_failed'],
  ['/space/v1/spaces/x/resource-bindings', 200, { applied: false, reason: 'taken' }, 'taken'],
])('reports a refusal of %s with %s', async (path, status, data, code) => {
  const { client } = clientWith(data, status);
  const call = client.checkedSpaceRequest(scope, { method: 'GET', path });
  await expect(call).rejects.toMatchObject({ status, details: { spaceCode: code } });
});

it('accepts only learning states that answer exactly what was asked', async () => {
  const file = { kind: 'space_reference', id: '1' };
  const state = { ...file, observed_version: '7', learning_state: 'ready' };
  const ask = (items: object[], errors: object[] = [], spaceId = 'AB-CD') =>
    clientWith({ code: 'ok', data: { space_id: spaceId, items, errors } }).client.fileLearning(
      scope,
      'abcd',
      [file],
    );
  expect((await ask([state])).items).toEqual([state]);
  const refused = { details: { spaceCode: 'invalid_file_learning_response' }, status: 502 };
  await expect(ask([state, state])).rejects.toMatchObject(refused);
  await expect(ask([state], [{ ...file, code: 'not_found' }])).rejects.toMatchObject(refused);
  await expect(ask([])).rejects.toMatchObject(refused);
  await expect(ask([state], [], 'other')).rejects.toMatchObject(refused);
});

it('lists recent documents without a keyword, and searches with one', async () => {
  const page = { items: [{ id: '1' }], next_token: 'next', has_more: false };
  const { client, paths } = clientWith(page);
  const find = (keyword: string, sourceTypes = ['doc', 'sheet']) =>
    client.documentCandidates(scope, { keyword, sourceTypes });
  expect((await find('  ')).nextToken).toBe('next');
  expect((await find(' plan ')).nextToken).toBeUndefined();
  await expect(find('', ['doc', 'doc'])).rejects.toThrow('Duplicate items');
  await expect(find('', ['minutes'])).rejects.toThrow('invalid_value');
  expect(paths).toEqual([
    '/space/v1/spaces/tamb_doc/recent?limit=20&source_types=doc%2Csheet',
    '/space/v1/spaces/tamb_doc/search?limit=20&source_types=doc%2Csheet&keyword=plan&dentry_type=file',
  ]);
});

it('refuses the state of another binding than the one that was asked for', async () => {
  const { client, paths } = clientWith({ binding_id: '2', status: 'ready' });
  const refused = { details: { spaceCode: 'invalid_feishu_resource_state' } };
  await expect(client.feishuResourceState(scope, 'x', '1')).rejects.toMatchObject(refused);
  await expect(client.feishuResourceState(scope, 'x', 'candidates')).rejects.toMatchObject(refused);
  expect(paths).toHaveLength(1);
  expect(await client.feishuResourceState(scope, 'x', '2')).toMatchObject({ status: 'ready' });
});
