import { useQuery } from '@tanstack/react-query';
import { useAtom } from 'jotai';
import { X } from 'lucide-react';
import { Button } from '#renderer/platform/design/button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { Notice } from '#renderer/platform/design/notice.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { isSandboxNoticeDueAtom } from './sandbox-watcher.ts';

/** Says above the message box that the application has switched the sandbox on, and where the user can switch it off. */
export default function SandboxNotice() {
  const { sandbox } = useRpc();
  const [isDue, setIsDue] = useAtom(isSandboxNoticeDueAtom);
  const { data: status } = useQuery({ ...sandbox.getStatus.queryOptions(), enabled: isDue });
  if (!isDue || status?.environment !== 'vzx') return null;
  const dismiss = (): void => {
    setIsDue(false);
    sandbox.dismissEnabledNotice.mutate().catch(showErrorToast);
  };
  const openSettings = (): void => {
    dismiss();
    void commandRegistry.execute(RENDERER_COMMANDS.SETTINGS_OPEN, 'security').catch(showErrorToast);
  };
  return (
    <Notice
      tone="info"
      action={
        <span className="flex items-center gap-1">
          <Button kind="quiet" onClick={openSettings}>
            {t('settings.title')}
          </Button>
          <IconButton icon={X} size="small" label={t('common.close')} onClick={dismiss} />
        </span>
      }
    >
      <span className="font-medium">{t('securityCenter.sandbox.switchedOn')}</span>{' '}
      {t('securityCenter.sandbox.switchedOn.text')}
    </Notice>
  );
}
