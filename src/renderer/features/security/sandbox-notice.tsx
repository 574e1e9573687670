import { useQuery } from '@tanstack/react-query';
import { useAtom } from 'jotai';
import { useEffect, useEffectEvent } from 'react';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { isSandboxNoticeDueAtom } from './sandbox-watcher.ts';

const noticeMs = 15_000;

const openSettings = (): void =>
  void commandRegistry.execute(RENDERER_COMMANDS.SETTINGS_OPEN, 'security').catch(showErrorToast);

/** Says once what the sandbox means for the user, when they can write to the agent. */
export default function SandboxNotice(): null {
  const { sandbox } = useRpc();
  const [isDue, setIsDue] = useAtom(isSandboxNoticeDueAtom);
  const { data: status } = useQuery({ ...sandbox.getStatus.queryOptions(), enabled: isDue });
  const isShown = isDue && status?.environment === 'vzx';
  const show = useEffectEvent(() => {
    setIsDue(false);
    sandbox.dismissEnabledNotice.mutate().catch(showErrorToast);
    const action = { label: t('settings.title'), onClick: openSettings };
    toast.info(t('securityCenter.sandbox.switchedOn'), { duration: noticeMs, action });
  });
  useEffect(() => {
    if (isShown) show();
  }, [isShown]);
  return null;
}
