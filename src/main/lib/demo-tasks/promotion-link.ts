import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import type { DemoTasks } from './types.ts';

type LoadDemoTasks = () => Promise<DemoTasks>;

let load: LoadDemoTasks | undefined;
const changes = new Emitter();

/** Fires when pages should ask again how far the user has come. */
export const onPromotionChanged = changes.on;
export const announcePromotionChange = (): void => changes.emit();

/** Connects what imports and replays demo tasks, until disposed. There is no promotion without it. */
export function connectDemoTasks(next: LoadDemoTasks): Dispose {
  load = next;
  changes.emit();
  return () => {
    if (load !== next) return;
    load = undefined;
    changes.emit();
  };
}

export function getDemoTasksLoader(): LoadDemoTasks | undefined {
  return load;
}
