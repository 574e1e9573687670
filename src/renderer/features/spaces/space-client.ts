import * as z from 'zod/mini';
import {
  toSpaceRequester,
  type SpaceRequest,
} from '#renderer/platform/spaces/use-space-request.ts';
import {
  type changeSpaceSchema,
  type createSpaceSchema,
  pageOf,
  readPages,
  type Space,
  spaceCandidateSchema,
  spaceIconUrlSchema,
  type SpaceMember,
  spaceMemberSchema,
  spaceSchema,
} from '#shared/spaces/records.ts';
import type { SpaceRouteRequest } from '#shared/spaces/route-request.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import { createSpaceApiClient } from '#shared/spaces/space-client.ts';

const base = '/space/v1/spaces';
const statisticsSchema = z.looseObject({
  answered_messages: z.number(),
  created_files: z.number(),
});
const creditsSchema = z.looseObject({ credits_used: z.number() });

export type SpaceClient = ReturnType<typeof createSpaceClient>;

/** Creates the page's client for the spaces of an account, with their members. */
export function createSpaceClient(request: SpaceRequest, scope: SpaceScope) {
  async function call<Schema extends z.core.$ZodType>(
    [method, path]: [SpaceRouteRequest['method'], string],
    answer: Schema,
    { body, signal, key }: { body?: object; signal?: AbortSignal; key?: string } = {},
  ): Promise<z.output<Schema>> {
    const { checkedSpaceRequest } = createSpaceApiClient(toSpaceRequester(request, key));
    const message = {
      method,
      path,
      signal,
      ...(body && { body: body as SpaceRouteRequest['body'] }),
    };
    return z.parse(answer, await checkedSpaceRequest(scope, message));
  }

  /** Reads a list to its end. */
  function list<Item extends z.core.$ZodType>(
    path: string,
    item: Item,
    signal?: AbortSignal,
  ): Promise<z.output<Item>[]> {
    return readPages((query) => {
      const separator = path.includes('?') ? '&' : '?';
      const address = query && separator + query;
      return call(['GET', path + address], pageOf(item), { signal });
    });
  }

  const pathOf = (id: string): string => `${base}/${encodeURIComponent(id)}`;

  return {
    list: (signal?: AbortSignal): Promise<Space[]> =>
      list('/space/v1/users/me/spaces', spaceSchema, signal),
    get: (id: string, signal?: AbortSignal) => call(['GET', pathOf(id)], spaceSchema, { signal }),
    /** Creates a space. A repetition with the same key returns the same one. */
    create: (space: z.input<typeof createSpaceSchema>, key: string = crypto.randomUUID()) =>
      call(['POST', '/space/v2/spaces'], spaceSchema, { body: space, key }),
    change: (id: string, changes: z.input<typeof changeSpaceSchema>) =>
      call(['PATCH', pathOf(id)], spaceSchema, { body: changes }),
    delete: (id: string) => call(['DELETE', pathOf(id)], z.unknown()),
    leave: (id: string) => call(['POST', `${pathOf(id)}/leave`], z.unknown()),
    readIcon: async (id: string, signal?: AbortSignal) =>
      (await call(['GET', `${pathOf(id)}/icon-download-url`], spaceIconUrlSchema, { signal })).url,

    listMembers: (id: string, signal?: AbortSignal): Promise<SpaceMember[]> =>
      list(`${pathOf(id)}/members`, spaceMemberSchema, signal),
    addMembers: (id: string, memberIds: readonly string[]) =>
      call(['POST', `${pathOf(id)}/members/batch-add`], z.unknown(), {
        body: { member_ids: memberIds },
      }),
    removeMember: (id: string, memberId: string) =>
      call(['POST', `${pathOf(id)}/members/batch-remove`], z.unknown(), {
        body: { member_ids: [memberId] },
      }),
    /** Lists the people of the organisation, who can become members. */
    listCandidates: (keyword: string, signal?: AbortSignal) =>
      list(
        `/space/v1/workspace/members?${new URLSearchParams({ keyword })}`,
        spaceCandidateSchema,
        signal,
      ),

    getStatistics: (id: string, signal?: AbortSignal) =>
      call(['GET', `${pathOf(id)}/digital-employee/statistics`], statisticsSchema, { signal }),
    getCredits: (id: string, signal?: AbortSignal) =>
      call(['GET', `${pathOf(id)}/digital-employee/statistics?kind=credits`], creditsSchema, {
        signal,
      }),
  };
}
