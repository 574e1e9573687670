import { useAtomValue, useStore } from 'jotai';
import { useEffect, useMemo } from 'react';
import { usePageServices, usePageSession } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { resolvedThemeAtom } from '#renderer/platform/theme/theme.ts';
import type { PanelChat } from '#renderer/platform/workbench/panel/panel-types.ts';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import { type BusinessPages, getBusinessPages, type PagePlace } from './business-pages.ts';

/** Returns the window's business pages, and the conversation beside which one can open. */
export function useBusinessPages(
  chat: PanelChat,
  subChatId: string,
): { pages: BusinessPages; at: PagePlace } {
  const session = usePageSession();
  const { identity } = usePageServices();
  const store = useStore();
  const theme = useAtomValue(resolvedThemeAtom);
  const locale = useAtomValue(languageAtom);
  const panel = useTaskPanel(chat.id, chat);
  const pages = getBusinessPages({ session, identity, store });
  useEffect(() => {
    const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
    pages.setEnvironment({ theme, locale, timeZone, platform: 'desktop' });
  }, [pages, theme, locale]);
  const { id: chatId, cloudScope } = chat;
  const at = useMemo(
    () => ({ chatId, subChatId, cloudScope, panel }),
    [chatId, subChatId, cloudScope, panel],
  );
  return { pages, at };
}
