import { keepPreviousData, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useSyncExternalStore } from 'react';
import { disposeAll } from '#shared/async/disposable.ts';
import { usePageSession, useRpc } from '../identity/page-context.ts';
import { useSidebarStore } from './use-sidebar.ts';

/** Reloads the task when its title has been generated, or when a chat app has opened a new conversation in it. */
function useNewDetails(chatId: string | undefined): void {
  const session = usePageSession();
  const queryClient = useQueryClient();
  useEffect(() => {
    const reload = (event: { chatId: string }): void => {
      const filter = session.rpc.chats.get.queryFilter();
      if (event.chatId === chatId) void queryClient.invalidateQueries(filter);
    };
    const ends = [
      session.onDesktopEvent('onChatTitleUpdated', reload),
      session.onDesktopEvent('onImSessionCreated', reload),
    ];
    return () => disposeAll(ends);
  }, [session, queryClient, chatId]);
}

/** Reloads the task when it is archived, deleted or restored elsewhere, for example in another window. */
function useReloadWhenMoved(chatId: string | undefined, reload: () => void): void {
  const { subscribe, getContent } = useSidebarStore();
  const isListed = useSyncExternalStore(subscribe, () => getContent()?.tasks.has(chatId ?? ''));
  const reloadInEffect = useEffectEvent(reload);
  useEffect(() => reloadInEffect(), [isListed]);
}

/** Returns the query for a task, and keeps it up to date. Nothing is loaded without an id. */
export function useTask(chatId: string | undefined) {
  const { chats } = useRpc();
  const query = useQuery({
    ...chats.get.queryOptions({ id: chatId ?? '' }),
    enabled: chatId !== undefined,
    // The previous task stays visible, but inert, until the next one has loaded.
    placeholderData: keepPreviousData,
  });
  useNewDetails(chatId);
  useReloadWhenMoved(chatId, () => {
    if (chatId !== undefined) void query.refetch({ cancelRefetch: false });
  });
  return query;
}
