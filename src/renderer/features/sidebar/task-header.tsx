import { useMutation, useQueryClient } from '@tanstack/react-query';
import { AppWindow, ChevronDown, RotateCcw } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { useCloudSidebarActions } from '#renderer/platform/cloud-tasks/use-cloud-sidebar-actions.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Menu, type MenuEntry } from '#renderer/platform/design/menu.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { ChannelMark } from '#renderer/platform/im-channels/channel-mark.tsx';
import { channelNameOf } from '#renderer/platform/im-channels/channel-names.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { MainHeader } from '#renderer/platform/workbench/main-header.tsx';
import type { SlotProps } from '#renderer/platform/workbench/contributions.ts';
import type { ChatRecord } from '#shared/chats/chat-records.ts';
import { RenameField } from '#renderer/platform/tasks/rename-field.tsx';
import { menuOf } from './row-menu.ts';
import { useAppTasks } from '#renderer/platform/tasks/use-app-tasks.ts';
import { useSidebarContent } from '#renderer/platform/tasks/use-sidebar.ts';
import { useSidebarActions } from '#renderer/platform/tasks/use-sidebar-actions.ts';

/** Renders the name of the open task with the same menu as its sidebar row. */
export function TaskHeaderWithMenu({ chat, children }: SlotProps['task-header']) {
  const content = useSidebarContent();
  const actions = useSidebarActions();
  const backgroundActions = useCloudSidebarActions();
  const [isRenaming, setIsRenaming] = useState(false);
  const [isMenuFocused, setIsMenuFocused] = useState(false);
  const task = content?.tasks.get(chat.id);
  const exportTask = useEffectEvent(() => task && actions.export(task, 'md'));
  const isListed = task !== undefined;
  useEffect(() => {
    if (!isListed) return undefined;
    const presentation = { title: 'sidebar.export', keywords: 'sidebar.export.keywords' } as const;
    return commandRegistry.register(
      RENDERER_COMMANDS.TASK_EXPORT,
      () => exportTask(),
      presentation,
    );
  }, [isListed]);
  if (!task) {
    return (
      <MainHeader
        title={chat.name}
        menu={
          (chat.channel && <ChannelNote channel={chat.channel} />) ??
          (chat.appId && <AppNote appId={chat.appId} />)
        }
      >
        {chat.archivedAt && !chat.deletedAt && <RestoreButton id={chat.id} />}
        {children}
      </MainHeader>
    );
  }
  if (isRenaming) {
    const field = (
      <span className="block w-80 max-w-full">
        <RenameField
          autoFocus
          task={task}
          onEnd={(name, byKey) => {
            setIsRenaming(false);
            setIsMenuFocused(byKey);
            if (name) actions.rename(task, name);
          }}
        />
      </span>
    );
    return <MainHeader title={field}>{children}</MainHeader>;
  }
  const isPinned = content!.layout.pinnedTaskIds.includes(task.id);
  const row = { type: 'task', key: task.id, task, isPinned, isNested: false } as const;
  const edit = (): void => setIsRenaming(true);
  const entries =
    menuOf(row, { rows: [], content: content!, actions, backgroundActions, edit }) ?? [];
  return (
    <MainHeader
      title={task.name}
      menu={
        <Menu entries={entries.map(withoutKeys)}>
          <IconButton
            icon={ChevronDown}
            label={t('sidebar.taskMenu')}
            size="small"
            autoFocus={isMenuFocused}
          />
        </Menu>
      }
    >
      {children}
    </MainHeader>
  );
}

/** Removes an entry's shortcut hint, because the shortcuts work only in the list. */
function withoutKeys(entry: MenuEntry): MenuEntry {
  return typeof entry === 'object' ? { ...entry, shortcut: undefined } : entry;
}

/** Says which chat platform the conversation belongs to. */
function ChannelNote({ channel }: { channel: NonNullable<ChatRecord['channel']> }) {
  const { channelId, isGroup } = channel;
  return (
    <span className="flex shrink-0 items-center gap-1.5 px-1 text-small text-muted">
      <ChannelMark channelId={channelId} size={14} />
      {t(isGroup ? 'channels.chat.group' : 'channels.chat.direct', {
        channel: channelNameOf(channelId),
      })}
    </span>
  );
}

/** Says whose agent answers. */
function AppNote({ appId }: { appId: string }) {
  const name = useAppTasks().find((group) => group.appId === appId)?.name;
  if (!name) return null;
  return (
    <span className="flex shrink-0 items-center gap-1.5 px-1 text-small text-muted">
      <AppWindow size={14} aria-hidden />
      {name}
    </span>
  );
}

function RestoreButton({ id }: { id: string }) {
  const { chats } = useRpc();
  const queryClient = useQueryClient();
  const restore = useMutation({
    ...chats.unarchive.mutationOptions(),
    onSuccess: () => queryClient.invalidateQueries(chats.get.queryFilter()),
  });
  return (
    <Button
      kind="quiet"
      icon={RotateCcw}
      isBusy={restore.isPending}
      onClick={() => restore.mutate({ ids: [id] })}
    >
      {t('putAway.restore')}
    </Button>
  );
}
