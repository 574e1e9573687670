import * as z from 'zod';
import { displayNameSchema } from '#shared/identity.ts';
import { parseJson } from '#shared/json.ts';
import { type Reply, formOf, json, type Route } from '../core/call.ts';
import type { Access, Accounts } from './accounts.ts';
import { type Identity, readTargetTeam } from './identities.ts';

const renameSchema = z.object({ nickname: displayNameSchema });

/** Returns the routes by which a signed-in user reads and changes their account. */
export function accountRoutes(accounts: Accounts): Route[] {
  const route = accounts.route.bind(accounts);
  const listIdentities = ({ identity }: Access): Reply =>
    json({ identities: accounts.identitiesOf(identity).map(describeIdentity) });
  const listSiteUsers = ({ identity }: Access): Reply =>
    json({ site_users: accounts.identitiesOf(identity).map(describeIdentity) });
  return [
    route('GET', '/user/info', ({ identity }) => json(describeUser(identity))),
    route('PATCH', '/user/info', ({ identity }, { body }) => {
      const { data } = renameSchema.safeParse(parseJson(body.toString()));
      if (!data) return json({ error: 'invalid_request' }, 400);
      accounts.rename(identity.userId, data.nickname);
      return json(describeUser({ ...identity, name: data.nickname }));
    }),
    route('GET', '/auth/oauth/identities', listIdentities),
    route('GET', '/auth/web/identities', listIdentities),
    route('GET', '/biz/user/v1/auth/identities', listIdentities),
    route('GET', '/auth/oauth/directory', listSiteUsers),
    route('GET', '/api/client/biz/v1/directory', listSiteUsers),
    route('POST', '/auth/oauth/session', (access) => {
      const { token, expiresAt } = accounts.issueAccessToken(access);
      return json({ token, expires_at: new Date(expiresAt).toISOString() });
    }),
    route('POST', '/auth/web/identity', (access, call) => {
      const identity = accounts.selectIdentity(access.identity, readTargetTeam(formOf(call)));
      if (!identity) return json({ error: 'access_denied' }, 403);
      const { token } = accounts.issueAccessToken({ ...access, identity });
      return json({}, 200, { 'set-cookie': `token=${token}; Path=/; Secure; HttpOnly` });
    }),
  ];
}

function describeUser({ userId, name, organization }: Identity): object {
  return {
    sub: userId,
    user_id: userId,
    nickname: name,
    is_biz: organization !== undefined,
    biz: organization && {
      org_id: organization.id,
      org_name: organization.name,
      team_id: organization.teamId,
    },
  };
}

function describeIdentity({ userId, name, organization }: Identity): object {
  return {
    target: organization ? 'biz' : 'c',
    user_id: userId,
    nickname: name,
    org_id: organization?.id ?? null,
    org_name: organization?.name ?? null,
    team_id: organization?.teamId ?? null,
    member_status: 'active',
  };
}
