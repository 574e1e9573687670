import * as z from 'zod';
import { findChatIdOfSubChat } from '#main/lib/data/workspaces/chat-directories.ts';
import { identityProcedure, router } from '#main/rpc/trpc.ts';
import { eventStream } from '#shared/async/event-stream.ts';
import { operationControls } from './operation-control.ts';

const conversationSchema = z.object({ subChatId: z.string() });

export const operationControlProcedures = router({
  /** Yields whether the personal assistant may continue the conversation's task, at once and after each change. */
  watch: identityProcedure.input(conversationSchema).subscription(async function* ({
    input: { subChatId },
    signal,
  }) {
    const chatId = findChatIdOfSubChat(subChatId);
    if (chatId === undefined) return;
    const isHandedOver = () => operationControls.read(chatId).ownerType === 'personal_assistant';
    const changes = eventStream(operationControls.onChanged, signal);
    yield isHandedOver();
    for await (const _ of changes) yield isHandedOver();
  }),
  takeBack: identityProcedure.input(conversationSchema).mutation(({ input: { subChatId } }) => {
    const chatId = findChatIdOfSubChat(subChatId);
    if (chatId !== undefined) operationControls.change(chatId, 'user');
  }),
});
