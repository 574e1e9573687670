import { useMutation, useSuspenseQuery } from '@tanstack/react-query';
import { useState, useTransition } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { List, ListRow } from '#renderer/platform/design/list.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { formatDay } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';

const pageSize = 10;
const maxShown = 100;

/** Lists what was remembered, reviewed and tidied lately. An activity in a task opens it. */
export function ActivityList() {
  const { awareness } = useRpc();
  const [limit, setLimit] = useState(pageSize);
  const [isLoading, startTransition] = useTransition();
  const { logs, total } = useSuspenseQuery(awareness.getNudgeLogs.queryOptions({ limit })).data;
  const open = useOpenConversation();
  if (logs.length === 0) return <p className="text-muted">{t('memory.activity.empty')}</p>;
  return (
    <>
      <List label={t('memory.activity.recent')}>
        {logs.map(({ id, title, errorMessage, createdAt, subChatId }) => (
          <ListRow
            key={id}
            title={describeActivity(title)}
            text={errorMessage ?? undefined}
            onOpen={subChatId === null ? undefined : () => open.mutate(subChatId)}
          >
            <span className="shrink-0 text-small text-muted">{formatDay(createdAt)}</span>
          </ListRow>
        ))}
      </List>
      {total > logs.length && logs.length < maxShown && (
        <Button
          kind="quiet"
          isBusy={isLoading}
          onClick={() => startTransition(() => setLimit(Math.min(maxShown, limit + 30)))}
        >
          {t('memory.showMore')}
        </Button>
      )}
    </>
  );
}

/** The journal names the agent's own changes as "[add] text", and everything else in the user's language. */
export function describeActivity(title: string): string {
  const [, action, text = ''] = /^\[(add|replace|remove)\] ?(.*)$/s.exec(title) ?? [];
  if (!action) return title;
  return t(`memory.activity.${action as 'add' | 'replace' | 'remove'}`, { text });
}

function useOpenConversation() {
  const { chats } = useRpc();
  return useMutation({
    mutationFn: (subChatId: string) => chats.getSubChat.query({ id: subChatId }),
    onSuccess: (subChat) => {
      if (!subChat) toast.info(t('memory.activity.taskGone'));
      else mainNavigation.navigate({ type: 'chat', chatId: subChat.chatId, subChatId: subChat.id });
    },
  });
}
