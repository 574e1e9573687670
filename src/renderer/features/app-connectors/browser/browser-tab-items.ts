import { useQuery } from '@tanstack/react-query';
import { Globe } from 'lucide-react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type {
  ComposerItem,
  ComposerMenuContext,
} from '#renderer/platform/workbench/composer-sections.ts';
import type { BrowserTab } from '#shared/app-connectors/browser-relay.ts';
import { encodeBrowserTabLabel } from '#shared/messages/browser-tabs.ts';

/** Returns the tabs of the user's browser, which a message can mention. The agent may then read no other site there. */
export function useBrowserTabItems({ isOpen }: ComposerMenuContext): ComposerItem[] {
  const { extensionRelay } = useRpc();
  const { data = [] } = useQuery({
    ...extensionRelay.listTabs.queryOptions(),
    enabled: isOpen,
    refetchOnMount: 'always',
    // A browser that does not answer only has no tabs to offer.
    retry: false,
  });
  return data.map((tab) => ({
    icon: Globe,
    name: tab.title,
    detail: tab.url,
    mention: { label: `@${tab.title}`, token: toBrowserTabToken(tab) },
  }));
}

export function toBrowserTabToken(tab: BrowserTab & { readTarget?: string }): string {
  const { browserClientId, tabId, title, url, readTarget: origin } = tab;
  const localFile = url.startsWith('file:');
  const label = encodeBrowserTabLabel({ title, origin, localFile });
  return `@[browser-tab:${browserClientId}:${tabId}:${label}]`;
}
