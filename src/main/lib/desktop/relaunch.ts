import { spawn } from 'node:child_process';
import {
  type DeviceFile,
  saveDeviceDeploymentEnvironment,
} from '#main/lib/config/device-environment/deployment-switch.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import type { QuitSequence } from '#main/lib/system/lifecycle/quit-sequence.ts';
import { IS_HARMONY } from '#main/lib/system/platform/runtime-platform.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { DeploymentEnvironment } from '#shared/profile/deployments.ts';
import { getShell } from './shell.ts';

interface RelauncherDeps {
  quit: Pick<QuitSequence, 'prepareQuitRequest' | 'cancelQuitRequest' | 'requestAppQuit'>;
  platform: string;
  environment: NodeJS.ProcessEnv;
  /** Arranges for the application to start again once this process has ended. */
  requestRelaunch: () => void;
  focusWindow: () => Promise<void>;
  deviceFile?: DeviceFile;
  log: CategoryLogger;
}

const quitReason = 'environment-restart';
/** The page that asked for the restart gets its answer in this time. */
const quitDelayMs = 200;
const linkPattern = /^[a-z][a-z\d+.-]+:\/\//i;

/** Restarts the application in another deployment. A cancelled restart leaves everything as it was. */
export class EnvironmentRelauncher {
  readonly #deps: RelauncherDeps;
  #isSwitching = false;

  constructor(deps: RelauncherDeps) {
    this.#deps = deps;
  }

  /** Throws, and changes nothing, if the choice cannot be saved or the restart cannot be requested. */
  async switchDeploymentEnvironmentAndRestart(
    deployment: DeploymentEnvironment,
    developmentOrigin?: string,
  ): Promise<void> {
    const { environment, deviceFile } = this.#deps;
    // A second switch would record the first one's values as the ones to restore.
    if (this.#isSwitching) throw new Error('A restart is already in progress');
    this.#isSwitching = true;
    let restore = async (): Promise<void> => {};
    try {
      const saved = await saveDeviceDeploymentEnvironment(
        deployment,
        developmentOrigin,
        deviceFile,
      );
      const restoreVariables = assign(environment, saved.values);
      restore = async () => {
        restore = async () => {};
        restoreVariables();
        await saved.rollback().finally(() => (this.#isSwitching = false));
      };
      this.relaunchAfterEnvironmentChange(() => restore());
    } catch (error) {
      this.#isSwitching = false;
      await restore();
      throw error;
    }
  }

  /** Quits without asking and starts again. `restore` runs if the quit is cancelled. */
  relaunchAfterEnvironmentChange(restore?: () => Promise<void>): void {
    const { quit, platform, requestRelaunch, focusWindow, log } = this.#deps;
    let timer: NodeJS.Timeout | undefined;
    quit.prepareQuitRequest(quitReason, {
      async commit() {
        clearTimeout(timer);
        // HarmonyOS restarts only an application in the foreground, and the request ends the process there.
        const isHarmony = platform === 'openharmony';
        if (isHarmony) await focusWindow();
        requestRelaunch();
        return isHarmony ? 'handled' : 'continue';
      },
      cancel() {
        clearTimeout(timer);
        restore?.().catch((error: unknown) => {
          log.error('Failed to restore environment after cancelled restart', error);
        });
      },
    });
    timer = setTimeout(() => {
      quit.requestAppQuit(quitReason, { force: true }).catch((error: unknown) => {
        quit.cancelQuitRequest(quitReason);
        log.error('Failed to request environment restart', error);
      });
    }, quitDelayMs);
  }
}

/** Sets the variables and returns a function that puts their old values back. */
function assign(environment: NodeJS.ProcessEnv, values: ReadonlyMap<string, string>): () => void {
  const previous = Array.from(values.keys(), (name) => [name, environment[name]] as const);
  Object.assign(environment, Object.fromEntries(values));
  return () => {
    for (const [name, value] of previous) {
      if (value === undefined) delete environment[name];
      else environment[name] = value;
    }
  };
}

/** Starts the application again, with the additional arguments, once this process has ended. */
export function relaunchOnExit(additionalArguments: readonly string[] = []): void {
  // A link that started this process has been handled, and must not be opened a second time.
  const own = process.argv.slice(2).filter((argument) => !linkPattern.test(argument));
  const args = [...new Set([...own, ...additionalArguments])];
  // The launcher of `npm start` also runs the local services, so it has to do the restart itself.
  if (process.connected) {
    process.send?.({ relaunch: { args } });
    return;
  }
  // The new process needs the instance lock, which this one holds until it ends.
  process.once('exit', () => {
    const all = [...process.execArgv, ...process.argv.slice(1, 2), ...args];
    spawn(process.execPath, all, { detached: true, stdio: 'ignore', windowsHide: true }).unref();
  });
  if (IS_HARMONY)
    void getShell()
      .app.quit()
      .finally(() => process.exit(0));
}

let quitSequence: RelauncherDeps['quit'] | undefined;
let relauncher: EnvironmentRelauncher | undefined;

export function registerQuitSequence(quit: RelauncherDeps['quit']): void {
  quitSequence = quit;
}

/** Quits the application, as the user asked for. Running tasks still need a confirmation. */
export async function requestAppQuit(reason: string): Promise<void> {
  await quitSequence?.requestAppQuit(reason);
}

/**
 * Quits the application, which asks about running tasks, and starts it again. `onCertain` runs unless the user keeps
 * the application open.
 */
export async function restartApplication(
  reason: string,
  additionalArguments: readonly string[],
  onCertain: () => void,
): Promise<void> {
  quitSequence?.prepareQuitRequest(reason, {
    commit() {
      onCertain();
      relaunchOnExit(additionalArguments);
      return 'continue';
    },
    cancel() {},
  });
  await quitSequence?.requestAppQuit(reason);
}

export function getEnvironmentRelauncher(): EnvironmentRelauncher {
  if (!quitSequence) throw new Error('The application has not started');
  relauncher ??= new EnvironmentRelauncher({
    quit: quitSequence,
    platform: process.platform,
    environment: process.env,
    requestRelaunch: () => relaunchOnExit(),
    focusWindow: async () =>
      getShell()
        .windows.all()
        .find(({ isFocused }) => isFocused)
        ?.focus(),
    log: createCategoryLogger('Relaunch'),
  });
  return relauncher;
}
