import { expect, it } from 'vitest';
import { spaceRouteRequestSchema } from './route-request.ts';

const scope = { userId: 'user', orgId: '' };
const installed = '/space/v1/spaces/x/digital-employee/skill-hub/installs';
const preauthorization = `${installed}/0f0e0d0c-1111-2222-3333-444455556666/preauthorization`;
const icon = { multipart: [{ name: 'file', filename: 'icon', base64: 'aWNvbg==' }] };

const refusal = 'Unsupported collaboration-space route';

/** Returns why a request is refused, if it is. */
function refuse(method: string, path: string, rest: object = {}): string | undefined {
  const request = { service: 'space', scope, method, path, ...rest };
  return spaceRouteRequestSchema.safeParse(request).error?.issues[0]?.message;
}

it.each<[method: string, path: string, rest?: object]>([
  ['GET', '/space/v1/spaces/x/members?page=2'],
  ['GET', '/space/v1/spaces/x/feishu-resources/candidates'],
  ['POST', '/space/v1/spaces/x/files/learning-status:batch'],
  ['POST', `${preauthorization}/team/start`],
  ['DELETE', `${installed}/any`],
  ['POST', '/space/v2/spaces', { idempotencyKey: 'once' }],
  ['POST', '/space/v1/icons', icon],
])('admits %s %s', (...request) => expect(refuse(...request)).toBeUndefined());

it.each<[method: string, path: string, rest?: object]>([
  ['GET', '//x'],
  ['GET', 'https://elsewhere.test/space/v1/capabilities'],
  ['GET', '/space/v1/spaces/../x'],
  ['GET', '/space/v1/spaces/%2e%2e/members'],
  ['GET', '/space/v1/spaces/a%2Fb/members'],
  ['GET', '/space/v1/spaces/a%252Fb/members'],
  ['GET', String.raw`/space/v1/spaces/a\b`],
  ['GET', '/space/v1/spaces/%zz'],
  ['GET', '/space/v1/spaces/x#y'],
  ['GET', '/space/v1/spaces/x/members '],
  ['GET', '/space/v1/spaces//members'],
  ['GET', '/space/v1/spaces/x/conversation/messages'],
  ['GET', '/space/v1/spaces/x/feishu-resources/%63andidates'],
  ['GET', `${preauthorization}?as=owner`],
  ['POST', `${preauthorization}/team/start?as=owner`],
  ['PATCH', '/space/v1/spaces/x', { idempotencyKey: 'once' }],
  ['POST', '/space/v1/icons', { ...icon, body: {} }],
  ['POST', '/space/v2/spaces', icon],
])('refuses %s %s', (...request) => expect(refuse(...request)).toBe(refusal));

it.each([
  ['GET', 'materials/directories/children?path=%2F', 'materials', true],
  ['GET', 'entries/1', 'attachments', true],
  ['POST', 'attachments/imports', 'attachments', true],
  ['POST', 'materials/directories', 'materials', true],
  ['POST', 'attachments/directories', 'attachments', false],
  ['POST', 'materials/imports', 'attachments', false],
  ['GET', 'entries/1/download', 'materials', false],
  ['POST', 'materials/uploads', 'materials', false],
  ['GET', '../other/entries/1', 'materials', false],
])('%s %s in the drive, as "%s": %s', (method, route, collection, expected) => {
  const context = { scope, spaceId: 'a b', collection };
  const path = `/api/drive/v1/collab/a%20b/${route}`;
  const reason = refuse(method, path, { service: 'drive', context });
  expect(reason).toBe(expected ? undefined : refusal);
  const elsewhere = { ...context, spaceId: 'other' };
  expect(refuse(method, path, { service: 'drive', context: elsewhere })).toBe(refusal);
});
