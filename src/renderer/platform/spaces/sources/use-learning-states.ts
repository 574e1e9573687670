import { useEffect, useEffectEvent, useMemo, useState } from 'react';
import { delay } from '#shared/async/abort.ts';
import type { DriveEntry } from '#shared/spaces/drive.ts';
import type { SpaceDriveContext } from '#shared/spaces/route-request.ts';
import { useSpaceApiClient } from '../use-space-request.ts';
import { type LearningRecords, refreshSpaceFileLearningStates } from './learning-states.ts';

/** The states are asked for again after this time, as far as they are due. */
const intervalMs = 5000;

/** Follows how far the space has learned the documents of connected sources, by the ids of their entries. */
export function useLearningStates(
  { scope, spaceId }: SpaceDriveContext,
  entries: readonly DriveEntry[],
): LearningRecords {
  const client = useSpaceApiClient();
  const [records, setRecords] = useState<LearningRecords>({});
  const references = useMemo(() => entries.filter(({ type }) => type === 'reference'), [entries]);
  const refresh = useEffectEvent((previous: LearningRecords, signal: AbortSignal) => {
    const bindings = references.map(({ id, version }) => [id, { bindingId: id, version }]);
    const wanted = Object.fromEntries(bindings);
    return refreshSpaceFileLearningStates(client, scope, spaceId, wanted, previous, signal);
  });
  useEffect(() => {
    if (references.length === 0) return undefined;
    const controller = new AbortController();
    const { signal } = controller;
    const follow = async (): Promise<void> => {
      let known: LearningRecords = {};
      for (;;) {
        // A failed request is repeated with the next one.
        known = await refresh(known, signal).catch(() => known);
        setRecords(known);
        const isSettled = Object.values(known).every(
          ({ nextCheckAt }) => nextCheckAt === undefined,
        );
        if (isSettled && Object.keys(known).length > 0) return;
        await delay(intervalMs, signal);
      }
    };
    follow().catch(() => {});
    return () => controller.abort();
  }, [references]);
  return records;
}
