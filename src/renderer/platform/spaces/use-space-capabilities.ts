import { useQuery } from '@tanstack/react-query';
import { type SpaceCapabilities, spaceCapabilitiesSchema } from '#shared/spaces/records.ts';
import { useSpaceApiClient } from './use-space-request.ts';
import { useSpaceScope } from './use-space-scope.ts';

const nothing: SpaceCapabilities = {
  teams: false,
  assistant: false,
  sources: [],
  skillHub: false,
  statistics: false,
  scheduledTasks: false,
};

/** Returns what the space service offers the account. Until that is known, it is nothing. */
export function useSpaceCapabilities(): SpaceCapabilities {
  const client = useSpaceApiClient();
  const scope = useSpaceScope();
  const { data = nothing } = useQuery({
    queryKey: ['collaboration-space', 'server', scope, 'capabilities'],
    queryFn: async ({ signal }) => {
      const path = '/space/v1/capabilities';
      const answer = await client.checkedSpaceRequest(scope, { method: 'GET', path, signal });
      return spaceCapabilitiesSchema.parse(answer);
    },
    staleTime: Infinity,
  });
  return data;
}
