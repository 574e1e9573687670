import { runAuxiliaryQuery } from '#main/lib/agent-engines/auxiliary/auxiliary-work.ts';
import type {
  AuxiliaryAnswer,
  AuxiliaryQuery,
} from '#main/lib/agent-engines/model-gateway/utility-query.ts';
import type { UtilityModelClient } from '#main/lib/agent-engines/model-gateway/utility-model-client.ts';
import { canonicalJsonDigest } from '#main/lib/system/digest.ts';
import { practiceModelId } from '#shared/agent-services.ts';
import { runAwarenessModel } from './model-runs.ts';

export type MemoryModels = Pick<UtilityModelClient, 'query' | 'resolveRouteLease'>;

interface MemoryQuery extends Omit<AuxiliaryQuery, 'level' | 'owner'> {
  correlationId: string;
}

/** A model that background work on the memory may ask. */
export interface MemoryModelRun {
  /** Identifies the model, so that failures of another one do not count. */
  routeFingerprint: string;
  ask(): Promise<AuxiliaryAnswer>;
}

/**
 * Runs background work with the account's auxiliary model, until the identity changes. `work` gets undefined if only
 * the practice model is there, whose answers must never become memory.
 */
export function withMemoryModel<Result>(
  models: MemoryModels,
  query: MemoryQuery,
  work: (run: MemoryModelRun | undefined) => Promise<Result>,
): Promise<Result> {
  return runAwarenessModel((identitySignal) =>
    runAuxiliaryQuery(async ({ signal: shutdownSignal }, scope) => {
      const signals = [identitySignal, shutdownSignal, ...(query.signal ? [query.signal] : [])];
      const request: AuxiliaryQuery = {
        ...query,
        level: 'standard',
        // Each session has a key of its own at the services.
        owner: { scope, sessionId: query.subChatId ?? query.purpose },
        signal: AbortSignal.any(signals),
      };
      const { route } = await models.resolveRouteLease(request);
      if (route.modelId === practiceModelId) return work(undefined);
      const { modelId, apiProtocol, catalogScopeId } = route;
      return work({
        routeFingerprint: canonicalJsonDigest([modelId, apiProtocol, catalogScopeId]),
        ask: () => models.query(request),
      });
    }),
  );
}
