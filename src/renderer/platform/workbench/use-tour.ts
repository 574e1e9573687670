import { useQuery } from '@tanstack/react-query';
import { useAtom } from 'jotai';
import * as z from 'zod/mini';
import { useRpc } from '../identity/page-context.ts';
import { storedAtom } from '../storage/page-storage.ts';

/** The main process knows it too, for other browsers. It is asked only while this browser does not know. */
const isTourSeenAtom = storedAtom('onboarding-seen', z.boolean(), false);

/**
 * Returns whether the user has finished or skipped the tour of this application, or undefined until that is known. Other
 * dialogs that open by themselves wait for it.
 */
export function useTour(): { isSeen: boolean | undefined; end: () => void } {
  const { settings } = useRpc();
  const [isSeenHere, setIsSeenHere] = useAtom(isTourSeenAtom);
  const { data } = useQuery({ ...settings.isTourSeen.queryOptions(), enabled: !isSeenHere });
  const end = (): void => {
    setIsSeenHere(true);
    // The page remembers it in any case.
    settings.rememberTour.mutate().catch(() => {});
  };
  return { isSeen: isSeenHere || data, end };
}
