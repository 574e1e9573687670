import type { SdkMessage } from '#shared/model-api/sdk-messages.ts';

const maxEntries = 500;

/** Remembers which turn started each background task. The oldest entries are dropped first. */
export class BackgroundSourceTurns<Turn> {
  readonly #byTaskId = new Map<string, Turn>();

  rememberBackgroundSourceTurn(subChatId: string, message: SdkMessage, turn: Turn): void {
    for (const taskId of readTaskIds(message)) {
      const key = `${subChatId}:${taskId}`;
      if (taskId === '' || this.#byTaskId.has(key)) continue;
      this.#byTaskId.set(key, turn);
      const [oldest = ''] = this.#byTaskId.keys();
      if (this.#byTaskId.size > maxEntries) this.#byTaskId.delete(oldest);
    }
  }

  find(subChatId: string, taskId: string | undefined): Turn | undefined {
    return taskId === undefined ? undefined : this.#byTaskId.get(`${subChatId}:${taskId}`);
  }
}

function readTaskIds(message: SdkMessage): string[] {
  if (message.type !== 'system') return [];
  if (message.subtype === 'task_started') return [message.task_id];
  if (message.subtype !== 'background_tasks_changed') return [];
  return message.tasks.map((task) => task.task_id);
}
