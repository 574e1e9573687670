import { useEffect } from 'react';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { taskOf } from '#renderer/platform/workbench/navigation.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { initializeNuvikworkClient } from './page-capabilities.ts';
import { useBusinessPages } from './use-business-pages.ts';

/** Connects the conversation with the business pages that the in-app browser shows. */
export default function BrowserPages({
  chat,
  subChatId,
}: Pick<PanelTabProps, 'chat' | 'subChatId'>) {
  const { pages, at } = useBusinessPages(chat, subChatId);
  useEffect(() => {
    const findSubChat = () =>
      taskOf(mainNavigation.getCurrent()) === chat.id ? subChatId : undefined;
    initializeNuvikworkClient(window as unknown as Record<PropertyKey, unknown>, findSubChat);
  }, [chat.id, subChatId]);
  useEffect(() => {
    const follow = (): void => void pages.followBrowserPages(at).catch(showErrorToast);
    follow();
    return pages.onBrowserPagesChanged(follow);
  }, [pages, at]);
  return null;
}
