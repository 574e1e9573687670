import { useMutation } from '@tanstack/react-query';
import { confirm } from '../design/confirm.tsx';
import { toast } from '../design/toast.tsx';
import { usePageServices, useRpc } from '../identity/page-context.ts';
import { t } from '../locale/t.ts';
import { readFailureCode } from '../rpc/error-classifiers.ts';
import { describeAuthFailure } from '#shared/auth-failure.ts';

export function useSignOut() {
  const { auth } = usePageServices().openRpc;
  return useMutation({
    ...auth.logout.mutationOptions(),
    meta: { showsFailure: true },
    onError: (error) => toast.error(describeAuthFailure(t, readFailureCode(error))),
  });
}

/** Signs out of a working session. Asks first if that stops running tasks. */
export function useSignOutFromWork() {
  const { auth } = useRpc();
  const signOut = useSignOut();
  return useMutation({
    async mutationFn() {
      // A failure to count the tasks must not keep anybody signed in.
      const impact = await auth.getIdentitySwitchTaskImpact.query().catch(() => undefined);
      const count = impact?.runningTasks ?? 0;
      const question = {
        title: t('auth.signOut.confirm.title'),
        text: t('auth.signOut.confirm.text', { count }),
        action: t('auth.signOut.confirm.action'),
      };
      if (count === 0 || (await confirm(question))) await signOut.mutateAsync();
    },
    meta: { showsFailure: true },
  });
}
