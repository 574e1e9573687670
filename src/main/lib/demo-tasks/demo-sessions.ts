import { randomUUID } from 'node:crypto';
import { notifyManagedConversationChanged } from '#main/lib/data/chats/core/conversation-changes.ts';
import { demoReceiptKey } from '#main/lib/data/chats/core/chat-fields.ts';
import {
  findCallerNamespace,
  getChatRow,
  getSubChatById,
} from '#main/lib/data/chats/read-chats.ts';
import { getAllMessagesBySubChat } from '#main/lib/data/messages/message-lookups.ts';
import type { StoredMessage } from '#main/lib/data/messages/stored-message.ts';
import { assertSubChatIdentityAccess, identityTransaction } from '#main/lib/data/ownership.ts';
import { readStoredSetting, writeStoredSetting } from '#main/lib/data/settings/settings.ts';
import {
  type DemoReplayState,
  type DemoSessionChoice,
  type DemoSessionReceipt,
  demoSessionReceiptSchema,
  type DemoSessionTarget,
  type ProbeExecution,
} from './receipt.ts';

type Outcome = NonNullable<ProbeExecution['outcome']>;
type Replayed = DemoSessionReceipt & { replay: DemoReplayState };

/** What a replay shows. */
interface ReplaySnapshot {
  chatId: string;
  sessionId: string | null;
  ext: string | null;
  worktreePath: string | null;
  deletedAt: Date | null;
  history: readonly StoredMessage[];
}

export interface ReplayInput {
  target: DemoSessionTarget;
  instanceId: string;
  snapshot: ReplaySnapshot;
}

const firstRetryMs = 30_000;
const longestRetryMs = 6 * 60 * 60_000;

/** Returns whether a failed probe may run again now. The pause doubles with each attempt. */
export function canRetryDemoSessionProbe(
  { probeStatus, probeAttemptCount = 0, probeFailedAt = 0 }: DemoReplayState,
  now = Date.now(),
): boolean {
  if (probeStatus !== 'failed') return false;
  const pause = Math.min(firstRetryMs * 2 ** Math.max(0, probeAttemptCount - 1), longestRetryMs);
  // After the clock was set back, the user need not wait until it has caught up.
  return Math.abs(now - probeFailedAt) >= pause;
}

/**
 * Returns whether a probe has nothing left to do: it runs, it has succeeded, or it has failed and must not run again
 * yet.
 */
function isProbeSettled(replay: DemoReplayState): boolean {
  const { probeExecution, probeStatus } = replay;
  if (canRetryDemoSessionProbe(replay)) return !!probeExecution && !probeExecution.outcome;
  return probeExecution !== undefined || probeStatus === 'succeeded' || probeStatus === 'failed';
}

/**
 * Keeps what was imported for a promotion. `assertCurrent` throws once the promotion or the identity has changed; nothing
 * is written then.
 */
export class DemoSessionRepository {
  /** Returns nothing once the user has deleted an example that they have not watched, so that they can choose another. */
  read(key: string): DemoSessionReceipt | undefined {
    const receipt = this.#readStored(key);
    const target = receipt?.replay?.status === 'pending' && findTarget(receipt);
    return target && isDeleted(target) ? undefined : receipt;
  }

