import { useMemo, useState } from 'react';
import type { AppTaskGroup } from '#shared/apps/views.ts';
import { useRpc } from '../identity/page-context.ts';
import { useAppName } from '../locale/use-app-name.ts';
import { useSubscription } from '../rpc/use-subscription.ts';

/** Returns the conversations of applications' agents by application, each with its name in the user's language. */
export function useAppTasks(): readonly AppTaskGroup[] {
  const [groups, setGroups] = useState<readonly AppTaskGroup[]>([]);
  const nameOf = useAppName();
  useSubscription(useRpc().chats.agentTasks, undefined, { onData: setGroups });
  return useMemo(
    () => groups.map((group) => ({ ...group, name: nameOf(group) })),
    [groups, nameOf],
  );
}
