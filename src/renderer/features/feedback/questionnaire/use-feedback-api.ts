import { use, useMemo } from 'react';
import { PageSessionContext } from '#renderer/platform/identity/page-context.ts';
import { CodedError } from '#shared/errors.ts';
import type { FeedbackApi } from './invitation.ts';

/** Returns a client of the feedback service. It refuses to answer once another account is signed in. */
export function useFeedbackApi(): FeedbackApi {
  const session = use(PageSessionContext);
  return useMemo(
    () => async (request, signal) => {
      const check = (): void => {
        signal?.throwIfAborted();
        if (session?.isCurrent()) return;
        const message = 'Feedback identity is unavailable';
        throw new CodedError('IDENTITY_REQUIRED', { message });
      };
      check();
      const answer = await session!.rpc.feedbackApi.request.mutate(request, { signal });
      check();
      return answer;
    },
    [session],
  );
}
