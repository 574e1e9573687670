import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type {
  AwarenessActivityCommitted,
  MemoryChanged,
  SkillSuggested,
} from '#shared/memory/memory-events.ts';

const log = createCategoryLogger('Memory');
const onError = (error: unknown): void => log.error('A memory listener failed', error);

/** Fires before an agent changes memory in a turn, so that background work on the same files can give way. */
export const agentWriteStarting = new Emitter(onError);

/** These events also go to the windows. A listener that fails does not undo what was written. */
export const memoryChanged = new Emitter<MemoryChanged>(onError);
export const awarenessActivityCommitted = new Emitter<AwarenessActivityCommitted>(onError);
export const skillSuggested = new Emitter<SkillSuggested>(onError);
