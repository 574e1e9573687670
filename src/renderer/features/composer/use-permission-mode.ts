import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';

const offeredModes = ['request_approval', 'auto_review', 'full_access'] as const;

type OfferedMode = (typeof offeredModes)[number];

/** Who decides what the agent may do, for all tasks. Undefined until it is known. */
export function usePermissionMode() {
  const { agent } = useRpc();
  const queryClient = useQueryClient();
  const state = useQuery(agent.getMode.queryOptions()).data;
  const change = useMutation({
    ...agent.setMode.mutationOptions(),
    onSuccess: (next) => queryClient.setQueryData(agent.getMode.queryKey(), next),
  });
  if (!state) return undefined;
  const { mode, fallbackFrom, disabledModes = [], unavailableModes } = state;
  const unusable: readonly PermissionMode[] = [...disabledModes, ...unavailableModes];
  return {
    mode: asOffered(mode),
    /** What the user has chosen, if it cannot be had at the moment. */
    fallbackFrom: fallbackFrom && asOffered(fallbackFrom),
    offered: offeredModes.filter((each) => !unusable.includes(each)),
    setMode: (next: OfferedMode) => change.mutate({ mode: next }),
  };
}

/** With a sandbox, asking first is also held by it; to people it is the same. */
function asOffered(mode: PermissionMode): OfferedMode {
  return mode === 'restricted_access' ? 'request_approval' : mode;
}
