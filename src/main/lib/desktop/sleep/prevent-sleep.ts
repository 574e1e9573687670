import * as z from 'zod';
import { defineSetting } from '#main/lib/data/settings/define-setting.ts';
import { deleteSetting, getSetting, setSetting } from '#main/lib/data/settings/settings.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { Power } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { CodedError } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getShell } from '../shell.ts';

/** Whether the user wants the computer to stay awake while the application runs. */
export const preventSleepSetting = defineSetting({
  key: 'preventSleepEnabled',
  schema: z.boolean(),
  default: false,
  scope: 'device',
});

interface Deps {
  power: Pick<Power, 'keepAwake'>;
  log: CategoryLogger;
}

/** Keeps the computer awake between `startPreventSleep` and `stopPreventSleep`. */
export class PreventSleep {
  readonly #deps: Deps;
  readonly #mutex = new KeyedMutex<'blocker'>();
  readonly #changes = new Emitter();
  #release: Dispose | undefined;
  /** Calls the listener after the computer begins to be kept awake, and after that ends. */
  readonly onPreventSleepChanged = this.#changes.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly isPreventSleepActive = (): boolean => this.#release !== undefined;

  /** Returns false if the system cannot be kept awake. */
  startPreventSleep(): Promise<boolean> {
    const { power, log } = this.#deps;
    return this.#mutex.run('blocker', async () => {
      if (this.#release) {
        log.debug('Already running, skipping start');
        return true;
      }
      this.#release = (await power.keepAwake('Tasks may be running')) ?? undefined;
      if (!this.#release) {
        log.warn('The computer cannot be kept awake');
        return false;
      }
      log.info('The computer is kept awake');
      this.#changes.emit();
      return true;
    });
  }

  stopPreventSleep(): Promise<void> {
    return this.#mutex.run('blocker', async () => {
      if (!this.#release) return;
      this.#release();
      this.#release = undefined;
      this.#changes.emit();
    });
  }
}

let service: PreventSleep | undefined;

export function getPreventSleep(): PreventSleep {
  service ??= new PreventSleep({
    power: getShell().power,
    log: createCategoryLogger('PreventSleep'),
  });
  return service;
}

/** Applies the user's choice, and stores it if it took effect. */
export async function setPreventSleepEnabled(isEnabled: boolean): Promise<void> {
  const blocker = getPreventSleep();
  if (!isEnabled) {
    await blocker.stopPreventSleep();
    deleteSetting(preventSleepSetting);
  } else if (await blocker.startPreventSleep()) {
    setSetting(preventSleepSetting, true);
  } else {
    throw new CodedError('PREVENT_SLEEP_UNAVAILABLE', {
      message: 'Failed to start power save blocker',
    });
  }
}

/** Applies the stored choice, at the start and after a cancelled quit. */
export async function restorePreventSleep(): Promise<void> {
  if (getSetting(preventSleepSetting)) await getPreventSleep().startPreventSleep();
}
