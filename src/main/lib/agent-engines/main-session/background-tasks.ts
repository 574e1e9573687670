import type { SdkMessage } from '#shared/model-api/sdk-messages.ts';

const endedStates = new Set<string | undefined>(['completed', 'failed', 'killed']);

/** Tracks the SDK's background tasks that are still running. */
export class BackgroundTasks {
  readonly #taskIds = new Set<string>();

  get isEmpty(): boolean {
    return this.#taskIds.size === 0;
  }

  /** Returns true if the message reported a change of background tasks. */
  observe(message: SdkMessage): boolean {
    if (message.type !== 'system') return false;
    switch (message.subtype) {
      case 'task_started':
        this.#taskIds.add(message.task_id);
        return true;
      case 'task_notification':
        this.#taskIds.delete(message.task_id);
        return true;
      case 'task_updated':
        if (!endedStates.has(message.patch.status)) return false;
        this.#taskIds.delete(message.task_id);
        return true;
      case 'background_tasks_changed':
        this.#taskIds.clear();
        for (const task of message.tasks) this.#taskIds.add(task.task_id);
        return true;
      case 'compaction':
        return false;
    }
  }
}
