import { expect, it } from 'vitest';
import { createApiConfigFor } from '#main/lib/config/product-api/api-config.ts';
import { AccountService } from './account-service.ts';
import { fixedToken } from './api/api-session.ts';

const endpoints = { authOrigin: 'https://a.example', apiOrigin: 'https://a.example' };

function readAccount(responses: Record<string, object>, paths?: { userInfoPath: string }) {
  const service = new AccountService({
    deployment: () => undefined,
    replacementPaths: () => paths && { ...paths, accessStatusPath: '' },
    createConfig: createApiConfigFor,
    async fetch(input) {
      const body = responses[new URL(new Request(input).url).pathname];
      return body ? Response.json(body) : new Response(null, { status: 404 });
    },
  });
  return service.readAccount(endpoints, fixedToken('token'));
}

it('reads a personal account as personal, whatever other fields the service sends', async () => {
  const info = { user_id: 'ann', is_biz: false, organization: null, name: null };
  expect((await readAccount({ '/user/info': info })).user).toMatchObject({
    isBiz: false,
    name: '',
  });
});

it('uses a replaced path, and the built-in one where the replacement is empty', async () => {
  const biz = { org_id: 'org', team_id: 'team' };
  const responses = {
    '/v2/me': { user_id: 'ann', is_biz: true, biz },
    '/biz/user/v1/access-status': { access: 'allowed', ...biz },
  };
  const { bizAccess } = await readAccount(responses, { userInfoPath: '/v2/me' });
  expect(bizAccess?.access).toBe('allowed');
});
