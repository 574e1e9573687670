import { useQueryClient } from '@tanstack/react-query';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useSubscription } from '#renderer/platform/rpc/use-subscription.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';

/** Says that the application has switched the sandbox on, and where the user can switch it off. */
export function SandboxNotice(): null {
  const { sandbox, agent } = useRpc();
  const queryClient = useQueryClient();
  const dismiss = (): void => void sandbox.dismissEnabledNotice.mutate().catch(showErrorToast);
  const show = (): void => {
    // The permission modes on offer depend on the sandbox.
    for (const query of [sandbox.getStatus, agent.getMode]) {
      void queryClient.invalidateQueries(query.queryFilter());
    }
    toast(t('securityCenter.sandbox.switchedOn'), {
      id: 'sandbox-switched-on',
      description: t('securityCenter.sandbox.switchedOn.text'),
      duration: Infinity,
      closeButton: true,
      onDismiss: dismiss,
      action: {
        label: t('settings.title'),
        onClick() {
          dismiss();
          void commandRegistry
            .execute(RENDERER_COMMANDS.SETTINGS_OPEN, 'security')
            .catch(showErrorToast);
        },
      },
    });
  };
  useSubscription(sandbox.enabledNotices, undefined, { onData: show });
  return null;
}
