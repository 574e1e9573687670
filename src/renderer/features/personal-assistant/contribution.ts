import { File, ListTodo, Plug, Sparkles } from 'lucide-react';
import { createElement } from 'react';
import { useFeatureFlag } from '#renderer/platform/configuration/feature-flags.ts';
import { iconOfFile } from '#renderer/platform/design/file-icon.tsx';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import { spaceFileTabKind } from '#renderer/platform/spaces/files/tab-kind.ts';
import type { WorkbenchContribution } from '#renderer/platform/workbench/contributions.ts';
import { personalAssistantFlag } from '#shared/spaces/flag.ts';
import { connectorsTab, tasksTab } from './resources/tabs.ts';
import { useTaskMentions } from './task-mention.ts';

const OperatedTaskNotice = lazyWithTexts(() => import('./operated-task-notice.tsx'));

export const personalAssistantContribution: WorkbenchContribution = {
  id: 'workbench.contrib.personalAssistant',
  sidebarEntries: [
    {
      view: { type: 'personal-assistant' },
      profileId: 'personalAssistant',
      title: 'personalAssistant.title',
      icon: Sparkles,
      isSecondary: true,
      flag: personalAssistantFlag,
    },
  ],
  render: {
    'above-composer': function HandedOver({ subChatId }) {
      const isOffered = useFeatureFlag(personalAssistantFlag);
      return isOffered && createElement(OperatedTaskNotice, { key: subChatId, subChatId });
    },
  },
  views: { 'personal-assistant': lazyWithTexts(() => import('./personal-assistant-page.tsx')) },
  composerSections: [
    {
      id: 'assistant-tasks',
      title: 'personalAssistant.mentions',
      icon: ListTodo,
      menus: ['mention', 'plus'],
      useItems: useTaskMentions,
    },
  ],
  panelTabs: [
    {
      kind: spaceFileTabKind,
      title: 'viewer.file',
      icon: File,
      iconOf: ({ title = '' }) => iconOfFile(title),
      tasks: 'space',
      component: lazyWithTexts(() => import('#renderer/platform/spaces/files/space-file-tab.tsx')),
    },
    {
      kind: connectorsTab.kind,
      title: 'personalAssistant.connectors',
      icon: Plug,
      tasks: 'space',
      component: lazyWithTexts(() => import('./resources/connectors-tab.tsx')),
    },
    {
      kind: tasksTab.kind,
      title: 'personalAssistant.tasks',
      icon: ListTodo,
      tasks: 'space',
      component: lazyWithTexts(() => import('./resources/tasks-tab.tsx')),
    },
  ],
};
