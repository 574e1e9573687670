import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import type { NotebookRequest } from '#shared/knowledge-bases/records.ts';
import { createNotebookRequest } from './notebook-request.ts';
import { extractSharedNotebookOrgContexts, waitForLomiraNotebookOrgId } from './organization.ts';

const hour = 3_600_000;
const list: NotebookRequest = { method: 'GET', url: '/notebooks', params: { page: 2 } };

function createService(answers: [number, object][], tokenLifetime = hour) {
  const received: Request[] = [];
  let token = { accessToken: 'old', expireTime: Date.now() + tokenLifetime };
  const send = createNotebookRequest({
    apiBaseUrl: 'https://api.test/notebooks-api/',
    orgId: 'org-1',
    authTokenService: {
      getToken: () => token,
      update: async () => (token = { accessToken: 'new', expireTime: Date.now() + hour }),
    },
    fetchImpl: async (url, init) => {
      received.push(new Request(url, init));
      const [status, body] = answers.shift() ?? [500, {}];
      return Response.json(body, { status });
    },
    log: silentLogger,
  });
  const sentTokens = () => received.map(({ headers }) => headers.get('authorization'));
  return { send, received, sentTokens };
}

test('renews a refused or expiring token, once', async () => {
  const refused = { message: 'token expired' };
  const recovered = createService([
    [401, refused],
    [200, { code: 0, data: { notebooks: [] } }],
  ]);
  expect(await recovered.send(list)).toEqual({ notebooks: [] });
  expect(recovered.sentTokens()).toEqual(['Bearer old', 'Bearer new']);

  const rejected = createService([
    [401, refused],
    [401, refused],
    [200, {}],
  ]);
  await expect(rejected.send(list)).rejects.toThrow('token expired');
  expect(rejected.received).toHaveLength(2);

  const expiring = createService([[200, {}]], 1000);
  await expiring.send(list);
  expect(expiring.sentTokens()).toEqual(['Bearer new']);
});

test('reports a refusal that came with a success status', async () => {
  const refusal = { code: 40_301, message: 'insufficient notebook permission', data: null };
  const { send } = createService([[200, refusal]]);
  await expect(send({ method: 'DELETE', url: '/notebooks/1' })).rejects.toThrow(refusal.message);
});

test('puts the parameters where the method expects them', async () => {
  const { send, received } = createService([
    [200, {}],
    [200, {}],
    [200, {}],
  ]);
  await send(list);
  const file = { name: 'a.txt', type: 'text/plain', bytes: new TextEncoder().encode('tea') };
  await send({ method: 'POST', url: '/notebooks/1/sources', params: { file }, formData: true });
  await send({ method: 'POST', url: '/notebooks', params: { title: 'A' } });
  const [get, upload, post] = received as [Request, Request, Request];
  expect(get.url).toBe('https://api.test/notebooks-api/notebooks?page=2');
  expect(get.headers.get('x-nuvikwork-org-id')).toBe('org-1');
  expect(upload.headers.get('content-type')).toMatch(/^multipart\/form-data/);
  const sent = (await upload.formData()).get('file') as File;
  expect([sent.name, await sent.text()]).toEqual(['a.txt', 'tea']);
  expect(post.headers.get('content-type')).toBe('application/json');
  expect(await post.json()).toEqual({ title: 'A' });
  const escaping = send({ method: 'GET', url: '/notebooks/%2e%2e/%2e%2e/account' });
  await expect(escaping).rejects.toThrow('Invalid notebook path');
  expect(received).toHaveLength(3);
});

test('waits for the organisation only while the user is unknown', async () => {
  const contexts = [{ isUserKnown: false }, { isUserKnown: true, orgId: 'org-1' }];
  expect(await waitForLomiraNotebookOrgId(5000, 1, () => contexts.shift()!)).toBe('org-1');
  expect(await waitForLomiraNotebookOrgId(5000, 1, () => ({ isUserKnown: true }))).toBeUndefined();
  expect(await waitForLomiraNotebookOrgId(5, 1, () => ({ isUserKnown: false }))).toBeUndefined();
});

test('skips malformed entries of a shared list', () => {
  const notebooks = [{ notebook: { id: 'a', orgId: 'o' } }, { notebook: { id: 'b' } }, null, {}];
  expect(extractSharedNotebookOrgContexts({ notebooks })).toEqual([{ id: 'a', orgId: 'o' }]);
  expect(extractSharedNotebookOrgContexts({ notebooks: 'x' })).toEqual([]);
});
