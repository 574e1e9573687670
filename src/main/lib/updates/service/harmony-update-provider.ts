import * as z from 'zod';
import { callArkTSFunction } from '#main/lib/system/platform/arkts-bridge.ts';
import { withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { UpdateOffer } from '#shared/updates/update-state.ts';
import type { UpdateProvider } from '../state/update-provider.ts';
import type { AppUpdateStateService } from '../state/update-state-service.ts';

interface Deps {
  stateService: AppUpdateStateService;
  log: CategoryLogger;
  callFunction?: typeof callArkTSFunction;
}

const answerTimeoutMs = 30_000;
const availableVersionSchema = z.object({ version: z.string().min(1) });

/** Leaves updates to the application store of HarmonyOS, which asks the user in a dialog of its own. */
export class HarmonyUpdateProvider implements UpdateProvider {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  async init(): Promise<void> {
    await this.checkForUpdates({ explicit: false });
  }

  async checkForUpdates({ explicit }: { explicit: boolean }): Promise<UpdateOffer | null> {
    const { stateService } = this.#deps;
    stateService.setCheckingForUpdates();
    let answer: unknown;
    try {
      answer = await withDeadline(answerTimeoutMs, () =>
        this.callJsonBridge('AppUpdate.CheckAppUpdate', undefined),
      );
    } catch {
      // The store has not answered, which counts as no answer below.
    }
    if (answer === undefined) {
      stateService.setCheckUnavailable({ code: 'service_unavailable', explicit });
      return null;
    }
    const { data: update } = availableVersionSchema.safeParse(answer);
    if (update) stateService.setAvailableForDownload(update);
    else stateService.setIdle({ explicit });
    return update ?? null;
  }

  async downloadUpdate(): Promise<void> {
    await this.callJsonBridge('AppUpdate.ShowUpdateDialog', null);
  }

  installUpdate(): Promise<void> {
    return this.downloadUpdate();
  }

  isUpdaterRestarting(): boolean {
    return false;
  }

  hasInstallableArtifact(): boolean {
    return false;
  }

  async canActivateWithoutElevation(): Promise<boolean> {
    return false;
  }

  async deferCurrentUpdate(): Promise<void> {
    this.#deps.stateService.setIdle();
  }

  async revealInstallerPackage(): Promise<void> {
    // The store keeps the package.
  }

  /** Returns the value that the function answers with as JSON, or the fallback. Never rejects. */
  callJsonBridge<Fallback>(functionName: string, fallback: Fallback): Promise<unknown> {
    const { log, callFunction = callArkTSFunction } = this.#deps;
    return new Promise((resolve) => {
      try {
        callFunction(functionName, (text) => {
          try {
            resolve(JSON.parse(String(text)));
          } catch {
            log.error(`[HarmonyUpdate] Failed to parse bridge payload for ${functionName}`);
            resolve(fallback);
          }
        });
      } catch (error) {
        const data = { error: errorMessage(error) };
        log.error(`[HarmonyUpdate] callArkTSFunction threw for ${functionName}`, data);
        resolve(fallback);
      }
    });
  }
}
