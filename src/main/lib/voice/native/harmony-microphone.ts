import { isHarmony } from '#main/lib/system/entry-names.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Calls a function of HarmonyOS's native bridge. */
export type NativeBridge = (call: {
  name: string;
  returns: 'void';
  args: [string, (answer: unknown) => void];
}) => void;

interface Deps {
  platform: string;
  callNative: NativeBridge | undefined;
  log: Pick<CategoryLogger, 'info' | 'warn'>;
  checkTimeoutMs?: number;
  requestTimeoutMs?: number;
}

/** Checks and requests the permission to use the microphone on HarmonyOS. */
export class HarmonyMicrophonePermission {
  readonly #deps: Deps;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Asks the user before the first recording. Does nothing on other systems, where the browser asks. */
  async prepareRecording(): Promise<void> {
    const isGranted = await this.checkHarmonyMicrophonePermission();
    if (isGranted === false) await this.requestHarmonyMicrophonePermission();
  }

  /** Returns undefined on other systems. */
  async checkHarmonyMicrophonePermission(): Promise<boolean | undefined> {
    const { platform, checkTimeoutMs = 5000 } = this.#deps;
    if (!isHarmony(platform)) return undefined;
    const answer = await this.#call('CheckPermissions', 'check', checkTimeoutMs);
    return answer === true;
  }

  /** Returns undefined on other systems. The user may take a while to answer. */
  async requestHarmonyMicrophonePermission(): Promise<boolean | undefined> {
    const { platform, requestTimeoutMs = 60_000, log } = this.#deps;
    if (!isHarmony(platform)) return undefined;
    const code = await this.#call('RequestPermissionCode', 'request', requestTimeoutMs);
    const granted = code === 0;
    log.info('Harmony microphone permission request result', { code, granted });
    return granted;
  }

  /** Returns undefined after a failure or when the time is up. */
  #call(name: string, what: string, timeoutMs: number): Promise<unknown> {
    const { callNative, log } = this.#deps;
    return new Promise((resolve) => {
      const timer = setTimeout(() => {
        log.warn(`Harmony microphone permission ${what} timed out`, { timeoutMs });
        resolve(undefined);
      }, timeoutMs);
      const settle = (answer: unknown): void => {
        clearTimeout(timer);
        resolve(answer);
      };
      try {
        if (!callNative) throw new Error('The native bridge is not available');
        callNative({
          name: `PermissionManagerAdapter.${name}`,
          returns: 'void',
          args: ['microphone', settle],
        });
      } catch (error) {
        const fields = { error: errorMessage(error) };
        log.warn(`Harmony microphone permission ${what} failed`, fields);
        settle(undefined);
      }
    });
  }
}
