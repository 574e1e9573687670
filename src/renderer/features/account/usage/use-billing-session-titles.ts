import { useEffect, useRef, useState } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';

/** Returns the titles of billed sessions, and null for those without one. No id is asked for twice. */
export function useBillingSessionTitles(
  sessionIds: readonly string[],
): ReadonlyMap<string, string | null> {
  const rpc = useRpc();
  const [titles, setTitles] = useState<ReadonlyMap<string, string | null>>(new Map());
  const requested = useRef(new Set<string>());
  const wanted = JSON.stringify([...new Set(sessionIds)]);
  useEffect(() => {
    const ids = (JSON.parse(wanted) as string[]).filter((id) => !requested.current.has(id));
    if (ids.length === 0) return;
    for (const id of ids) requested.current.add(id);
    const read = async (): Promise<void> => {
      const { items } = await rpc.auth.getBillingSessionTitles
        .query({ session_ids: ids })
        .catch(() => ({ items: [] }));
      const titleOf = (id: string) => items.find((item) => item.session_id === id)?.title ?? null;
      setTitles((known) => new Map([...known, ...ids.map((id) => [id, titleOf(id)] as const)]));
    };
    void read();
  }, [rpc, wanted]);
  return titles;
}
