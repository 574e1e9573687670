import { getUtilityModelClient } from '#main/lib/agent-engines/engines.ts';
import { getSkillService } from '#main/lib/extensions/skill-management/skill-service.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { CodedError, errorMessage } from '#shared/errors.ts';
import type { ReflectionRunResult } from '#shared/memory/awareness-records.ts';
import type { MemoryTarget } from '#shared/memory/memory-records.ts';
import { isAwarenessEffectivelyEnabled } from '../awareness-settings.ts';
import { MemoryReflectionTask } from './memory-reflection-task.ts';
import { ReflectionScheduler } from './reflection-scheduler.ts';
import { ReflectionRetryWindow } from './retry-window.ts';

const log = createCategoryLogger('Reflection');
let reflectionScheduler: ReflectionScheduler | undefined;

export function getReflectionScheduler(): ReflectionScheduler {
  reflectionScheduler ??= new ReflectionScheduler({ log });
  return reflectionScheduler;
}

/** Tidies the memory in the background until disposed. */
export function initReflection(): AsyncDispose {
  const scheduler = getReflectionScheduler();
  const unregister = scheduler.register(
    new MemoryReflectionTask({
      models: getUtilityModelClient(),
      listSkills: listSkillSummaries,
      retryWindow: new ReflectionRetryWindow(),
    }),
  );
  const stop = scheduler.start();
  return async () => {
    await stop();
    unregister();
  };
}

/** Tidies both memory files at the user's request. */
export async function runReflection(): Promise<ReflectionRunResult> {
  if (!isAwarenessEffectivelyEnabled()) throw new CodedError('AWARENESS_DISABLED');
  const run = async (target: MemoryTarget) => {
    const { status } = await getReflectionScheduler().runNow({ target, triggerReason: 'interval' });
    return { status };
  };
  try {
    return { success: true, memoryResult: await run('memory'), userResult: await run('user') };
  } catch (error) {
    log.warn('A requested reflection failed', { error: errorMessage(error) });
    return { success: false, error: errorMessage(error) };
  }
}

export async function listSkillSummaries(): Promise<string[]> {
  const skills = await getSkillService().list();
  return skills.map(({ name, description }) => `${name} - ${description}`);
}
