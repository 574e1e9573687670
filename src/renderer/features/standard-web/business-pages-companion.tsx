import { lazy, useEffect } from 'react';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { registerLinkOpener } from '#renderer/platform/workbench/open-link.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { standardWebFlag } from '#shared/standard-web/flag.ts';
import { usePagePlace } from './page-place.ts';

type Conversation = Pick<PanelTabProps, 'chat' | 'subChatId'>;

const BrowserPages = lazy(() => import('./browser-pages.tsx'));

/** Does nothing unless the organisation has business pages. */
export default function BusinessPagesCompanion(props: Conversation) {
  return useFeatureFlag(standardWebFlag) ? <BusinessLinks {...props} /> : null;
}

/** Opens the conversation's links to business pages beside it. */
function BusinessLinks({ chat, subChatId }: Conversation) {
  const { options, at } = usePagePlace(chat, subChatId);
  useEffect(
    () =>
      registerLinkOpener(async (url) => {
        try {
          // Users can click before this has loaded.
          const { getBusinessPages } = await import('./business-pages.ts');
          return await getBusinessPages(options).openLink(url, at);
        } catch {
          // The in-app browser opens the link.
          return false;
        }
      }),
    [options, at],
  );
  return <BrowserPages chat={chat} subChatId={subChatId} />;
}
