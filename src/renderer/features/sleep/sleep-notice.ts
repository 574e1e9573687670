import { useEffect } from 'react';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSidebarStore } from '#renderer/platform/tasks/use-sidebar.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { ExceptionPresentationService } from './exception-presentation.ts';

const presentation = new ExceptionPresentationService();

/** Explains that a task failed because the computer went to sleep, and offers to prevent that. */
export function SleepNotice(): null {
  const sidebar = useSidebarStore();
  const { rpc } = usePageSession();
  useEffect(() => {
    const ended = new AbortController();
    let known = sidebar.getContent()?.tasks;
    const stop = sidebar.subscribe(() => {
      const before = known;
      known = sidebar.getContent()?.tasks;
      for (const { id, state } of known?.values() ?? []) {
        const earlier = before?.get(id)?.state;
        if (state !== 'failed' || !earlier || earlier === 'failed') continue;
        rpc.power.checkExceptionBeforeDisplay
          .mutate({ chatId: id, occurredAt: Date.now() }, { signal: ended.signal })
          .then(
            (result) => result && presentation.present(result, showNotice),
            () => {
              // The task's own failure is on the screen; only the explanation is missing.
            },
          );
      }
    });
    return () => {
      stop();
      ended.abort();
    };
  }, [sidebar, rpc]);
  return null;
}

function showNotice(): boolean {
  toast(t('settings.preventSleep.interrupted'), {
    duration: Infinity,
    closeButton: true,
    action: {
      label: t('settings.preventSleep.open'),
      onClick: () =>
        void commandRegistry
          .execute(RENDERER_COMMANDS.SETTINGS_OPEN, 'preferences')
          .catch(showErrorToast),
    },
  });
  return true;
}
