import { requireChatIdentityScope } from '#main/auth/identity/scope.ts';
import { t } from '#main/lib/desktop/language.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { cutText } from '#shared/cut-text.ts';
import { errorMessage, errorName } from '#shared/errors.ts';
import type { MemoryTarget } from '#shared/memory/memory-records.ts';
import {
  isAwarenessEffectivelyEnabled,
  readAwarenessSettingsSnapshot,
} from '../awareness-settings.ts';
import { type MemoryModels, withMemoryModel } from '../background-model.ts';
import { getCloudMemoryAccess } from '../cloud-memory-access.ts';
import { awarenessActivityCommitted } from '../memory-events.ts';
import { type AwarenessMutationLease, awarenessMutationJobLock } from '../mutation-lock.ts';
import { insertNudgeLogs } from '../nudges/nudge-log.ts';
import { DEFAULT_AGENT_NAME } from '../store/awareness-paths.ts';
import { MemoryStore } from '../store/memory-store.ts';
import {
  isCloudReflectionEnabled,
  runningCloudReflections,
  shouldRunCloudReflection,
} from './cloud-reflection-trigger.ts';
import { createRecordedTool, type RecordedCall } from './recorded-tool.ts';
import {
  applyReflectionCalls,
  type ReflectionToolCall,
  summarizeReflectionActions,
  toReflectionToolCalls,
} from './reflection-actions.ts';
import {
  type CoreEntries,
  createBackup,
  recoverFromBackups,
  undoReflection,
} from '../store/reflection-backup.ts';
import {
  buildReflectionPrompt,
  parseReflectionReport,
  reflectionSystemPrompt,
} from './reflection-prompt.ts';
import {
  MEMORY_REFLECTION_MAX_INTERVAL_MS,
  MEMORY_REFLECTION_MIN_INTERVAL_MS,
  MEMORY_REFLECTION_USAGE_THRESHOLD,
  type ReflectionDecision,
  type ReflectionRequest,
  type ReflectionResult,
  type ReflectionStatus,
} from './reflection-records.ts';
import {
  isReflectionMarkedRunning,
  markReflectionRunning,
  readReflectionState,
  saveReflection,
} from './reflection-state.ts';
import { createPreReflectionSnapshot, validatePostReflection } from './retention-check.ts';
import type { ReflectionRetryWindow } from './retry-window.ts';
import { reportReflectionTask } from './session-report.ts';

interface Deps {
  models: MemoryModels;
  /** Returns "name - description" of each installed skill. */
  listSkills: () => Promise<string[]>;
  retryWindow: Pick<
    ReflectionRetryWindow,
    'checkReflectionRetryAllowed' | 'recordReflectionFailure'
  >;
}

interface Outcome {
  status: ReflectionStatus;
  preview: string;
}

const targets: readonly MemoryTarget[] = ['memory', 'user'];
const maxRounds = 16;
const maxOutputTokens = 4096;
const timeoutMs = 5 * 60_000;
const previewLength = 200;

const log = createCategoryLogger('Reflection');

/** Lets a model merge, move and remove entries of the agent's long-term memory. */
export class MemoryReflectionTask {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Returns the target that is due, if any. */
  async shouldRun(now = Date.now()): Promise<ReflectionDecision | null> {
    if (!isAwarenessEffectivelyEnabled()) return null;
    const cloud = getCloudMemoryAccess();
    const service = cloud.getService(DEFAULT_AGENT_NAME);
    const isLocal = !service && !cloud.isCloudAccount();
    if (isLocal) {
      // A reflection that the user has asked for may be running right now.
      await awarenessMutationJobLock.runExclusive(DEFAULT_AGENT_NAME, recoverInterruptedReflection);
    }
    if (readAwarenessSettingsSnapshot().memoryMaintenanceMode === 'manual') {
      log.debug('[Reflection:memory] Skipped: manual maintenance mode');
      return null;
    }
    if (!isLocal) {
      return service && isCloudReflectionEnabled() ? shouldRunCloudReflection(service) : null;
    }
    const store = MemoryStore.getInstance();
    await store.loadFromDisk();
    for (const target of targets) {
      const { elapsedMs, hasChanged } = readReflectionState(target, store.getEntries(target), now);
      if (elapsedMs < MEMORY_REFLECTION_MIN_INTERVAL_MS) continue;
      if (!hasChanged) {
        log.debug('[Reflection:memory] File unchanged, skipping', { target });
        continue;
      }
      if (elapsedMs >= MEMORY_REFLECTION_MAX_INTERVAL_MS) {
        return { target, triggerReason: 'interval' };
      }
      const limit = store.getByteLimit(target);
      if (limit > 0 && store.getByteCount(target) / limit > MEMORY_REFLECTION_USAGE_THRESHOLD) {
        return { target, triggerReason: 'threshold' };
      }
    }
    return null;
  }

