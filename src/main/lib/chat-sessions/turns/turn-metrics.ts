import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import type { ModelCatalogService } from '#main/lib/agent-engines/models/model-catalog-service.ts';
import type { BoundLogger } from '#shared/bound-logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { ModelExecutionHarness } from '#shared/models/session-route.ts';
import type { LaunchKind } from '../environment/turn-prepare.ts';

export interface TaskMetricsUsage {
  inputTokens?: number;
  outputTokens?: number;
  cacheCreationInputTokens?: number;
  cacheReadInputTokens?: number;
}

/** What is known about a turn's run so far, for its log lines. Times are in epoch milliseconds. */
export interface TurnTrace {
  harness?: ModelExecutionHarness;
  modelKey?: string;
  /** Absent during the first attempt. */
  attempt?: 'compaction-retry';
  launchKind?: LaunchKind;
  submittedAt?: number;
  firstEventAt?: number;
  firstOutputAt?: number;
}

/** Reads the token counts of a result message. A count that is not a finite number is 0. */
export function extractTaskMetricsUsage({ usage }: { usage?: unknown }): TaskMetricsUsage {
  if (!isRecord(usage)) return {};
  const count = (value: unknown): number => (Number.isFinite(value) ? Number(value) : 0);
  return {
    inputTokens: count(usage.input_tokens),
    outputTokens: count(usage.output_tokens),
    cacheCreationInputTokens: count(usage.cache_creation_input_tokens),
    cacheReadInputTokens: count(usage.cache_read_input_tokens),
  };
}

/** Describes a model for logs and tracking. Falls back to the key alone if the catalogue cannot be read. */
export async function resolveModelContext(
  modelId: string,
  catalog: Pick<ModelCatalogService, 'listModels'>,
  log: BoundLogger,
): Promise<{ modelId: string; providerName?: string; auditLabel?: string }> {
  try {
    const { models, customModels } = await catalog.listModels();
    const builtIn = models.find(({ key }) => key === modelId);
    const custom = customModels.find(({ key }) => key === modelId);
    const providerName = (builtIn?.modelProvider ?? custom?.provider)?.trim();
    const auditLabel = (builtIn ?? custom)?.displayName;
    return { modelId, ...(providerName && { providerName }), ...(auditLabel && { auditLabel }) };
  } catch (error) {
    if (error instanceof LocalIdentityError) throw error;
    log.warn('Failed to resolve model context, falling back to model key for tracking', {
      error: errorMessage(error),
    });
    return { modelId };
  }
}
