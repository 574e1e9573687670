import { getReflectionScheduler } from '#main/lib/memory/reflection/reflection.ts';
import { getAwarenessSinkCoordinator } from '#main/lib/memory/review-sink/review-sink.ts';
import { followSinkConfig } from '#main/lib/memory/review-sink/sink-config.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { getChatSessions } from '../chat-sessions.ts';
import { registerTurnAwareness } from './turn-awareness.ts';

/** Gives turns the agent's memory until disposed. */
export function startTurnAwareness(): Dispose {
  const unregister = registerTurnAwareness(getChatSessions().extensions, {
    reflections: getReflectionScheduler(),
    reviews: getAwarenessSinkCoordinator(),
  });
  const stopSinkConfig = followSinkConfig();
  return () => {
    stopSinkConfig();
    unregister();
  };
}
