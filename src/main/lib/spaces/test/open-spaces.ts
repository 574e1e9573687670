import { NuvikWorkApiSession } from '#main/auth/api/api-session.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import type { Space } from '#shared/spaces/records.ts';
import type { SpaceDriveContext } from '#shared/spaces/route-request.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import { signInTestAccount } from '#test/account.ts';
import { SpaceApi } from '../api/space-api.ts';

/** Signs Alex in to a local back end, where he shares a space with Robin. */
export async function openTestSpaces(options?: Parameters<typeof signInTestAccount>[1]) {
  const account = await signInTestAccount('local-harbour', options);
  const { backend, manager } = account;
  const spaceApi = new SpaceApi({
    accounts: () => manager,
    baseUrl: () => serviceOrigins.api,
    devSession: () => undefined,
    createSession: (config) =>
      new NuvikWorkApiSession({
        config,
        fetchImpl: backend.fetch,
        resolveAuthManager: () => manager,
      }),
  });
  const { userId, orgId } = manager.getActiveIdentity()!;
  const scope: SpaceScope = { userId, orgId: orgId ?? '' };
  const body = { name: 'Fair', member_ids: ['user-robin'] };
  const created = await spaceApi.requestSpaceApi(scope, {
    method: 'POST',
    path: '/space/v2/spaces',
    body,
  });
  const space = created.data as Space;
  const context: SpaceDriveContext = { scope, spaceId: space.id, collection: 'materials' };
  return { ...account, spaceApi, scope, space, context };
}
