import type { Dispose } from '#shared/async/disposable.ts';

/** The platform is asked for a sign of life every two minutes. */
const staleThresholdMs = 5 * 60_000;
const checkIntervalMs = 30_000;

interface ZombieDetectorOptions {
  isActive: () => boolean;
  /** Returns the time of the connection's last sign of life. */
  getLastAliveAt: () => number;
  onZombie: (silentMs: number) => void;
  now?: () => number;
  /** Repeats the work and returns how to cancel it. */
  schedule?: (work: () => void, intervalMs: number) => Dispose;
}

/**
 * Finds out that a connection is dead although its socket is still open, for example after the computer slept.
 * Repeats the alarm once per threshold while the silence lasts.
 */
export function startWsZombieDetector({
  isActive,
  getLastAliveAt,
  onZombie,
  now = Date.now,
  schedule = repeat,
}: ZombieDetectorOptions): { stop: Dispose } {
  let isStopped = false;
  let lastAlarmAt = -Infinity;
  const cancel = schedule(() => {
    if (isStopped || !isActive()) return;
    const time = now();
    const silentMs = time - getLastAliveAt();
    if (silentMs < staleThresholdMs || time - lastAlarmAt < staleThresholdMs) return;
    lastAlarmAt = time;
    onZombie(silentMs);
  }, checkIntervalMs);
  return {
    stop() {
      if (isStopped) return;
      isStopped = true;
      cancel();
    },
  };
}

function repeat(work: () => void, intervalMs: number): Dispose {
  const timer = setInterval(work, intervalMs);
  timer.unref();
  return () => clearInterval(timer);
}
