import { useMemo } from 'react';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import { useIdentityReading } from '../identity/page-context.ts';

/** Returns the signed-in account in the form in which the space service takes it. */
export function useSpaceScope(): SpaceScope {
  const reading = useIdentityReading();
  const account = reading.kind === 'known' ? reading.account : undefined;
  const userId = account?.userId ?? '';
  const orgId = account?.orgId ?? '';
  return useMemo(() => ({ userId, orgId }), [userId, orgId]);
}
