import { createRequire } from 'node:module';
import type { FileDragState } from '#main/lib/desktop/floating-surfaces/surface-placement.ts';
import type { WindowOptions } from '#platform/shell/api.ts';

/** Returns the options of the window for a floating surface. It is shown once its page is ready. */
export function createFloatingPanelWindowOptions<Options extends WindowOptions>(
  base: Options,
): Options {
  return { ...base, style: 'panel', isHidden: true };
}

type NativeFunction = (...values: unknown[]) => unknown;
type NativeModule = Readonly<Partial<Record<string, NativeFunction>>>;

const nativeModules: Partial<Record<NodeJS.Platform, string>> = {
  darwin: '@dovri/mac-drag-session',
  win32: '@dovri/windows-input-hook',
};

interface Environment {
  platform: NodeJS.Platform;
  load: (name: string) => unknown;
}

const system: Environment = {
  platform: process.platform,
  load: createRequire(import.meta.url),
};

/** Returns a module without functions where there is none. */
function loadNativeModule({ platform, load }: Environment): NativeModule {
  const name = nativeModules[platform];
  if (!name) return {};
  try {
    return load(name) as NativeModule;
  } catch {
    return {};
  }
}

interface FileDragProvider {
  read: () => unknown;
  stop: () => void;
}

const unsupported: Readonly<FileDragState> = Object.freeze({
  supported: false,
  active: false,
  sessionId: 0,
});

/** Returns the reader that tells whether the user is dragging files anywhere on the desktop. */
export function createFileDragProvider(environment: Environment = system): FileDragProvider {
  const { getFileDragState: read, stopFileDragMonitor } = loadNativeModule(environment);
  if (!read) return { read: () => unsupported, stop: () => undefined };
  // On macOS, reading leaves nothing running.
  return { read: () => read(), stop: () => void stopFileDragMonitor?.() };
}

const idleTimeoutMs = 1500;

/** Reads the drag state and stops watching for it soon after the last read. */
export class FileDragStateMonitor {
  readonly #provider: FileDragProvider;
  #timer: NodeJS.Timeout | undefined;
  #isDisposed = false;

  constructor(provider: FileDragProvider) {
    this.#provider = provider;
  }

  read(): Readonly<FileDragState> {
    if (this.#isDisposed) return unsupported;
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.#provider.stop(), idleTimeoutMs).unref();
    try {
      const { supported, active, sessionId } = this.#provider.read() as Record<string, unknown>;
      const isValid =
        typeof supported === 'boolean' &&
        typeof active === 'boolean' &&
        Number.isSafeInteger(sessionId) &&
        Number(sessionId) >= 0;
      if (!isValid) return unsupported;
      return Object.freeze({
        supported,
        active: supported && active,
        sessionId: Number(sessionId),
      });
    } catch {
      return unsupported;
    }
  }

  dispose(): void {
    this.#isDisposed = true;
    clearTimeout(this.#timer);
    this.#provider.stop();
  }
}
