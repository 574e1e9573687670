import { useAtom } from 'jotai';
import { useMemo, useState } from 'react';
import * as z from 'zod/mini';
import { toBackgroundTask } from '#renderer/platform/cloud-tasks/background-task.ts';
import { useComputerTasks } from '#renderer/platform/cloud-tasks/computer-tasks.ts';
import { usePageTracking } from '#renderer/platform/identity/use-page-tracking.ts';
import { useImChannelSidebarGroups } from '#renderer/platform/im-channels/use-im-chats.ts';
import { usePendingPairings } from '#renderer/platform/im-channels/use-pending-pairings.ts';
import { useToday } from '#renderer/platform/locale/use-today.ts';
import { storedAtom } from '#renderer/platform/storage/page-storage.ts';
import type { SidebarContent } from '#renderer/platform/tasks/sidebar-store.ts';
import { useHiddenSidebarIds } from '#renderer/platform/workbench/use-sidebar-entries.ts';
import { fromSidebarCronGroupTaskId } from '#shared/sidebar/group-ids.ts';
import { CRON_EVENTS } from '#shared/tracking-events/cron.ts';
import { buildSidebarRows, type SidebarRow, type SidebarView } from './sidebar-rows.ts';
import { useBackgroundTasks } from './use-background-tasks.ts';

const closedKeysAtom = storedAtom('sidebar-closed', z.array(z.string()), []);

/** Returns the rows of everything that the sidebar lists, and lets the user collapse and unfold them. */
export function useSidebarRows(content: SidebarContent, appTasks: SidebarView['appTasks']) {
  const today = useToday();
  const [closedKeys, setClosedKeys] = useAtom(closedKeysAtom);
  const [unfoldedIds, setUnfoldedIds] = useState<readonly string[]>([]);
  const hasChannels = !useHiddenSidebarIds().includes('imChannel');
  const imChats = useImChannelSidebarGroups(hasChannels);
  const requestCount = usePendingPairings(hasChannels)?.length;
  const cloudTasks = useBackgroundTasks();
  const computerTasks = useComputerTasks();
  const rows = useMemo(() => {
    const { tasks, projects: remoteProjects } = computerTasks;
    const backgroundTasks = [...cloudTasks, ...tasks].map(toBackgroundTask);
    const now = today;
    const lists = { imChats, requestCount, appTasks, backgroundTasks, remoteProjects };
    return buildSidebarRows(content, { closedKeys, unfoldedIds, now, ...lists });
  }, [
    content,
    closedKeys,
    unfoldedIds,
    today,
    imChats,
    requestCount,
    appTasks,
    cloudTasks,
    computerTasks,
  ]);
  const track = usePageTracking();
  const toggle = ({ key }: SidebarRow): void => {
    const others = closedKeys.filter((closed) => closed !== key);
    const schedule = fromSidebarCronGroupTaskId(key);
    if (schedule) {
      const isOpening = others.length < closedKeys.length;
      const event_type = CRON_EVENTS.GROUP_TOGGLE;
      track({ event_type, task_id: schedule.cronTaskId, enabled: isOpening });
    }
    setClosedKeys(others.length < closedKeys.length ? others : [...others, key]);
  };
  const unfold = (ownerId: string): void => setUnfoldedIds([...unfoldedIds, ownerId]);
  return { rows, today, toggle, unfold };
}
