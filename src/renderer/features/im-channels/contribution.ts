import { MessagesSquare } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { ChannelEvents } from './channel-events.tsx';

export const imChannelsContribution: WorkbenchContribution = {
  id: 'workbench.contrib.imChannels',
  settingsPages: [
    {
      id: 'im-channels',
      group: 'extensions',
      title: 'channels.title',
      icon: MessagesSquare,
      component: lazyWithTexts(() => import('./channels-page.tsx')),
    },
  ],
  render: { 'global-dialogs': ChannelEvents },
};
