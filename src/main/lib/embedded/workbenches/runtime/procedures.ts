import * as z from 'zod';
import { writeChatActiveVadavorId } from '#main/lib/apps/agents/sessions/tasks/component-binding.ts';
import { activeVadavorId } from '#main/lib/data/chats/managed-conversations.ts';
import { getChatRow } from '#main/lib/data/chats/read-chats.ts';
import { identityProcedure } from '#main/rpc/trpc.ts';
import type { WorkbenchView } from '#shared/workbenches/records.ts';
import { workbenchRegistry } from '../packages/registry.ts';
import { listWorkbenchViews, openWorkbenchView } from './views.ts';

const chat = z.object({ chatId: z.string().min(1) });
const conversation = z.object({ subChatId: z.string().min(1) });

export const runtimeProcedures = {
  /** Returns the package that the user has chosen for a task, or null. */
  getActive: identityProcedure.input(chat).query(async ({ input }) => {
    const vadavorId = activeVadavorId.read(getChatRow(input.chatId));
    if (vadavorId === undefined) return null;
    await workbenchRegistry.init();
    return workbenchRegistry.get(vadavorId)?.enabled ? { vadavorId } : null;
  }),

  /** Chooses the package of a task from its next turn on. Null chooses none. */
  setActive: identityProcedure
    .input(chat.extend({ vadavorId: z.string().min(1).max(128).nullable() }))
    .mutation(({ input }) => writeChatActiveVadavorId(input)),

  /** Lists the pages that the package of a conversation can show beside it. */
  listViews: identityProcedure
    .input(conversation)
    .query(({ input }): Promise<WorkbenchView[]> => listWorkbenchViews(input.subChatId)),

  /** Opens such a page. The caller releases its route when it closes the frame. */
  openView: identityProcedure
    .input(conversation.extend({ viewId: z.string().min(1) }))
    .mutation(({ ctx, input }) => openWorkbenchView(ctx.scope, input, ctx.caller?.page)),
};
