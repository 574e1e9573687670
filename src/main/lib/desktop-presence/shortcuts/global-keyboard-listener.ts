import { isHarmony } from '#main/lib/system/entry-names.ts';
import type { GlobalKeyEvent } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { GlobalInputHook } from './global-input-hook.ts';

const HOOK_CONSUMER = 'global-keyboard-listener';

/** The native module that reports keys on macOS. */
export interface MacKeyboardMonitor {
  startKeyboardMonitor(
    onKey: (event: GlobalKeyEvent) => void,
    onStatus: (status: string) => void,
  ): boolean;
  stopKeyboardMonitor(): void;
  isKeyboardMonitorActive(): boolean;
}

interface Deps {
  platform: string;
  /** Loads the native module of macOS. */
  loadModule: () => Partial<MacKeyboardMonitor>;
  hook: Pick<GlobalInputHook, 'ensureGlobalInputHookStarted' | 'onKey' | 'release'>;
  log: CategoryLogger;
}

/** Passes the keys that the user presses in any program to the features that listen. */
export class GlobalKeyboardListener {
  readonly #deps: Deps;
  readonly #consumers = new Map<string, (event: GlobalKeyEvent) => void>();
  #stopBackend: Dispose | undefined;
  #macAddon: { monitor?: MacKeyboardMonitor } | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  /** Registers the listener under the consumer's name. Resolves to false if no keys can be reported. */
  async attach(consumer: string, listener: (event: GlobalKeyEvent) => void): Promise<boolean> {
    this.#consumers.set(consumer, listener);
    const isRunning = await this.startBackend();
    if (!isRunning) this.detachGlobalKeyboardConsumer(consumer);
    return isRunning;
  }

  detachGlobalKeyboardConsumer(consumer: string): void {
    const wasPresent = this.#consumers.delete(consumer);
    const data = { consumer, wasPresent, remaining: this.#consumers.size };
    this.#deps.log.info('Global keyboard consumer detached', data);
    if (this.#consumers.size > 0) return;
    this.#stopBackend?.();
    this.#stopBackend = undefined;
  }

  async startBackend(): Promise<boolean> {
    if (this.#stopBackend) return true;
    const { platform, log } = this.#deps;
    if (platform === 'darwin') return this.#startMacMonitor();
    if (isHarmony(platform)) {
      log.warn(
        'Global key monitoring is not available on HarmonyOS (requires the system_basic permission level)',
      );
      return false;
    }
    return this.#startHook();
  }

  /** Loads the native module once. A failure is remembered until the application restarts. */
  loadMacAddon(): MacKeyboardMonitor | undefined {
    const { platform, loadModule, log } = this.#deps;
    if (platform !== 'darwin') return undefined;
    if (!this.#macAddon) {
      this.#macAddon = {};
      try {
        this.#macAddon.monitor = requireMonitor(loadModule());
      } catch (error) {
        const data = { error: errorMessage(error) };
        log.warn('macOS keyboard monitor native addon unavailable', data);
      }
    }
    return this.#macAddon.monitor;
  }

  #startMacMonitor(): boolean {
    const monitor = this.loadMacAddon();
    if (!monitor) return false;
    const isRunning = monitor.startKeyboardMonitor(this.#emit, (status) => {
      if (status === 'disabled') this.#onMonitorDisabled();
    });
    if (isRunning) this.#stopBackend = () => monitor.stopKeyboardMonitor();
    return isRunning;
  }

  async #startHook(): Promise<boolean> {
    const { hook } = this.#deps;
    const stopListening = hook.onKey(this.#emit);
    if (!(await hook.ensureGlobalInputHookStarted(HOOK_CONSUMER)) || this.#stopBackend) {
      stopListening();
      return this.#stopBackend !== undefined;
    }
    this.#stopBackend = () => {
      stopListening();
      hook.release(HOOK_CONSUMER);
    };
    return true;
  }

  /** The system stops a monitor that it finds too slow, or after the permission was revoked. */
  #onMonitorDisabled(): void {
    this.#deps.log.warn('macOS has stopped the keyboard monitor');
    this.#stopBackend = undefined;
    if (this.#consumers.size > 0) this.#startMacMonitor();
  }

  readonly #emit = (event: GlobalKeyEvent): void => {
    for (const listener of Array.from(this.#consumers.values())) listener(event);
  };
}

function requireMonitor(addon: Partial<MacKeyboardMonitor>): MacKeyboardMonitor {
  const names = ['startKeyboardMonitor', 'stopKeyboardMonitor', 'isKeyboardMonitorActive'] as const;
  if (names.every((name) => typeof addon[name] === 'function')) return addon as MacKeyboardMonitor;
  throw new Error('fn_key_tap addon does not expose keyboard monitor APIs');
}
