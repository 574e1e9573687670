import { useMutation } from '@tanstack/react-query';
import { toast } from '../design/toast.tsx';
import { usePageServices } from './page-context.ts';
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
