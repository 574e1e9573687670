import { atom, useAtom } from 'jotai';
import * as z from 'zod/mini';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { ownStoredAtom } from '#renderer/platform/storage/page-storage.ts';

/** What the service must know to find the user's welcome gift. */
interface NewcomerRequest {
  ecommerce: boolean;
  /** Set once the user has linked a shop. */
  shopResult?: boolean;
  /** The request that waits for the shop. */
  requestId?: string;
}

/** The step to the gift at which each identity has closed the card. The next step shows it again. */
export const closedStepOf = ownStoredAtom('closed-welcome-gift', z.string(), '');

const firstRequest: NewcomerRequest = { ecommerce: false };
const currentAtom = atom({ owner: '', request: firstRequest });

/** Returns the request of the signed-in identity, and a function that replaces it. */
export function useNewcomerRequest() {
  const owner = usePageSession().scope.activationId;
  const [current, setCurrent] = useAtom(currentAtom);
  const request = current.owner === owner ? current.request : firstRequest;
  return [request, (next: NewcomerRequest) => setCurrent({ owner, request: next })] as const;
}
