import { isDeepStrictEqual } from 'node:util';
import { Emitter } from '#shared/async/emitter.ts';
import type { MetadataTask } from './tray-menu.ts';
import type { MetadataTraySource } from './tray-service.ts';

const listedTasks = 5;

class OtherDeviceTasks implements MetadataTraySource {
  readonly #changed = new Emitter();
  readonly subscribe = this.#changed.on;
  #tasks: readonly MetadataTask[] = [];

  list(): readonly MetadataTask[] {
    return this.#tasks;
  }

  has(token: string): boolean {
    return this.#tasks.some((task) => task.token === token);
  }

  /** Takes the user's tasks on other computers, newest first. Each has its id as the token. */
  set(tasks: readonly MetadataTask[]): void {
    const listed = tasks.slice(0, listedTasks);
    if (isDeepStrictEqual(listed, this.#tasks)) return;
    this.#tasks = listed;
    this.#changed.emit();
  }
}

/** What the tray menu lists of the user's other computers. */
export const otherDeviceTasks = new OtherDeviceTasks();
