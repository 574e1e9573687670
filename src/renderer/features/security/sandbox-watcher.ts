import { useQueryClient } from '@tanstack/react-query';
import { atom, useSetAtom } from 'jotai';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';

/** True from the moment when the application has switched the sandbox on until the user is told. */
export const isSandboxNoticeDueAtom = atom(false);

/** Follows whether the application switches the sandbox on. */
export function SandboxWatcher(): null {
  const { sandbox, agent } = useRpc();
  const queryClient = useQueryClient();
  const setIsDue = useSetAtom(isSandboxNoticeDueAtom);
  const handleEnabled = (): void => {
    // The permission modes on offer depend on the sandbox.
    for (const query of [sandbox.getStatus, agent.getMode]) {
      void queryClient.invalidateQueries(query.queryFilter());
    }
    setIsDue(true);
  };
  useSubscription(sandbox.enabledNotices, undefined, { onData: handleEnabled });
  return null;
}
