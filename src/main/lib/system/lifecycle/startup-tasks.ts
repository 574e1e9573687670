import { setImmediate } from 'node:timers/promises';
import type { AsyncDispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ServiceRegistry } from './service-registry.ts';

export interface StartupTask {
  /** The service's name in the registry. */
  name: string;
  /** Why the service is not to start now; undefined when it is. */
  skipReason?(): string | undefined;
  /** Loads the service's code, starts it and returns what ends it. */
  start(): Promise<AsyncDispose | void>;
}

interface Deps {
  services: Pick<ServiceRegistry, 'register' | 'isShuttingDown'>;
  log: CategoryLogger;
}

/**
 * Starts the services side by side, none waiting for another. Pages get a turn between two of them, and one
 * that fails keeps no other from starting.
 */
export async function runStartupTasks(tasks: StartupTask[], deps: Deps): Promise<void> {
  const running: Promise<void>[] = [];
  for (const task of tasks) {
    if (deps.services.isShuttingDown) break;
    running.push(runStartupTask(task, deps));
    await setImmediate();
  }
  await Promise.all(running);
}

async function runStartupTask(task: StartupTask, { services, log }: Deps): Promise<void> {
  const { name } = task;
  try {
    const reason = task.skipReason?.();
    if (reason) {
      log.info('Service skipped', { name, reason });
      return;
    }
    const dispose = await task.start();
    if (dispose) await registerOrDispose(services, name, dispose);
    log.info('Service started', { name });
  } catch (error) {
    log.error('Service failed to start', { name, error: errorMessage(error) });
  }
}

async function registerOrDispose(
  services: Deps['services'],
  name: string,
  dispose: AsyncDispose,
): Promise<void> {
  try {
    services.register(name, { dispose });
  } catch (error) {
    await dispose();
    throw error;
  }
}
