import * as z from 'zod/mini';
import {
  type SpaceRequest,
  toSpaceRequester,
} from '#renderer/platform/spaces/use-space-request.ts';
import {
  type changeDigitalEmployeeSchema,
  type DigitalEmployee,
  digitalEmployeeSchema,
  pageOf,
} from '#shared/spaces/records.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import { createSpaceApiClient } from '#shared/spaces/space-client.ts';

export type AssistantClient = ReturnType<typeof createAssistantClient>;

/** Creates the client of the assistants that belong to spaces. */
export function createAssistantClient(request: SpaceRequest, scope: SpaceScope) {
  const { checkedSpaceRequest } = createSpaceApiClient(toSpaceRequester(request));
  const pathOf = (spaceId: string): string => `/space/v1/spaces/${encodeURIComponent(spaceId)}`;

  async function list(spaceId: string, signal?: AbortSignal): Promise<DigitalEmployee[]> {
    const path = `${pathOf(spaceId)}/digital-employees`;
    const answer = await checkedSpaceRequest(scope, { method: 'GET', path, signal });
    return z.parse(pageOf(digitalEmployeeSchema), answer).items;
  }

  return {
    list,
    /** Returns those of the members that the user may configure. */
    async getConfigurableIds(
      spaceId: string,
      memberIds: readonly string[],
      signal?: AbortSignal,
    ): Promise<string[]> {
      const assistants = await list(spaceId, signal);
      return assistants
        .filter(({ id, can_configure: canConfigure }) => canConfigure && memberIds.includes(id))
        .map(({ id }) => id);
    },
    async change(
      spaceId: string,
      changes: z.infer<typeof changeDigitalEmployeeSchema>,
    ): Promise<DigitalEmployee> {
      const path = `${pathOf(spaceId)}/digital-employee`;
      const answer = await checkedSpaceRequest(scope, { method: 'PATCH', path, body: changes });
      return digitalEmployeeSchema.parse(answer);
    },
  };
}
