import { randomUUID } from 'node:crypto';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorName } from '#shared/errors.ts';
import type { MemoryTarget } from '#shared/memory/memory-records.ts';

export interface ReflectionRunRecord {
  /** The engine session of the run, if it had one. */
  sdkSessionId?: string;
  reviewId: string;
  target: MemoryTarget;
  status: 'completed' | 'failed';
  startedAt: Date;
}

/** A finished turn, as the session management service lists it. */
export interface FinalTurnReport {
  session: {
    sessionId: string;
    sessionName: string;
    sessionType: 'memory_organization';
    sessionStatus: 'idle';
    createdAt: Date;
    updatedAt: Date;
  };
  turn: {
    sessionId: string;
    turnId: string;
    promptPreview: string;
    status: ReflectionRunRecord['status'];
    startedAt: Date;
    endedAt: Date;
    stopReason?: 'end_turn';
    errorMessage?: 'memory_reflection_failed';
  };
}

type Reporter = (report: FinalTurnReport) => Promise<void>;

const log = createCategoryLogger('Reflection');
let reportFinalTurn: Reporter | undefined;

/** Connects the service that lists the user's sessions on other devices. */
export function connectReflectionReporter(reporter: Reporter): Dispose {
  reportFinalTurn = reporter;
  return () => {
    if (reportFinalTurn === reporter) reportFinalTurn = undefined;
  };
}

/** Reports a finished run. A failed report is logged. */
export async function reportReflectionTask(record: ReflectionRunRecord): Promise<void> {
  if (!reportFinalTurn) return;
  const { sdkSessionId, reviewId, target, status, startedAt } = record;
  const sessionId = sdkSessionId ?? randomUUID();
  const turnId = randomUUID();
  const endedAt = new Date();
  // The service shows this name to the user, in the language of its market.
  const name = target === 'user' ? '自动整理用户偏好' : '自动整理长期记忆';
  log.info('[Reflection] Reporting desktop session data', {
    reviewId,
    sessionId,
    turnId,
    target,
    status,
    hasEngineSession: sdkSessionId !== undefined,
  });
  const report: FinalTurnReport = {
    session: {
      sessionId,
      sessionName: name,
      sessionType: 'memory_organization',
      sessionStatus: 'idle',
      createdAt: startedAt,
      updatedAt: endedAt,
    },
    turn: {
      sessionId,
      turnId,
      promptPreview: name,
      status,
      startedAt,
      endedAt,
      ...(status === 'completed'
        ? { stopReason: 'end_turn' }
        : { errorMessage: 'memory_reflection_failed' }),
    },
  };
  try {
    await reportFinalTurn(report);
  } catch (error) {
    log.warn('Failed to report a reflection', { errorName: errorName(error) });
  }
}
