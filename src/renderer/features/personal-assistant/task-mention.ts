import { useQuery } from '@tanstack/react-query';
import { CalendarClock, MessageSquare } from 'lucide-react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatDay } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type {
  ComposerItem,
  ComposerMenuContext,
} from '#renderer/platform/workbench/composer-sections.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { useMainView } from '#renderer/platform/workbench/navigation.ts';

interface MentionedTask {
  chatId: string;
  name: string;
}

interface MentionGroups {
  tasks: readonly MentionedTask[];
  /** What scheduled tasks have run, latest first. */
  scheduled: readonly (MentionedTask & { runAt: number })[];
}

const staleMs = 30_000;
const maxRuns = 100;

/** Returns the tasks that a message to the assistant can name. Nothing is read unless it is `enabled`. */
function useTaskMention(enabled: boolean): MentionGroups {
  const { chats, cron } = useRpc();
  const options = { enabled, staleTime: staleMs };
  const tasks = useQuery({ ...chats.listForMention.queryOptions(), ...options });
  const runs = useQuery({
    ...cron.listRunLogs.queryOptions({ limit: maxRuns, offset: 0 }),
    ...options,
  });
  return {
    tasks: (tasks.data ?? []).map(({ id, name }) => ({ chatId: id, name: name ?? '' })),
    scheduled: (runs.data ?? []).flatMap(({ chatId, chatExists, taskName, runAt }) =>
      chatId !== null && chatExists ? [{ chatId, name: taskName ?? '', runAt }] : [],
    ),
  };
}

/** Adds the tasks to the menus of the message box, where the user writes to the assistant. */
export function useTaskMentions({ isOpen }: ComposerMenuContext): ComposerItem[] {
  const { type } = useMainView(mainNavigation);
  const { tasks, scheduled } = useTaskMention(isOpen && type === 'personal-assistant');
  const runIds = new Set(scheduled.map(({ chatId }) => chatId));
  return [
    ...tasks
      .filter(({ chatId }) => !runIds.has(chatId))
      .map((task) => ({ icon: MessageSquare, ...toItem(task) })),
    ...scheduled.map((run) => ({
      icon: CalendarClock,
      ...toItem(run),
      detail: formatDay(new Date(run.runAt)),
    })),
  ];
}

function toItem({ chatId, name }: MentionedTask) {
  // These characters would end the label or the token.
  const label = name.replaceAll(/[:[\]\r\n]/g, ' ').trim() || t('personalAssistant.untitledTask');
  return { name: label, mention: { label: `@${label}`, token: `@[task:${chatId}:${label}]` } };
}
