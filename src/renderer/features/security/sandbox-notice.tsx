import { useQuery } from '@tanstack/react-query';
import { useAtom } from 'jotai';
import { useEffect } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { isSandboxNoticeDueAtom } from './sandbox-watcher.ts';

const noticeMs = 15_000;

const openSettings = (): void =>
  void commandRegistry.execute(RENDERER_COMMANDS.SETTINGS_OPEN, 'security').catch(showErrorToast);

/**
 * Says for a moment what the sandbox means for the user, when they can write to the agent. It stands above the message box,
 * because a toast of this length would cover the task's title and first message.
 */
export default function SandboxNotice() {
  const { sandbox } = useRpc();
  const [isDue, setIsDue] = useAtom(isSandboxNoticeDueAtom);
  const { data: status } = useQuery({ ...sandbox.getStatus.queryOptions(), enabled: isDue });
  const isShown = isDue && status?.environment === 'vzx';
  useEffect(() => {
    if (!isShown) return undefined;
    sandbox.dismissEnabledNotice.mutate().catch(showErrorToast);
    const timer = setTimeout(() => setIsDue(false), noticeMs);
    return () => clearTimeout(timer);
  }, [isShown, sandbox, setIsDue]);
  if (!isShown) return null;
  const action = (
    <Button kind="quiet" onClick={openSettings}>
      {t('settings.title')}
    </Button>
  );
  return (
    <Notice tone="info" action={action}>
      {t('securityCenter.sandbox.switchedOn')}
    </Notice>
  );
}
