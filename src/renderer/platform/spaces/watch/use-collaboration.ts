import { useEffect, useState } from 'react';
import type { SpaceChange } from '#main/lib/spaces/collaboration/procedures/status.ts';
import { usePageSession, useRpc } from '#renderer/platform/identity/page-context.ts';
import type { PageSession } from '#renderer/platform/identity/page-session.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import type { CollaborationWatchClient } from './collaboration-watch-client.ts';
import { createCollaborationWatchRuntime } from './watch-runtime.ts';

const clients = new WeakMap<PageSession, CollaborationWatchClient>();

/** Returns the client with which all views of the window follow the spaces. It lives as long as the window's session. */
export function useCollaboration(): CollaborationWatchClient {
  const session = usePageSession();
  const known = clients.get(session);
  if (known) return known;
  const client = createCollaborationWatchRuntime(session.rpc.collaboration);
  clients.set(session, client);
  followPage(client, session);
  return client;
}

/** Reads again when the user returns to the window or the network is back. */
function followPage(client: CollaborationWatchClient, session: PageSession): void {
  const ending = new AbortController();
  const { signal } = ending;
  const follow = (work: () => void) => (): void => {
    if (session.isCurrent()) return work();
    ending.abort();
    client.dispose();
  };
  const showVisibility = follow(() => client.setForeground(!document.hidden));
  document.addEventListener('visibilitychange', showVisibility, { signal });
  addEventListener(
    'online',
    follow(() => client.notifyResume()),
    { signal },
  );
  showVisibility();
}

/**
 * Calls the listener whenever a space, its members or its files have changed. `spaceId` is null if that may hold for any
 * space, for example after a lost connection.
 */
export function useSpaceChanges(listener: (change: SpaceChange) => void): void {
  useSubscription(useRpc().collaboration.onSpaceChanged, undefined, { onData: listener });
}

/** Returns the ids of the spaces with messages that the user has not seen on this computer. */
export function useUnreadSpaces(): ReadonlySet<string> {
  const client = useCollaboration();
  const [unread, setUnread] = useState<ReadonlySet<string>>(new Set());
  useEffect(() => {
    const watch = client.watchAttention({
      onUpdate: (conversations) => setUnread(new Set(conversations.map(({ spaceId }) => spaceId))),
    });
    return () => watch.dispose();
  }, [client]);
  return unread;
}
