import { useMutation, useQuery } from '@tanstack/react-query';
import { ArrowLeftRight, Building2, UserRound } from 'lucide-react';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import type { FailureTexts } from '#renderer/platform/design/failure-text.ts';
import type { MenuEntry } from '#renderer/platform/design/menu.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { useIdentityReading, useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { isIdentityStale } from '#renderer/platform/rpc/error-classifiers.ts';
import type { RequestedIdentity } from '#shared/account/identity-switch.ts';

const failureTexts: FailureTexts = {
  IDENTITY_SWITCH_TASKS_RUNNING: 'auth.switch.tasksStarted',
  NETWORK: 'auth.failure.NETWORK',
  SERVER_ERROR: 'auth.failure.SERVER_ERROR',
  REAUTH_REQUIRED: 'auth.failure.REAUTH_REQUIRED',
  IDENTITY_MISMATCH: 'auth.failure.IDENTITY_MISMATCH',
};

/** Returns the menu entries that switch between the user's identities, or none if they have only one. */
export function useIdentityEntries(): { entries: MenuEntry[]; reload: () => void } {
  const rpc = useRpc();
  const reading = useIdentityReading();
  const { data: choices = [], refetch } = useQuery(rpc.auth.listIdentities.queryOptions());
  const switching = useSwitchIdentity();
  const currentTeamId = (reading.kind === 'known' && reading.account.teamId) || null;
  const items = choices.map(({ identity, orgName }): MenuEntry => {
    const isPersonal = identity.target === 'c';
    const label = isPersonal ? t('auth.switch.personal') : (orgName ?? identity.orgId ?? '');
    const isChecked = (isPersonal ? null : identity.teamId) === currentTeamId;
    return {
      label,
      icon: isPersonal ? UserRound : Building2,
      isChecked,
      isDisabled: switching.isPending,
      onSelect: () => isChecked || switching.mutate({ identity, name: label }),
    };
  });
  return {
    entries:
      items.length > 1
        ? [
            {
              label: t('auth.switch.row'),
              icon: ArrowLeftRight,
              entries: [{ heading: t('auth.switch.title') }, ...items],
            },
          ]
        : [],
    reload: () => void refetch(),
  };
}

/** Asks before running tasks are stopped, because they cannot continue under another identity. */
function useSwitchIdentity() {
  const { auth } = useRpc();
  return useMutation({
    async mutationFn({ identity, name }: { identity: RequestedIdentity; name: string }) {
      const { runningTasks: count } = await auth.getIdentitySwitchTaskImpact.query();
      if (count > 0) {
        const isAgreed = await confirm({
          title: t('auth.switch.confirm.title', { name }),
          text: t('auth.switch.confirm.text', { count }),
          action: t('auth.switch.confirm.action'),
        });
        if (!isAgreed) return;
        await auth.stopIdentitySwitchTasks.mutate();
      }
      await auth.switchIdentity.mutate(identity);
    },
    meta: { showsFailure: true },
    // A switch that succeeds ends this page session, which fails its calls as stale.
    onError: (error) => isIdentityStale(error) || showErrorToast(error, failureTexts),
  });
}
