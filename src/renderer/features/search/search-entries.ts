import { ArrowRight, MessageSquare, MessageSquareText, type LucideIcon } from 'lucide-react';
import { nameOf } from '#renderer/features/sidebar/use-sidebar-actions.ts';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import {
  type Command,
  commandRegistry,
  RENDERER_COMMANDS,
} from '#renderer/platform/workbench/commands.ts';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { SidebarTask, TaskSearchHit } from '#shared/sidebar/sidebar-records.ts';

/** One thing to choose. */
export interface SearchEntry {
  key: string;
  icon: LucideIcon;
  title: string;
  date?: Date;
  shortcut?: string;
  /** Belongs to the entry above it. */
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

/** Each task, followed by its messages; without the one that is its title word for word. */
export function hitEntries(hits: readonly TaskSearchHit[]): SearchEntry[] {
  return hits.flatMap(({ id: chatId, name, messages }): SearchEntry[] => {
    const title = nameOf({ name });
    const parts = messages.map(({ subChatId, messageId, snippet, createdAt }) => ({
      key: messageId,
      icon: MessageSquareText,
      title: toPlainText(snippet),
      date: createdAt,
      isPart: true,
      choose: () => mainNavigation.navigate({ type: 'chat', chatId, subChatId, messageId }),
    }));
    const choose = () => mainNavigation.navigate({ type: 'chat', chatId });
    return [
      { key: chatId, icon: MessageSquare, title, choose },
      ...parts.filter((part) => part.title !== title),
    ];
  });
}

/** Commands, settings pages and places whose names hold all words. */
export function commandEntries(query: string): SearchEntry[] {
  const { SEARCH_OPEN, SETTINGS_OPEN } = RENDERER_COMMANDS;
  const commands = commandRegistry
    .list()
    .filter(({ command }) => command !== SEARCH_OPEN)
    .map(({ command, presentation: { title, shortcut } }): SearchEntry => ({
      key: command,
      icon: ArrowRight,
      title: t(title),
      shortcut,
      choose: () => void commandRegistry.execute(command as Command).catch(showErrorToast),
    }));
  const settings = contributionRegistry.settingsPages.map(({ id, title, icon }): SearchEntry => ({
    key: `settings:${id}`,
    icon,
    title: `${t('settings.title')}: ${t(title)}`,
    choose: () => void commandRegistry.execute(SETTINGS_OPEN, id).catch(showErrorToast),
  }));
  if (!query.trim()) return commands;
  const words = query.toLowerCase().split(/\s+/);
  return [...commands, ...settings].filter(({ title }) =>
    words.every((word) => title.toLowerCase().includes(word)),
  );
}

/** A snippet begins and ends anywhere, and has the marks of Markdown and whole paths in it. */
function toPlainText(snippet: string): string {
  const text = snippet
    .replaceAll(/(?<=^|[\s`"'(])(?:[A-Z]:)?(?:[/\\][^\s/\\`"']+)+[/\\](?=[^\s/\\`"'])/g, '')
    .replaceAll(/:?-{3,}:?|[*`#|]+/g, '')
    .replaceAll(/\s+/g, ' ')
    .trim();
  return text.replace(/^[a-z]\S* /, '… ');
}
