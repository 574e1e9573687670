import { usePageTracking } from '#renderer/platform/identity/use-page-tracking.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { fromSidebarCronGroupTaskId } from '#shared/sidebar/group-ids.ts';
import { CRON_EVENTS } from '#shared/tracking-events/cron.ts';
import type { SidebarRow } from './sidebar-rows.ts';

interface Deps {
  /** Expands or collapses the row. */
  toggle: (row: SidebarRow) => void;
  /** Shows all tasks of a project or group. */
  unfold: (ownerId: string) => void;
  startAgentTask: (appId: string) => void;
}

/** Returns what a click on a row opens, and what its "+" adds. */
export function useRowTargets({ toggle, unfold, startAgentTask }: Deps) {
  const track = usePageTracking();
  const open = (row: SidebarRow): void => {
    if (row.type === 'task' || row.type === 'conversation') {
      const schedule = row.task.group && fromSidebarCronGroupTaskId(row.task.group.id);
      if (schedule)
        track({ event_type: CRON_EVENTS.GROUP_ITEM_CLICK, task_id: schedule.cronTaskId });
      mainNavigation.navigate({ type: 'chat', chatId: row.task.id });
    } else if (row.type === 'background') {
      mainNavigation.navigate({ type: 'background-task', taskId: row.task.item.ref.id });
    } else if (row.type === 'requests') openChannels();
    else if (row.type === 'rest') unfold(row.ownerId);
    // The next click folds the conversations.
    else if (row.type === 'app' && row.hasPage && !isShown(row.appId))
      mainNavigation.navigate({ type: 'nkapp', appId: row.appId });
    else toggle(row);
  };
  const add = (row: SidebarRow): void => {
    if (row.key === 'section:channels') openChannels();
    else if (row.type === 'app') startAgentTask(row.appId);
    else if (row.type !== 'project') void commandRegistry.execute(RENDERER_COMMANDS.PROJECT_EDIT);
    else mainNavigation.navigate({ type: 'new-chat', localProjectId: row.project.id });
  };
  return { open, add };
}

/** Returns whether the main area shows the application's page. */
function isShown(appId: string): boolean {
  const view = mainNavigation.getCurrent();
  return view.type === 'nkapp' && view.appId === appId;
}

const openChannels = (): void =>
  void mainNavigation.navigate({ type: 'settings', page: 'im-channels' });
