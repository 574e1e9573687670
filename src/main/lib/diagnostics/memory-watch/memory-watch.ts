import { getHeapStatistics } from 'node:v8';
import { captureLocalIdentityScope, runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { getChatSessions } from '#main/lib/chat-sessions/chat-sessions.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import {
  collectOomResourceSnapshot,
  registerResourceProvider,
} from '#main/lib/observability/resource-snapshot.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const checkIntervalMs = 30_000;
const snapshotIntervalMs = 30 * 60 * 1000;
const highShare = 0.85;

interface Deps {
  /** Returns the used share of the memory that the process may use. */
  readUsedShare?: () => number;
  log?: CategoryLogger;
}

/** Writes to the log what holds the memory when it runs short, for the diagnostic package. */
export function watchMemory({
  readUsedShare = readHeapShare,
  log = createCategoryLogger('Memory'),
}: Deps = {}): Dispose {
  let lastSnapshotAt = -Infinity;
  const timer = setInterval(() => {
    const usedShare = readUsedShare();
    const now = performance.now();
    if (usedShare < highShare || now - lastSnapshotAt < snapshotIntervalMs) return;
    lastSnapshotAt = now;
    log.warn('Memory is running short', collectOomResourceSnapshot('main-heap'));
  }, checkIntervalMs);
  timer.unref();
  const registrations = [
    registerResourceProvider('process', () => process.memoryUsage()),
    registerResourceProvider('sessions', () =>
      runWithChatIdentityScope(captureLocalIdentityScope(), () =>
        getChatSessions().sessions.getDiagnostics(),
      ),
    ),
  ];
  return () => {
    clearInterval(timer);
    disposeAll(registrations);
  };
}

function readHeapShare(): number {
  const { used_heap_size: used, heap_size_limit: limit } = getHeapStatistics();
  return used / limit;
}
