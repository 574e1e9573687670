import { useAtomValue } from 'jotai';
import { useEffect } from 'react';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { resolvedThemeAtom } from '#renderer/platform/theme/theme.ts';
import type { PanelChat } from '#renderer/platform/workbench/panel/panel-types.ts';
import { type BusinessPages, getBusinessPages, type PagePlace } from './business-pages.ts';
import { usePagePlace } from './page-place.ts';

/** Returns the window's business pages, and the conversation beside which one can open. */
export function useBusinessPages(
  chat: PanelChat,
  subChatId: string,
): { pages: BusinessPages; at: PagePlace } {
  const theme = useAtomValue(resolvedThemeAtom);
  const locale = useAtomValue(languageAtom);
  const { options, at } = usePagePlace(chat, subChatId);
  const pages = getBusinessPages(options);
  useEffect(() => {
    const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
    pages.setEnvironment({ theme, locale, timeZone, platform: 'desktop' });
  }, [pages, theme, locale]);
  return { pages, at };
}
