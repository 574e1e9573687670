import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { useSidebarStore } from '#renderer/platform/tasks/use-sidebar.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';

/** Reloads what the window shows when the app mode changes, because each mode has its own tasks and projects. */
export function ModeFollower(): null {
  const session = usePageSession();
  const sidebar = useSidebarStore();
  const queryClient = useQueryClient();
  useEffect(() => {
    return session.onDesktopEvent('onProfileOverrideUpdated', ({ snapshot }) => {
      if (snapshot.modeChange) {
        if (mainNavigation.getCurrent().type !== 'settings') {
          mainNavigation.navigate({ type: 'new-chat' }, { replace: true });
        }
        sidebar.retry();
        queryClient.removeQueries({ type: 'inactive' });
        void queryClient.invalidateQueries();
      } else {
        const { getHome, getHomeTexts, getWindowLayout, listHomePrompts } =
          session.rpc.industryEditions;
        for (const procedure of [getHome, getHomeTexts, getWindowLayout, listHomePrompts]) {
          void queryClient.invalidateQueries(procedure.queryFilter());
        }
      }
    });
  }, [session, sidebar, queryClient]);
  return null;
}
