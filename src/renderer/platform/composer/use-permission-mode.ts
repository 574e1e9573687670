import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { confirm } from '../design/confirm.tsx';
import { useRpc } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';
import { useSubscription } from '../rpc/use-subscription.ts';
import type { PermissionMode, PermissionModeState } from '#shared/chat-session/permission-mode.ts';

/**
 * Returns the permission mode of all tasks, or undefined while it loads. Selecting full access asks for
 * confirmation.
 */
export function usePermissionMode() {
  const { agent } = useRpc();
  const queryClient = useQueryClient();
  const state = useQuery(agent.getMode.queryOptions()).data;
  const show = (next: PermissionModeState): void => {
    queryClient.setQueryData(agent.getMode.queryKey(), next);
  };
  useSubscription(agent.modeChanges, undefined, { onData: show });
  const change = useMutation({ ...agent.setMode.mutationOptions(), onSuccess: show });
  if (!state) return undefined;
  const { mode, fallbackFrom, disabledModes = [], unavailableModes } = state;
  const unusable: readonly PermissionMode[] = [...disabledModes, ...unavailableModes];
  // While the sandbox restricts reading, restricted access takes the place of the plain approval mode.
  const asking =
    mode === 'request_approval' || unusable.includes('restricted_access')
      ? 'request_approval'
      : 'restricted_access';
  const modes = [asking, 'auto_review', 'full_access'] as const;
  const setMode = async (next: PermissionMode): Promise<void> => {
    if (next === 'full_access' && mode !== next && !(await confirmFullAccess())) return;
    change.mutate({ mode: next });
  };
  return {
    mode,
    /** The user's preferred mode, if it is currently unavailable. */
    fallbackFrom,
    offered: modes.filter((each) => each === mode || !unusable.includes(each)),
    /** True if automatic review is allowed but lacks the sandbox or a model. */
    isReviewMissing:
      unavailableModes.includes('auto_review') && !disabledModes.includes('auto_review'),
    setMode: (next: PermissionMode) => void setMode(next),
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
