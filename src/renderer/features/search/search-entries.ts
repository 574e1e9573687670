import { ArrowRight, MessageSquare, MessageSquareText, type LucideIcon } from 'lucide-react';
import { nameOf } from '#renderer/platform/tasks/use-sidebar-actions.ts';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { withLabel } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import {
  type Command,
  commandRegistry,
  RENDERER_COMMANDS,
} from '#renderer/platform/workbench/commands.ts';
import type { SettingsPage } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { hotkeysOf } from '#renderer/platform/workbench/shortcut-settings.ts';
import type { useSidebarEntries } from '#renderer/platform/workbench/use-sidebar-entries.ts';
import type { SidebarTask, TaskSearchHit } from '#shared/sidebar/sidebar-records.ts';

/** One selectable search result. */
export interface SearchEntry {
  key: string;
  icon: LucideIcon;
  title: string;
  date?: Date;
  shortcut?: string;
  /** True for a message, which is indented below its task. */
  isPart?: boolean;
  choose: () => void;
}

export interface SearchGroup {
  heading: string;
  entries: SearchEntry[];
}

const recentCount = 6;

export function recentEntries(tasks: Iterable<SidebarTask>): SearchEntry[] {
  return Array.from(tasks)
    .toSorted((a, b) => +b.activityAt - +a.activityAt)
    .slice(0, recentCount)
    .map((task) => ({
      key: task.id,
      icon: MessageSquare,
      title: nameOf(task),
      date: task.activityAt,
      choose: () => mainNavigation.navigate({ type: 'chat', chatId: task.id }),
    }));
}

/** Returns each task followed by its matching messages, except one that only repeats the title. */
export function hitEntries(hits: readonly TaskSearchHit[], query: string): SearchEntry[] {
  return hits.flatMap(({ id: chatId, name, messages }): SearchEntry[] => {
    const title = nameOf({ name });
    const parts = messages.map(({ subChatId, messageId, snippet, createdAt }) => ({
      // A copy of a task has the same message ids.
      key: `${subChatId}/${messageId}`,
      icon: MessageSquareText,
      title: snippet,
      date: createdAt,
      isPart: true,
      choose: () =>
        mainNavigation.navigate({ type: 'chat', chatId, subChatId, messageId, match: query }),
    }));
    const choose = () => mainNavigation.navigate({ type: 'chat', chatId });
    return [
      { key: chatId, icon: MessageSquare, title, choose },
      ...parts.filter((part) => part.title !== title),
    ];
  });
}

/** Returns the commands, screens and settings pages whose titles contain every word of the query. */
export function commandEntries(
  query: string,
  links: ReturnType<typeof useSidebarEntries>,
  settingsPages: readonly SettingsPage[],
): SearchEntry[] {
  const { SEARCH_OPEN, SETTINGS_OPEN } = RENDERER_COMMANDS;
  const commands = commandRegistry
    .list()
    .filter(({ command }) => command !== SEARCH_OPEN)
    .map(({ command, presentation: { title } }): SearchEntry => ({
      key: command,
      icon: ArrowRight,
      title: t(title),
      shortcut: hotkeysOf(command).primary,
      choose: () => void commandRegistry.execute(command as Command).catch(showErrorToast),
    }));
  const screens = links.map(({ view, label, icon }): SearchEntry => ({
    key: `view:${view.type}`,
    icon,
    title: label,
    choose: () => mainNavigation.navigate(view),
  }));
  const settings = settingsPages.map(({ id, title, icon }): SearchEntry => ({
    key: `settings:${id}`,
    icon,
    title: withLabel(t('settings.title'), t(title)),
    choose: () => void commandRegistry.execute(SETTINGS_OPEN, id).catch(showErrorToast),
  }));
  if (!query.trim()) return commands;
  const words = query.toLowerCase().split(/\s+/);
  return [...commands, ...screens, ...settings].filter(({ title }) =>
    words.every((word) => title.toLowerCase().includes(word)),
  );
}