  /** Tidies the target. Everything that a cancelled, failed or careless run has changed is undone. */
  async run(request: ReflectionRequest): Promise<ReflectionResult> {
    const cloud = getCloudMemoryAccess();
    const service = cloud.getService(DEFAULT_AGENT_NAME);
    if (!service && !cloud.isCloudAccount()) {
      return awarenessMutationJobLock.runExclusive(DEFAULT_AGENT_NAME, (mutationLease) =>
        this.#runExclusive({ ...request, mutationLease }),
      );
    }
    if (!isCloudReflectionEnabled()) throw new Error('Cloud memory reflection is not enabled');
    if (!service) throw new Error('Cloud memory unavailable');
    const { reviewId, signal, isAutomatic } = request;
    const { target } = request.decision;
    const { retryWindow } = this.#deps;
    // The account stands for the model, because the cloud memory chooses that itself.
    const cloudRoute = `cloud-memory:${requireChatIdentityScope().identityKey}`;
    if (isAutomatic && !retryWindow.checkReflectionRetryAllowed(cloudRoute).allowed) {
      return { status: 'skipped', title: '', preview: '', durationMs: 0 };
    }
    const startedAt = new Date();
    runningCloudReflections.add(service);
    try {
      const result = await service.runReflection({ reviewId, target, signal });
      if (isAutomatic && hasFailed(result)) retryWindow.recordReflectionFailure(cloudRoute);
      recordRun(request, startedAt, result);
      return result;
    } finally {
      runningCloudReflections.delete(service);
    }
  }

  async #runExclusive(
    request: ReflectionRequest & { mutationLease: AwarenessMutationLease },
  ): Promise<ReflectionResult> {
    const { reviewId, decision } = request;
    const { target } = decision;
    const startedAt = new Date();
    const { status, preview } = await this.#reflect(request);
    const durationMs = Date.now() - startedAt.getTime();
    const title = t(`memory.reflection.${target}.${status}`);
    log.info('[Reflection:memory] Finished', { reviewId, ...decision, status, durationMs });
    const result = { status, title, preview, durationMs };
    recordRun(request, startedAt, result);
    return result;
  }

  async #reflect({
    reviewId,
    decision: { target },
    signal,
    isAutomatic,
    mutationLease,
  }: ReflectionRequest & { mutationLease: AwarenessMutationLease }): Promise<Outcome> {
    if (signal.aborted) return { status: 'cancelled', preview: '' };
    await recoverInterruptedReflection();
    const store = MemoryStore.getInstance();
    await store.loadFromDisk();
    const before = readCore(store);
    const calls: RecordedCall[] = [];
    const { tool, whenIdle } = createRecordedTool({ reviewId, mutationLease, signal }, calls);
    const query = {
      purpose: 'memory-reflection',
      systemPrompt: reflectionSystemPrompt,
      prompt: buildReflectionPrompt(
        target,
        before.memory,
        before.user,
        store.getByteCount('memory'),
        store.getByteLimit('memory'),
        store.getByteCount('user'),
        store.getByteLimit('user'),
        await this.#deps.listSkills(),
      ),
      maxTokens: maxOutputTokens,
      maxRounds,
      timeoutMs,
      signal,
      correlationId: reviewId,
      tools: [tool],
    };
    let routeFingerprint: string | undefined;
    try {
      const { retryWindow } = this.#deps;
      return await withMemoryModel(this.#deps.models, query, async (run) => {
        if (!run) return { status: 'skipped', preview: '' };
        ({ routeFingerprint } = run);
        const isBlocked =
          isAutomatic && !retryWindow.checkReflectionRetryAllowed(routeFingerprint).allowed;
        if (isBlocked) return { status: 'skipped', preview: '' };
        for (const each of targets) await createBackup(DEFAULT_AGENT_NAME, each);
        markReflectionRunning(true);
        const { assistantText, hasPendingToolCalls, truncated } = await run.ask();
        signal.throwIfAborted();
        if (hasPendingToolCalls || truncated) throw new Error('The model did not finish');
        const outcome = await this.#accept(target, before, calls, assistantText);
        markReflectionRunning(false);
        return outcome;
      });
    } catch (error) {
      await whenIdle();
      // If this fails too, the files are repaired from their backups later.
      await undo(before, toReflectionToolCalls(calls));
      markReflectionRunning(false);
      if (signal.aborted) return { status: 'cancelled', preview: '' };
      log.warn('[Reflection:memory] Failed', { reviewId, errorName: errorName(error) });
      if (isAutomatic && routeFingerprint) {
        this.#deps.retryWindow.recordReflectionFailure(routeFingerprint);
      }
      const isRejected = error instanceof ReflectionRejectedError;
      return { status: isRejected ? 'rejected' : 'error', preview: errorMessage(error) };
    }
  }

  async #accept(
    target: MemoryTarget,
    before: CoreEntries,
    recorded: readonly RecordedCall[],
    answer: string,
  ): Promise<Outcome> {
    const store = MemoryStore.getInstance();
    await store.loadFromDisk();
    const after = readCore(store);
    const refusal = validatePostReflection(
      createPreReflectionSnapshot([...before.memory, ...before.user]),
      after.memory,
      after.user,
    );
    if (refusal) throw new ReflectionRejectedError(refusal);
    saveReflection(target, after[target]);
    const calls = toReflectionToolCalls(recorded);
    const summary = summarizeReflectionActions(calls);
    log.info('[Reflection:memory] Actions', { ...summary });
    const isChanged = calls.some(({ success }) => success);
    const preview = parseReflectionReport(answer)?.summary ?? '';
    return { status: isChanged ? 'completed' : 'no_change', preview };
  }
}

