import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { ZuzMicModule } from './zuz-mic-module.ts';

type StartReason = 'enabled' | 'foreground_ide_backgrounded';
type StopReason = 'disabled' | 'foreground_ide';

interface Deps {
  module: ZuzMicModule;
  onPressed: () => void;
  log: CategoryLogger;
}

/** No system announces which program comes to the front to a program without windows of its own. */
const foregroundPollMs = 1000;

/** The maker's coding IDEs, which use the button themselves. */
const idePattern = /^(?:dovri|fenmo)(?: ?ide)?(?:\.exe|\.app)?$/i;

/** Listens for the microphone's button while that is wanted and no IDE that uses the button is in front. */
export class ZuzMicButton {
  readonly #deps: Deps;
  #shouldKeepRegistered = false;
  #isRegistered = false;
  #pausedForForegroundIde = false;
  #foregroundTimer: NodeJS.Timeout | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Whether the module watches a microphone now. */
  get isListening(): boolean {
    return this.#isRegistered && this.#deps.module.isActive?.() !== false;
  }

  /** Starts listening. Returns the function that stops. */
  register(): Dispose {
    this.#shouldKeepRegistered = true;
    this.syncForegroundIdeHandoff();
    if (!this.#pausedForForegroundIde) this.#startNativeListener('enabled');
    if (this.#deps.module.getForegroundAppInfo) {
      this.#foregroundTimer ??= setInterval(
        () => this.syncForegroundIdeHandoff(),
        foregroundPollMs,
      ).unref();
    }
    return () => this.#unregister();
  }

  /** Leaves the button to the IDE as long as that is in front. */
  syncForegroundIdeHandoff(): void {
    if (!this.#shouldKeepRegistered) return;
    const { log } = this.#deps;
    const app = this.#readForegroundApp();
    if (isDovriIdeForegroundTarget(app)) {
      if (this.#isRegistered) {
        log.info('Pausing ZUZ Mic listener while Dovri/Fenmo IDE is foreground', { app });
        this.#stopNativeListener('foreground_ide');
      }
      this.#pausedForForegroundIde = true;
    } else if (this.#pausedForForegroundIde) {
      this.#pausedForForegroundIde = false;
      log.info('Resuming ZUZ Mic listener after Dovri/Fenmo IDE left foreground');
      this.#startNativeListener('foreground_ide_backgrounded');
    }
  }

  #unregister(): void {
    this.#shouldKeepRegistered = false;
    this.#pausedForForegroundIde = false;
    clearInterval(this.#foregroundTimer);
    this.#foregroundTimer = undefined;
    this.#stopNativeListener('disabled');
  }

  #readForegroundApp(): unknown {
    try {
      return this.#deps.module.getForegroundAppInfo?.();
    } catch (error) {
      const data = { error: errorMessage(error) };
      this.#deps.log.debug('Failed to read the foreground application', data);
      return undefined;
    }
  }

  #startNativeListener(reason: StartReason): void {
    if (this.isListening) return;
    const { module, onPressed, log } = this.#deps;
    try {
      module.start(onPressed);
      this.#isRegistered = true;
      log.info('ZUZ Mic listener started', { reason });
    } catch (error) {
      log.warn('Failed to start the ZUZ Mic listener', { reason, error: errorMessage(error) });
    }
  }

  #stopNativeListener(reason: StopReason): void {
    if (!this.#isRegistered) return;
    this.#isRegistered = false;
    const { module, log } = this.#deps;
    try {
      module.stop();
      log.info('ZUZ Mic listener stopped', { reason });
    } catch (error) {
      log.warn('Failed to stop the ZUZ Mic listener', { reason, error: errorMessage(error) });
    }
  }
}

/** The modules describe a program by its `name` and, on macOS, its `bundleId`. */
function isDovriIdeForegroundTarget(app: unknown): boolean {
  if (!isRecord(app)) return false;
  const { name, bundleId } = app;
  const lastPart = typeof bundleId === 'string' ? bundleId.split('.').at(-1) : undefined;
  return [name, lastPart].some((text) => typeof text === 'string' && idePattern.test(text));
}
