import { useMutation } from '@tanstack/react-query';
import { toast } from 'sonner';
import { usePageServices } from '#renderer/platform/identity/page-context.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import { describeAuthFailure } from '#shared/auth-failure.ts';
import { useAtomValue } from 'jotai';

export function useSignOut() {
  const language = useAtomValue(languageAtom);
  const { auth } = usePageServices().openRpc;
  return useMutation({
    ...auth.logout.mutationOptions(),
    meta: { showsFailure: true },
    onError: (error) => toast.error(describeAuthFailure(language, readFailureCode(error))),
  });
}
