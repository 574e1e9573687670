import { replaceEqualDeep } from '@tanstack/react-query';
import type { CloudSessionSnapshot } from '#main/lib/cloud-tasks/provider/cloud-session-provider.ts';
import type {
  TurnInputQueueItem,
  TurnInputQueueSnapshot,
} from '#shared/chat-session/turn-queue.ts';
import { questionIdOf } from './transcript.ts';

/** Reads which messages wait for their turn, and counts how often that has changed. */
export class WaitingMessages {
  readonly #taskId: string;
  #waiting: CloudSessionSnapshot['waiting'] = [];
  #version = 0;

  constructor(taskId: string) {
    this.#taskId = taskId;
  }

  get version(): number {
    return this.#version;
  }

  read(snapshot: CloudSessionSnapshot): TurnInputQueueSnapshot {
    const waiting = replaceEqualDeep(this.#waiting, snapshot.waiting);
    if (waiting !== this.#waiting) this.#version += 1;
    this.#waiting = waiting;
    const paused = waiting.some(({ isHeld }) => isHeld);
    return {
      subChatId: this.#taskId,
      queueVersion: this.#version,
      followUpMode: 'queue',
      paused,
      ...(paused && { pauseReason: 'user_stop' }),
      items: waiting.map(toQueueItem),
    };
  }
}

function toQueueItem({
  attemptId: id,
  text,
  fileCount: attachmentCount,
  registeredAt,
  isHeld,
  canWithdraw,
}: CloudSessionSnapshot['waiting'][number]): TurnInputQueueItem {
  return {
    id,
    messageId: questionIdOf(id),
    prompt: text,
    promptPreview: text,
    attachmentCount,
    queuedAt: new Date(registeredAt).toISOString(),
    // Nothing can be done with a message that may have left.
    state: canWithdraw ? 'queued' : 'steering',
    version: 0,
    source: 'desktop',
    deliveryPolicy: 'session-default',
    blockedByPause: isHeld,
    editing: false,
  };
}