  #readStored(key: string): DemoSessionReceipt | undefined {
    const stored = readStoredSetting(key);
    return stored === undefined ? undefined : demoSessionReceiptSchema.parse(stored);
  }

  /** Stores the receipt of an import, unless there is one. */
  importBatch(
    key: string,
    choice: DemoSessionChoice,
    assertCurrent: () => void,
    targets: DemoSessionTarget[],
  ): { receipt: DemoSessionReceipt; isNew: boolean } {
    return identityTransaction(() => {
      assertCurrent();
      const known = this.read(key);
      if (known) return { receipt: known, isNew: false };
      // The earlier example may come back from the trash.
      for (const { chatId } of this.#readStored(key)?.targets ?? []) {
        demoReceiptKey.write(chatId, undefined);
      }
      const replay: DemoReplayState = { instanceId: randomUUID(), status: 'pending' };
      const receipt = { choice, targets, replay };
      writeStoredSetting(key, receipt);
      for (const { chatId } of targets) demoReceiptKey.write(chatId, key);
      return { receipt, isNew: true };
    });
  }

  /** Changes the state of one replay. Throws if another one has taken its place. */
  updateReplay(
    key: string,
    instanceId: string,
    assertCurrent: () => void,
    change: (replay: DemoReplayState) => DemoReplayState,
  ): Replayed {
    return identityTransaction(() => {
      assertCurrent();
      const receipt = this.read(key);
      if (receipt?.replay?.instanceId !== instanceId)
        throw new Error('Promotion replay is missing');
      const replay = change(receipt.replay);
      const next = { ...receipt, replay };
      if (replay !== receipt.replay) writeStoredSetting(key, next);
      return next;
    });
  }

  /** Stores a new attempt, unless the last one still counts. */
  prepareProbeExecution(
    key: string,
    instanceId: string,
    execution: ProbeExecution,
    assertCurrent: () => void,
  ): { receipt: Replayed; isNew: boolean } {
    let isNew = false;
    const receipt = this.updateReplay(key, instanceId, assertCurrent, (replay) => {
      if (isProbeSettled(replay)) return replay;
      isNew = true;
      const { probeExecution: last, previousProbeExecutions = [], probeAttemptCount = 0 } = replay;
      return {
        ...replay,
        probeStatus: 'pending',
        probeExecution: execution,
        previousProbeExecutions: last
          ? [...previousProbeExecutions, last]
          : previousProbeExecutions,
        probeAttemptCount: probeAttemptCount + 1,
      };
    });
    return { receipt, isNew };
  }

  /** Stores how the current attempt has ended. The first outcome counts. */
  finishProbeExecution(
    key: string,
    instanceId: string,
    outcome: Outcome,
    assertCurrent: () => void,
    sessionId?: string,
  ): Replayed {
    return this.updateReplay(key, instanceId, assertCurrent, (replay) => {
      const { probeExecution: execution } = replay;
      if (!execution) throw new Error('Promotion probe execution is missing');
      if (sessionId !== undefined && sessionId !== execution.sessionId) {
        throw new Error('Promotion probe execution changed');
      }
      if (execution.outcome) return replay;
      const { status, endedAt } = outcome;
      if (endedAt < execution.startedAt) throw new Error('Promotion probe end precedes its start');
      const probeExecution = { ...execution, outcome };
      return status === 'completed'
        ? { ...replay, probeExecution, probeStatus: 'succeeded' }
        : { ...replay, probeExecution, probeStatus: 'failed', probeFailedAt: endedAt };
    });
  }

  /** Remembers that the promotion service knows the outcome of an attempt, by default of the current one. */
  confirmProbeReported(
    key: string,
    instanceId: string,
    assertCurrent: () => void,
    sessionId?: string,
  ): Replayed {
    return this.updateReplay(key, instanceId, assertCurrent, (replay) => {
      const { probeExecution, previousProbeExecutions = [] } = replay;
      const reportedId = sessionId ?? probeExecution?.sessionId;
      const isReported = (one: ProbeExecution): boolean => one.sessionId === reportedId;
      const reported = [...previousProbeExecutions, probeExecution].filter(
        (one) => one !== undefined && isReported(one),
      );
      if (reported.length === 0 || reported.some((one) => !one?.outcome)) {
        throw new Error('Promotion probe outcome is missing');
      }
      const mark = (one: ProbeExecution): ProbeExecution =>
        isReported(one) ? { ...one, reported: true } : one;
      return {
        ...replay,
        probeExecution: probeExecution && mark(probeExecution),
        previousProbeExecutions: previousProbeExecutions.map(mark),
      };
    });
  }

  /** Stores the status of a probe that ran without an execution of its own. A final status stays. */
  recordReplayProbe(
    key: string,
    instanceId: string,
    probeStatus: NonNullable<DemoReplayState['probeStatus']>,
    assertCurrent: () => void,
    now = Date.now(),
  ): Replayed {
    return this.updateReplay(key, instanceId, assertCurrent, (replay) => {
      if (replay.probeStatus === 'succeeded' || replay.probeStatus === 'failed') return replay;
      return { ...replay, probeStatus, ...(probeStatus === 'failed' && { probeFailedAt: now }) };
    });
  }

  /** Remembers that the user has watched the replay. */
  completeReplay(key: string, instanceId: string, assertCurrent: () => void): Replayed {
    return this.updateReplay(key, instanceId, assertCurrent, (replay) => {
      if (replay.status === 'completed') return replay;
      const { targets, choice } = this.read(key)!;
      const isThere =
        choice.cases.some(({ id }) => id === choice.selectedCaseId) &&
        findTarget({ targets, choice });
      if (!isThere) throw new Error('Promotion replay content is missing');
      for (const { chatId } of targets) demoReceiptKey.write(chatId, undefined);
      return { ...replay, status: 'completed' };
    });
  }

  /** Returns the app mode's namespace of the replayed task. */
  readProbeSessionNamespace(chatId: string, subChatId: string, assertCurrent: () => void): string {
    assertCurrent();
    const namespace = findCallerNamespace({ chatId, subChatId });
    if (namespace === undefined) throw new Error('Promotion replay target is missing');
    return namespace;
  }

  readReplayInput(key: string, assertCurrent: () => void): ReplayInput {
    assertCurrent();
    const receipt = this.read(key);
    const target = receipt && findTarget(receipt);
    if (!receipt?.replay || !target) throw new Error('Promotion replay is missing');
    const snapshot = this.readReplaySnapshot(target, assertCurrent);
    return { target, instanceId: receipt.replay.instanceId, snapshot };
  }

  readReplaySnapshot(
    { chatId, subChatId }: Pick<DemoSessionTarget, 'chatId' | 'subChatId'>,
    assertCurrent: () => void,
  ): ReplaySnapshot {
    assertCurrent();
    assertSubChatIdentityAccess(subChatId, undefined, chatId);
    const row = getSubChatById(subChatId);
    if (row?.chatId !== chatId || row.chat.deletedAt) {
      throw new Error('Promotion replay target is missing');
    }
    const history = getAllMessagesBySubChat(subChatId);
    if (history.length === 0) throw new Error('Promotion replay history is missing');
    const { sessionId, ext, chat } = row;
    const { worktreePath, deletedAt } = chat;
    return { chatId, sessionId, ext, worktreePath, deletedAt, history };
  }
}

/** Returns whether the task is gone or in the trash. */
export function isDeleted({ chatId }: DemoSessionTarget): boolean {
  return getChatRow(chatId)?.deletedAt !== null;
}

/** Returns the task of the case that the user has chosen. */
export function findTarget({
  choice,
  targets,
}: Pick<DemoSessionReceipt, 'choice' | 'targets'>): DemoSessionTarget | undefined {
  return targets.find(({ caseId }) => caseId === choice.selectedCaseId);
}

export const demoSessions = new DemoSessionRepository();

/** Stores the receipt of an import, once for each key, and announces its tasks. */
export async function importDemoSessions(
  key: string,
  choice: DemoSessionChoice,
  assertCurrent: () => void,
  targets: DemoSessionTarget[],
): Promise<DemoSessionReceipt> {
  const known = demoSessions.read(key);
  if (known) return known;
  assertCurrent();
  const { receipt, isNew } = demoSessions.importBatch(key, choice, assertCurrent, targets);
  if (isNew) {
    for (const { chatId, subChatId } of targets) {
      notifyManagedConversationChanged(chatId, 'updated', subChatId);
    }
  }
  return receipt;
}
