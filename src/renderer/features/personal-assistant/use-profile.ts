import { queryOptions, useQuery } from '@tanstack/react-query';
import { useMemo } from 'react';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { useSpaceScope } from '#renderer/platform/spaces/use-space-scope.ts';
import type { AssistantProfile } from '#shared/spaces/assistant.ts';
import { SpaceApiError } from '#shared/spaces/errors.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import { type AssistantClient, createAssistantClient } from './assistant-client.ts';
import { describeAssistantError } from './assistant-errors.ts';

const preparingPollMs = 2000;

/** Returns the client of the signed-in user's assistant. */
export function useAssistantClient(): AssistantClient {
  const { personalAssistant } = usePageSession().rpc;
  const scope = useSpaceScope();
  return useMemo(() => createAssistantClient(personalAssistant, scope), [personalAssistant, scope]);
}

export function profileQuery(
  client: AssistantClient,
  scope: SpaceScope,
  { recordProfileLoad }: Pick<RpcApi['personalAssistant'], 'recordProfileLoad'>,
) {
  return queryOptions<AssistantProfile>({
    queryKey: ['personal-assistant', scope, 'profile'],
    enabled: scope.userId !== '',
    async queryFn() {
      const startedAt = performance.now();
      const report = (result: string, error?: unknown): void => {
        const durationMs = Math.round(performance.now() - startedAt);
        const failure = error !== undefined && {
          reason: describeAssistantError(error),
          ...(error instanceof SpaceApiError && { status: error.status }),
        };
        const load = { loadId: crypto.randomUUID(), attempt: 1, result, durationMs, ...failure };
        // Losing a report is harmless.
        recordProfileLoad.mutate({ scope, ...load }).catch(() => {});
      };
      try {
        const profile = await client.profile();
        report('succeeded');
        return profile;
      } catch (error) {
        report('failed', error);
        throw error;
      }
    },
    // Nobody tells the page when the assistant is ready.
    refetchInterval: ({ state }) =>
      state.data?.status === 'INITIALIZING' ? preparingPollMs : false,
  });
}

export function useAssistantProfile() {
  const { personalAssistant } = usePageSession().rpc;
  return useQuery(profileQuery(useAssistantClient(), useSpaceScope(), personalAssistant));
}
