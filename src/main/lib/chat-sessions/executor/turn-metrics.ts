import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import type { ModelCatalogService } from '#main/lib/agent-engines/models/model-catalog-service.ts';
import type { BoundLogger } from '#shared/bound-logger.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

export interface TaskMetricsUsage {
  inputTokens?: number;
  outputTokens?: number;
  cacheCreationInputTokens?: number;
  cacheReadInputTokens?: number;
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
  catalog: Pick<ModelCatalogService, 'getSnapshot'>,
  log: BoundLogger,
): Promise<{ modelId: string; providerName?: string; auditLabel?: string }> {
  try {
    const { models } = await catalog.getSnapshot();
    const presentation = models.find(({ key }) => key === modelId)?.presentation;
    const providerName = presentation?.modelProvider.trim();
    const auditLabel = presentation?.displayName;
    return { modelId, ...(providerName && { providerName }), ...(auditLabel && { auditLabel }) };
  } catch (error) {
    if (error instanceof LocalIdentityError) throw error;
    log.warn('Failed to resolve model context, falling back to model key for tracking', {
      error: errorMessage(error),
    });
    return { modelId };
  }
}
