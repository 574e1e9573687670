import { useSyncExternalStore } from 'react';
import { usePageSession } from '../identity/page-context.ts';
import type { PageSession } from '../identity/page-session.ts';
import { type SidebarContent, SidebarStore } from './sidebar-store.ts';

const stores = new WeakMap<PageSession, SidebarStore>();

export function useSidebarStore(): SidebarStore {
  const session = usePageSession();
  const known = stores.get(session);
  if (known) return known;
  const { listSidebar } = session.rpc.chats;
  const store = new SidebarStore({
    subscribe: (handlers) => listSidebar.subscribe(undefined, handlers),
  });
  stores.set(session, store);
  return store;
}

/** Returns the user's current tasks and projects, or undefined while they are loading. */
export function useSidebarContent(): SidebarContent | undefined {
  const { subscribe, getContent } = useSidebarStore();
  return useSyncExternalStore(subscribe, getContent);
}
