import { t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { errorMessage, errorName } from '#shared/errors.ts';
import { type MemoryModels, withMemoryModel } from '../../background-model.ts';
import type { CloudReflectionResult } from '../../cloud-memory-access.ts';
import { cloudReflectionChecks } from '../../reflection/cloud-reflection-trigger.ts';
import {
  buildReflectionPrompt,
  parseReflectionReport,
  reflectionSystemPrompt,
} from '../../reflection/reflection-prompt.ts';
import type { ReflectionStatus } from '../../reflection/reflection-records.ts';
import {
  createPreReflectionSnapshot,
  validatePostReflection,
} from '../../reflection/retention-check.ts';
import type { CloudMemoryService, CloudReflectionRequest } from './cloud-memory-service.ts';
import { CoreDraft } from './core-draft.ts';

interface Deps {
  models: MemoryModels;
  /** Returns "name - description" of each installed skill. */
  listSkills: () => Promise<string[]>;
}

const limits = { maxRounds: 16, maxTokens: 4096, timeoutMs: 5 * 60_000 };

const log = createCategoryLogger('CloudMemory');

/** Lets a model tidy the core in a copy and sends the result in one step, which the service takes whole or not at all. */
export async function runCloudReflection(
  { models, listSkills }: Deps,
  service: CloudMemoryService,
  { reviewId, target, signal }: CloudReflectionRequest,
): Promise<CloudReflectionResult> {
  const startedAt = Date.now();
  const finish = (status: ReflectionStatus, preview = ''): CloudReflectionResult => ({
    status,
    title: t(`memory.reflection.${target}.${status}`),
    preview,
    durationMs: Date.now() - startedAt,
  });
  try {
    const {
      records,
      usage,
      limits: quota,
      datasetId,
      coreETag,
    } = await service.reflectionSnapshot();
    const draft = new CoreDraft(records);
    const [memory, user] = [draft.entriesOf('memory'), draft.entriesOf('user')];
    const query = {
      ...limits,
      purpose: 'memory-reflection',
      systemPrompt: reflectionSystemPrompt,
      prompt: buildReflectionPrompt(
        target,
        memory,
        user,
        usage.memory.used_bytes,
        quota.memory.limit_bytes,
        usage.user.used_bytes,
        quota.user.limit_bytes,
        await listSkills(),
      ),
      signal,
      correlationId: reviewId,
      tools: [draft.createTool(signal)],
    };
    const answer = await withMemoryModel(models, query, async (run) => run?.ask());
    signal?.throwIfAborted();
    if (!answer) return finish('skipped');
    if (answer.hasPendingToolCalls || answer.truncated) {
      throw new Error('The model did not finish');
    }
    const refusal = validatePostReflection(
      createPreReflectionSnapshot([...memory, ...user]),
      draft.entriesOf('memory'),
      draft.entriesOf('user'),
    );
    if (refusal) return finish('rejected', refusal);
    const preview = parseReflectionReport(answer.assistantText)?.summary;
    const changes = draft.changes();
    if (changes.length === 0) {
      cloudReflectionChecks.save(datasetId, coreETag);
      return finish('no_change', preview);
    }
    const { receipt } = await service.commitReflection({ changes, datasetId, coreETag }, reviewId);
    cloudReflectionChecks.save(datasetId, receipt.core_etag);
    return finish('completed', preview);
  } catch (error) {
    if (signal?.aborted) return finish('cancelled');
    log.warn('Failed to tidy the cloud memory', { reviewId, errorName: errorName(error) });
    return finish('error', errorMessage(error));
  }
}
