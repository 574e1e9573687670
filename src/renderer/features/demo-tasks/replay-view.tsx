import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useMemo } from 'react';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import {
  ConversationView,
  LocalConversationView,
} from '#renderer/platform/conversation/conversation/conversation-view.tsx';
import { Button } from '#renderer/platform/design/button.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { SlotProps } from '#renderer/platform/workbench/contributions.ts';
import { Replay } from './replay.ts';

type Props = SlotProps['task-replay'];

/** Shows how an example was made. The task itself follows. */
export default function ReplayView(task: Props) {
  const { chat, subChat } = task;
  const { demoTasks } = useRpc();
  const place = { chatId: chat.id, subChatId: subChat.id };
  // The messages must stay the same objects while they play.
  const replay = useQuery({ ...demoTasks.getReplay.queryOptions(place), staleTime: Infinity });
  if (replay.isPending) return null;
  if (replay.isError) return <Result {...task} />;
  // Another task of the same package.
  if (!replay.data) return <LocalConversationView key={subChat.id} {...task} />;
  const { instanceId, messages } = replay.data;
  return <Player key={instanceId} {...task} instanceId={instanceId} messages={messages} />;
}

/** Shows what cannot be replayed, and lets the campaign go on. */
function Result(task: Props) {
  const { demoTasks } = useRpc();
  const chatId = task.chat.id;
  const finish = useEffectEvent(() => {
    // The next visit tries again.
    demoTasks.completeReplay.mutate({ chatId }).catch(() => {});
  });
  useEffect(() => finish(), [chatId]);
  return <LocalConversationView key={task.subChat.id} {...task} />;
}

function Player({
  chat,
  subChat,
  instanceId,
  messages,
}: Props & { instanceId: string; messages: readonly StoredMessage[] }) {
  const { chats, demoTasks } = useRpc();
  const queryClient = useQueryClient();
  const chatId = chat.id;
  const subChatId = subChat.id;
  const replay = useMemo(
    () => new Replay({ chatId, subChatId }, messages),
    [chatId, subChatId, messages],
  );
  const complete = useMutation({
    mutationFn: () => demoTasks.completeReplay.mutate({ chatId, instanceId }),
    meta: { showsFailure: true },
    onSuccess: () => queryClient.invalidateQueries(chats.get.queryFilter()),
  });
  const finish = useEffectEvent(() => complete.mutate());
  useEffect(() => {
    const leaving = new AbortController();
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) replay.showRest();
    replay.play(leaving.signal).then(
      () => finish(),
      () => {},
    );
    return () => leaving.abort();
  }, [replay]);
  return (
    <>
      <ConversationView chat={chat} subChat={subChat} source={replay.source} />
      <div
        role="status"
        className="mx-auto flex w-full max-w-[49rem] shrink-0 flex-wrap items-center justify-center gap-3 px-6 pb-4 text-muted max-sm:px-4.5"
      >
        {complete.isError ? (
          <>
            {t('demoReplay.unfinished')}
            <Button size="small" onClick={() => complete.mutate()}>
              {t('common.retry')}
            </Button>
          </>
        ) : (
          <>
            {t('demoReplay.playing')}
            <Button size="small" isBusy={complete.isPending} onClick={() => replay.showRest()}>
              {t('demoReplay.skip')}
            </Button>
          </>
        )}
      </div>
    </>
  );
}
