import { useMutation } from '@tanstack/react-query';
import { toMessage } from '#renderer/platform/composer/message-parts.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';

interface TaskStart {
  text: string;
  /** The folder that the task works in. Without one, it gets its own. */
  cwd: string;
}

/** Returns a mutation that starts a task and opens it. It does nothing if `prepare` returns undefined. */
export function useStartTask<Input>(prepare: (input: Input) => Promise<TaskStart | undefined>) {
  const session = usePageSession();
  const { chats } = session.rpc;
  return useMutation({
    async mutationFn(input: Input): Promise<void> {
      const start = await prepare(input);
      if (!start) return;
      const message = toMessage({
        text: start.text,
        mentions: [],
        attachments: [],
        userMessageId: crypto.randomUUID(),
        mode: 'agent',
      });
      const { chatId, subChatId } = await chats.getOrCreateSessionDraft.mutate({ forceNew: true });
      const { cwd } = start;
      await chats.submitSessionDraftFirstTurn.mutate({ chatId, subChatId, cwd, ...message });
      mainNavigation.navigate(
        { type: 'chat', chatId, subChatId },
        { isCurrent: () => session.isCurrent() },
      );
    },
  });
}
