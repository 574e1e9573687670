import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { confirm } from '../design/confirm.tsx';
import { useRpc } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';
import type { PermissionMode } from '#shared/chat-session/permission-mode.ts';

const offeredModes = ['request_approval', 'auto_review', 'full_access'] as const;

type OfferedMode = (typeof offeredModes)[number];

/**
 * Returns the permission mode of all tasks, or undefined while it loads. Selecting full access asks for
 * confirmation.
 */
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
  const setMode = async (next: OfferedMode): Promise<void> => {
    if (next === 'full_access' && mode !== next && !(await confirmFullAccess())) return;
    change.mutate({ mode: next });
  };
  return {
    mode: asOffered(mode),
    /** The user's preferred mode, if it is currently unavailable. */
    fallbackFrom: fallbackFrom && asOffered(fallbackFrom),
    offered: offeredModes.filter((each) => !unusable.includes(each)),
    setMode: (next: OfferedMode) => void setMode(next),
  };
}

function confirmFullAccess(): Promise<boolean> {
  return confirm({
    title: t('composer.fullAccess.title'),
    text: t('composer.fullAccess.text'),
    action: t('composer.fullAccess.allow'),
    isDangerous: true,
  });
}

/** "restricted_access" is the approval mode inside of a sandbox, so users see the two as one. */
function asOffered(mode: PermissionMode): OfferedMode {
  return mode === 'restricted_access' ? 'request_approval' : mode;
}
