import { useEffect, useState } from 'react';
import type { PageSession } from '../identity/page-session.ts';
import { openPrivateStorage } from './private-storage.ts';

/** Opens the storage of what the identity types, and returns whether it has been loaded. */
export function usePrivateStorage(session: PageSession): boolean {
  const [isReady, setIsReady] = useState(false);
  useEffect(() => {
    const opening = openPrivateStorage(session);
    void opening.then(() => setIsReady(true));
    return () => void opening.then((close) => close());
  }, [session]);
  return isReady;
}
