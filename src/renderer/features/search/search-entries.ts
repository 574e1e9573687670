import {
  ArrowRight,
  type LucideIcon,
  MessageSquare,
  MessageSquareText,
  Laptop,
  MonitorCog,
} from 'lucide-react';
import { isBackgroundTask } from '#renderer/platform/cloud-tasks/background-task.ts';
import type { RemoteTaskRow } from '#renderer/platform/cloud-tasks/cloud-rows.ts';
import { nameOf } from '#renderer/platform/tasks/use-sidebar-actions.ts';
import { iconOfFile } from '#renderer/platform/design/file-icon.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { withLabel } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import {
  type Command,
  commandRegistry,
  RENDERER_COMMANDS,
} from '#renderer/platform/workbench/commands.ts';
import {
  contributionRegistry,
  type SettingsPage,
} from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { hotkeysOf } from '#renderer/platform/workbench/shortcut-settings.ts';
import type { useSidebarEntries } from '#renderer/platform/workbench/use-sidebar-entries.ts';
import { type ArtifactItemPage, artifactRef } from '#shared/artifact-space/records.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { containsWords } from '#shared/messages/search-snippet.ts';
import type { SidebarTask, TaskSearchHit } from '#shared/sidebar/sidebar-records.ts';

/** One selectable search result. */
export interface SearchEntry {
  key: string;
  icon: LucideIcon;
  title: string;
  /** Searched like the title. Only those that the query names are shown. */
  keywords?: string;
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
const fileCount = 5;

export function recentEntries(tasks: Iterable<SidebarTask>): SearchEntry[] {
  return Array.from(tasks)
    .toSorted((a, b) => +b.activityAt - +a.activityAt)
    .slice(0, recentCount)
    .map((task) => ({
      key: task.id,
      icon: isBackgroundTask(task) ? MonitorCog : MessageSquare,
      title: nameOf(task),
      date: task.activityAt,
      choose: () =>
        mainNavigation.navigate(
          isBackgroundTask(task)
            ? { type: 'background-task', taskId: task.item.ref.id }
            : { type: 'chat', chatId: task.id },
        ),
    }));
}

/** Returns the tasks in the background and on other computers that were found by their titles. */
export function backgroundEntries(rows: readonly RemoteTaskRow[]): SearchEntry[] {
  return rows.map(({ chatId, chatName, chatUpdatedAt, remoteTarget }) => ({
    key: chatId,
    icon: remoteTarget.deviceId === undefined ? MonitorCog : Laptop,
    title: nameOf({ name: chatName || null }),
    date: chatUpdatedAt ?? undefined,
    choose: () =>
      mainNavigation.navigate({ type: 'background-task', taskId: remoteTarget.sessionId }),
  }));
}

/** Returns each task followed by its matching messages, except one that only repeats the title. */
export function hitEntries(hits: readonly TaskSearchHit[], query: string): SearchEntry[] {
  return hits.flatMap(({ id: chatId, name, messages }): SearchEntry[] => {
    const title = nameOf({ name });
    const parts = messages.map(({ subChatId, messageId, snippet, isInToolCall, createdAt }) => ({
      // A copy of a task has the same message ids.
      key: `${subChatId}/${messageId}`,
      icon: MessageSquareText,
      title: isInToolCall ? withLabel(t('search.inSteps'), snippet) : snippet,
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

/** Returns the first of the files that were found, and an entry that leads to the others. */
export function documentEntries(page?: ArtifactItemPage): SearchEntry[] {
  const { items = [], nextCursor } = page ?? {};
  const files = items.slice(0, fileCount).map((item) => ({
    key: `file:${item.resourceType}:${item.resourceId}`,
    icon: iconOfFile(item.name),
    title: item.name,
    date: new Date(item.updatedAt),
    choose: () => mainNavigation.navigate({ type: 'artifact-space', ...artifactRef(item) }),
  }));
  if (items.length === files.length && !nextCursor) return files;
  const choose = () => mainNavigation.navigate({ type: 'artifact-space' });
  return [...files, { key: 'files', icon: ArrowRight, title: t('search.moreFiles'), choose }];
}

/**
 * Returns the commands, screens, settings pages and single settings whose titles and keywords contain every word of the
 * query. Those that it names exactly come first.
 */
export function commandEntries(
  query: string,
  links: ReturnType<typeof useSidebarEntries>,
  settingsPages: readonly SettingsPage[],
): SearchEntry[] {
  const { SEARCH_OPEN, SETTINGS_OPEN } = RENDERER_COMMANDS;
  const commands = commandRegistry
    .list()
    .filter(({ command }) => command !== SEARCH_OPEN)
    .map(({ command, presentation: { title, keywords } }): SearchEntry => ({
      key: command,
      icon: ArrowRight,
      title: t(title),
      keywords: keywords && t(keywords),
      shortcut: hotkeysOf(command).primary,
      choose: () => void commandRegistry.execute(command as Command).catch(showErrorToast),
    }));
  const screens = links.map(({ view, label, icon }): SearchEntry => ({
    key: `view:${view.type}:${label}`,
    icon,
    title: label,
    choose: () => mainNavigation.navigate(view),
  }));
  const sections = contributionRegistry.list('settingsSections');
  const settings = settingsPages.flatMap(
    ({ id, title, icon, settings: own = [], keywords = {} }) => {
      const keywordsOf = (name: LabelKey) => keywords[name] && t(keywords[name]);
      const names = sections.flatMap(({ page, settings: added = [] }) =>
        page === id ? added : [],
      );
      const choose = () => void commandRegistry.execute(SETTINGS_OPEN, id).catch(showErrorToast);
      const page = {
        key: `settings:${id}`,
        icon,
        title: withLabel(t('settings.title'), t(title)),
        keywords: keywordsOf(title),
        choose,
      };
      const single = [...own, ...names].map((name): SearchEntry => ({
        ...page,
        key: `settings:${id}:${name}`,
        title: withLabel(t(title), t(name)),
        keywords: keywordsOf(name),
      }));
      return [page, ...single];
    },
  );
  if (!query.trim()) return commands;
  const found = [...commands, ...screens, ...settings]
    .filter(({ title, keywords = '' }) => containsWords(`${title} ${keywords}`, query))
    .map((entry) => ({ ...entry, keywords: findKeywords(entry, query) }));
  return found.toSorted((a, b) => Number(isNamed(b, query)) - Number(isNamed(a, query)));
}

/** Returns the keywords by which an entry was found, as far as its title does not show why. */
function findKeywords({ title, keywords = '' }: SearchEntry, query: string): string {
  const missing = query.split(/\s+/).filter((word) => word && !containsWords(title, word));
  const named = missing.flatMap(
    (word) => keywords.split(' ').find((keyword) => containsWords(keyword, word)) ?? [],
  );
  return [...new Set(named)].join(' ');
}

/** Returns whether the query is the name of the entry, with or without the label in front of it. */
export function isNamed({ title }: SearchEntry, query: string): boolean {
  const name = query.trim().toLowerCase();
  return [title, title.split(/: |：/).at(-1)].some((each) => each?.toLowerCase() === name);
}
