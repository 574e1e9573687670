import { useCallback, useEffect, useRef } from 'react';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import type { SpaceSourceApi } from './source-records.ts';

/** Returns a function that opens the page where the user connects a source. It ends with the account or component. */
export function useSourceMarket(api: Pick<SpaceSourceApi, 'marketUrl'>, scope: SpaceScope) {
  const { userId, orgId } = scope;
  const controller = useRef<AbortController>(undefined);
  useEffect(() => {
    const current = new AbortController();
    controller.current = current;
    return () => current.abort();
  }, [api, userId, orgId]);
  return useCallback(async (): Promise<{ signal: AbortSignal }> => {
    const { signal } = controller.current!;
    try {
      const address = await api.marketUrl({ userId, orgId }, signal);
      signal.throwIfAborted();
      await getDesktopApi().openExternal?.(address);
      return { signal };
    } catch (error) {
      // The caller must not report a failure that nobody waits for.
      signal.throwIfAborted();
      throw error;
    }
  }, [api, userId, orgId]);
}
