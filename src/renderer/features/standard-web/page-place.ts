import { useStore } from 'jotai';
import { useMemo } from 'react';
import { usePageServices, usePageSession } from '#renderer/platform/identity/page-context.ts';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { PanelChat } from '#renderer/platform/workbench/panel/panel-types.ts';
import type { BusinessPagesOptions, PagePlace } from './business-pages.ts';

/** Returns the conversation beside which a page can open, and what the window's business pages need. */
export function usePagePlace(
  chat: PanelChat,
  subChatId: string,
): { options: BusinessPagesOptions; at: PagePlace } {
  const session = usePageSession();
  const { identity } = usePageServices();
  const store = useStore();
  const panel = useTaskPanel(chat.id, chat);
  const { id: chatId, cloudScope } = chat;
  return useMemo(
    () => ({
      options: { session, identity, store },
      at: { chatId, subChatId, cloudScope, panel },
    }),
    [session, identity, store, chatId, subChatId, cloudScope, panel],
  );
}
