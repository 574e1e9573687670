import { disposeAll } from '#shared/async/disposable.ts';
import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useCallback, useEffect, useMemo } from 'react';
import type { ImSidebarRow } from '#shared/im-channels/sidebar-records.ts';
import { usePageSession } from '../identity/page-context.ts';
import { useSubscription } from '../rpc/use-subscription.ts';
import { formatImChatName } from './channel-names.ts';

/** A conversation of a chat platform, as the sidebar lists it. */
export interface ImChat extends Pick<ImSidebarRow, 'chatId' | 'boundTo' | 'task'> {
  name: string;
  /** The tasks that were started from the conversation. */
  startedTasks: readonly ImSidebarRow['task'][];
}

/** Returns the conversations of each chat platform, most recently used first. */
export function useImChannelSidebarGroups(enabled = true): ReadonlyMap<string, readonly ImChat[]> {
  const session = usePageSession();
  const queryClient = useQueryClient();
  const { listImChannelSidebar, imChannelSidebarChanges } = session.rpc.chats;
  const { data: rows } = useQuery({ ...listImChannelSidebar.queryOptions({}), enabled });
  const reload = useCallback(
    () => void queryClient.invalidateQueries(session.rpc.chats.listImChannelSidebar.queryFilter()),
    [session, queryClient],
  );
  useSubscription(imChannelSidebarChanges, undefined, { onData: reload });
  useEffect(() => {
    const ends = [
      session.onDesktopEvent('onImBindingChanged', reload),
      session.onDesktopEvent('onImChatRenamed', reload),
    ];
    return () => disposeAll(ends);
  }, [session, reload]);
  return useMemo(() => groupByChannel(rows ?? []), [rows]);
}

export function groupByChannel(
  rows: readonly ImSidebarRow[],
): ReadonlyMap<string, readonly ImChat[]> {
  const groups = new Map<string, ImChat[]>();
  const started = new Map<string, ImSidebarRow['task'][]>();
  for (const { sourceChatId, task } of rows) {
    if (sourceChatId === null) continue;
    const tasks = started.get(sourceChatId);
    if (tasks) tasks.push(task);
    else started.set(sourceChatId, [task]);
  }
  for (const { chatId, chatName, channelPlatform, sourceChatId, boundTo, task } of rows) {
    if (sourceChatId !== null) continue;
    const startedTasks = started.get(chatId) ?? [];
    const name = formatImChatName(chatName, channelPlatform);
    const chat = { chatId, name, boundTo, task, startedTasks };
    const group = groups.get(channelPlatform);
    if (group) group.push(chat);
    else groups.set(channelPlatform, [chat]);
  }
  return groups;
}