/** The model dropped too much of what was remembered. */
class ReflectionRejectedError extends Error {}

/** Repairs the files if the application or the identity ended in the middle of a reflection. */
async function recoverInterruptedReflection(): Promise<void> {
  if (!isReflectionMarkedRunning()) return;
  await recoverFromBackups(DEFAULT_AGENT_NAME);
  markReflectionRunning(false);
}

async function undo(before: CoreEntries, calls: readonly ReflectionToolCall[]): Promise<void> {
  if (!calls.some(({ success }) => success)) return;
  await undoReflection(DEFAULT_AGENT_NAME, before, applyReflectionCalls(before, calls));
  log.info('[Reflection:memory] Changes undone', { calls: calls.length });
}

function readCore(store: MemoryStore): CoreEntries {
  return { memory: [...store.getEntries('memory')], user: [...store.getEntries('user')] };
}

function hasFailed({ status }: ReflectionResult): boolean {
  return status === 'error' || status === 'rejected';
}

/** Adds a run to the journal and reports it, unless it had to give way before it came to a result. */
function recordRun(
  { reviewId, decision: { target } }: ReflectionRequest,
  startedAt: Date,
  result: ReflectionResult,
): void {
  const { status, title, preview, durationMs } = result;
  if (status === 'skipped' || status === 'cancelled') return;
  const type = `reflection_memory_${status}`;
  insertNudgeLog(reviewId, target, type, title, cutText(preview, previewLength), durationMs);
  const reported = hasFailed(result) ? 'failed' : 'completed';
  void reportReflectionTask({ reviewId, target, status: reported, startedAt });
}

/** Adds a run to the journal. It never throws. */
function insertNudgeLog(
  reviewId: string,
  awarenessTarget: MemoryTarget,
  type: string,
  title: string,
  preview: string,
  durationMs: number,
): void {
  const isError = type.endsWith('_error');
  insertNudgeLogs([
    {
      type,
      reviewType: 'reflection',
      title,
      preview,
      awarenessTarget,
      subChatId: null,
      reviewId,
      durationMs,
      isError,
      errorMessage: isError ? preview : null,
    },
  ]);
  awarenessActivityCommitted.emit({ type });
}
