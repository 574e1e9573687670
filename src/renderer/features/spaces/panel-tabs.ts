import { FolderOpen, Sparkles, Users } from 'lucide-react';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';

/** What the panel beside the conversation of a space can show. */
export const spaceTabs = [
  {
    kind: 'space-files',
    title: 'spaces.files',
    icon: FolderOpen,
    component: lazyWithTexts(() => import('./files-tab.tsx')),
  },
  {
    kind: 'space-members',
    title: 'spaces.members',
    icon: Users,
    component: lazyWithTexts(() => import('./members/members-tab.tsx')),
  },
  {
    kind: 'space-assistants',
    title: 'spaces.assistants',
    icon: Sparkles,
    component: lazyWithTexts(() => import('./assistants/assistants-tab.tsx')),
  },
] as const;

/** Loads the code of the tabs before the user opens one, which then shows at once. */
export function preloadSpaceTabs(): void {
  for (const { component } of spaceTabs) {
    // A tab that cannot be loaded says so when it is opened.
    component.preload().catch(() => {});
  }
}
