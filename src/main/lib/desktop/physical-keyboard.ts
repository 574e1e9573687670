import { isHarmony } from '#main/lib/system/entry-names.ts';
import { DeadlineError, withDeadline } from '#shared/async/deadline.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const BRIDGE_TIMEOUT_MS = 2000;

interface Deps {
  platform: string;
  /** Calls a function of the HarmonyOS host application, which answers through the callback. */
  callArkTSFunction: (name: string, callback: (value: unknown) => void) => void;
  broadcastKeyboardChange: (attached: boolean) => void;
  log: CategoryLogger;
}

/** Reports whether a HarmonyOS device, which may be a tablet, has a keyboard attached. */
export class PhysicalKeyboard {
  readonly #deps: Deps;
  #isListening = false;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Starts telling the pages about changes. If that fails, the next call tries again. */
  initPhysicalKeyboardListener(): void {
    const { platform, callArkTSFunction, broadcastKeyboardChange, log } = this.#deps;
    if (!isHarmony(platform) || this.#isListening) return;
    try {
      callArkTSFunction('SetPhysicalKeyboardListener', (value) => {
        const attached = value === true;
        log.info('physical keyboard changed event from ArkTS', { attached });
        broadcastKeyboardChange(attached);
      });
      this.#isListening = true;
    } catch (error) {
      const data = { error: errorMessage(error) };
      log.warn('callArkTSFunction failed for SetPhysicalKeyboardListener', data);
    }
  }

  /** Resolves to true on other platforms, and to false if the host fails or does not answer in time. */
  async hasPhysicalKeyboardAttached(): Promise<boolean> {
    const { platform, callArkTSFunction, log } = this.#deps;
    if (!isHarmony(platform)) return true;
    this.initPhysicalKeyboardListener();
    try {
      const ask = () => new Promise((done) => callArkTSFunction('GetPhysicalKeyboardState', done));
      const attached = (await withDeadline(BRIDGE_TIMEOUT_MS, ask)) === true;
      log.info('physical keyboard state from ArkTS bridge', { attached });
      return attached;
    } catch (error) {
      log.warn(
        error instanceof DeadlineError
          ? 'GetPhysicalKeyboardState bridge timed out, fallback to false'
          : 'callArkTSFunction failed for GetPhysicalKeyboardState, fallback to false',
      );
      return false;
    }
  }
}
