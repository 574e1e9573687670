import { randomUUID } from 'node:crypto';
import type { GlobalShortcuts, ShellWindow } from '#platform/shell/api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  type ScreenCapture,
  type ScreenCaptureMode,
  screenCaptureShortcuts,
} from '#shared/screen-capture.ts';
import { convertToShellAccelerator } from '../shortcuts/accelerator.ts';
import { isScreenCapturePermissionError } from './permission-error.ts';
import { ZuvadezCaptureError, type ZuvadezStdioClient } from './zuvadez-stdio-client.ts';

const ZUVADEZ_MIN_MACOS_MAJOR = 14;

export type ZuvadezSupportStatus =
  | { isSupported: true }
  | { isSupported: false; unsupportedReason: 'platform_unsupported' }
  | {
      isSupported: false;
      unsupportedReason: 'macos_version_unsupported';
      /** Null if the version cannot be read. */
      currentMacOSVersion: string | null;
      requiredMacOSVersion: string;
    };

interface ComputerUseFiles {
  executable: string;
  pluginDirectory: string;
  runtimeApplication: string;
}

type CaptureClient = Pick<ZuvadezStdioClient, 'isClosed' | 'capture' | 'close'>;

interface Deps {
  platform: string;
  /** The release of the system's kernel, such as "24.1.0", which is macOS 15. */
  kernelRelease: string;
  settings: { readMode: () => ScreenCaptureMode; writeMode: (mode: ScreenCaptureMode) => void };
  hasAccessibilityPermission: () => Promise<boolean>;
  register: GlobalShortcuts['register'];
  isRecording: () => boolean;
  /** Installs the computer-use program if necessary, which may download it. */
  prepareComputerUse: () => Promise<ComputerUseFiles>;
  /** Returns the folder of this launch's logs, and creates it if necessary. */
  prepareLogsDirectory: () => Promise<string>;
  createClient: (...values: ConstructorParameters<typeof ZuvadezStdioClient>) => CaptureClient;
  findWindow: () => Pick<ShellWindow, 'page'> | undefined;
  bringToFront: (window: Pick<ShellWindow, 'page'>) => void;
  log: CategoryLogger;
}

/** Captures the window of another program with a shortcut, and hands it to the composer. macOS only. */
export class ZuvadezShortcut {
  readonly #deps: Deps;
  /** Asking for the permission takes a while, in which the user may choose another mode. */
  readonly #changes = new KeyedMutex();
  #unregister: Dispose | undefined;
  #client: CaptureClient | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  getZuvadezSupportStatus(): ZuvadezSupportStatus {
    const { platform, kernelRelease } = this.#deps;
    if (platform !== 'darwin') {
      return { isSupported: false, unsupportedReason: 'platform_unsupported' };
    }
    const major = readMacOSMajor(kernelRelease);
    if (major !== null && major >= ZUVADEZ_MIN_MACOS_MAJOR) return { isSupported: true };
    return {
      isSupported: false,
      unsupportedReason: 'macos_version_unsupported',
      currentMacOSVersion: major === null ? null : String(major),
      requiredMacOSVersion: String(ZUVADEZ_MIN_MACOS_MAJOR),
    };
  }

  /** Stores the mode in any case, and returns whether its shortcut works now. */
  setZuvadezShortcutMode(mode: ScreenCaptureMode): Promise<boolean> {
    return this.#changes.run('', () => this.#setMode(mode));
  }

  async #setMode(mode: ScreenCaptureMode): Promise<boolean> {
    const { settings, hasAccessibilityPermission, log } = this.#deps;
    log.info('Saving ZuvAdez shortcut mode', { mode });
    settings.writeMode(mode);
    if (mode === 'none') {
      this.unregisterZuvadezShortcut();
      log.info('ZuvAdez shortcut disabled');
      return true;
    }
    const support = this.getZuvadezSupportStatus();
    if (!support.isSupported) {
      this.unregisterZuvadezShortcut();
      const message = 'ZuvAdez shortcut saved but not registered because platform is unsupported';
      log.warn(message, { mode, ...support });
      return false;
    }
    if (!(await hasAccessibilityPermission())) {
      this.unregisterZuvadezShortcut();
      const message =
        'ZuvAdez shortcut saved but not registered because Accessibility permission is missing';
      log.warn(message, { mode });
      return false;
    }
    return this.registerZuvadezShortcut(mode);
  }

  async initZuvadezOnStartup(): Promise<void> {
    const { platform, settings, hasAccessibilityPermission, log } = this.#deps;
    if (platform !== 'darwin') return;
    const mode = settings.readMode();
    const support = this.getZuvadezSupportStatus();
    const isGranted = await hasAccessibilityPermission();
    log.info('Initializing ZuvAdez on startup', { mode, ...support, isGranted });
    if (!(await this.registerZuvadezShortcut(mode))) {
      log.warn('ZuvAdez shortcut was not initialized on startup');
    }
  }

  async registerZuvadezShortcut(mode: ScreenCaptureMode): Promise<boolean> {
    const { register, isRecording, hasAccessibilityPermission } = this.#deps;
    if (mode === 'none') return true;
    if (!this.getZuvadezSupportStatus().isSupported || !(await hasAccessibilityPermission())) {
      return false;
    }
    this.unregisterZuvadezShortcut();
    const accelerator = convertToShellAccelerator(screenCaptureShortcuts[mode]);
    const result = await register(accelerator, () => {
      if (!isRecording()) void this.capture();
    });
    if (typeof result === 'string') return false;
    this.#unregister = result;
    return true;
  }

  unregisterZuvadezShortcut(): void {
    this.#unregister?.();
    this.#unregister = undefined;
  }

  onAccessibilityChanged(isGranted: boolean): Promise<void> {
    return this.#changes.run('', async () => {
      const mode = this.#deps.settings.readMode();
      if (mode === 'none') return;
      if (isGranted) await this.registerZuvadezShortcut(mode);
      else this.unregisterZuvadezShortcut();
    });
  }

  /** Returns the open client, or starts the capture program for a new one. */
  async getClient(): Promise<CaptureClient> {
    if (this.#client && !this.#client.isClosed()) return this.#client;
    const { prepareComputerUse, prepareLogsDirectory, createClient, log } = this.#deps;
    const { executable, pluginDirectory, runtimeApplication } = await prepareComputerUse();
    const logsDirectory = await prepareLogsDirectory();
    // Another press of the shortcut may have started it meanwhile.
    if (this.#client && !this.#client.isClosed()) return this.#client;
    const data = { executable, pluginDirectory, logsDirectory, runtimeApplication };
    log.info('Creating ZuvAdez bridge client', data);
    this.#client = createClient(executable, pluginDirectory, logsDirectory, runtimeApplication);
    return this.#client;
  }

  /** Captures the window in front and delivers the result, or the reason of the failure, to the main window. */
  async capture(): Promise<void> {
    const requestId = randomUUID();
    try {
      const client = await this.getClient();
      this.deliverZuvadezToRenderer(await client.capture(requestId));
    } catch (error) {
      const text = errorMessage(error);
      const known = error instanceof ZuvadezCaptureError ? error.reason : 'failed';
      const reason = isScreenCapturePermissionError(text) ? 'permission' : known;
      this.deliverZuvadezFailureToRenderer(requestId, text, reason);
    }
  }

  deliverZuvadezToRenderer(capture: ScreenCapture): void {
    const { findWindow, bringToFront, log } = this.#deps;
    const window = findWindow();
    if (!window) {
      log.warn('ZuvAdez captured but no renderer window is available');
      return;
    }
    const { requestId, target, axText, screenshotDataURL } = capture;
    log.info('Delivering ZuvAdez capture to renderer', {
      requestId,
      target,
      hasAxText: Boolean(axText),
      screenshotLength: screenshotDataURL.length,
    });
    bringToFront(window);
    window.page.send('zuvadez:captured', capture);
  }

  deliverZuvadezFailureToRenderer(requestId: string, error: string, reason: string): void {
    const { findWindow, bringToFront, log } = this.#deps;
    const window = findWindow();
    const failure = { requestId, error, reason };
    if (!window) {
      log.warn('ZuvAdez capture failed but no renderer window is available', failure);
      return;
    }
    log.warn('Delivering ZuvAdez failure to renderer', failure);
    bringToFront(window);
    window.page.send('zuvadez:failed', failure);
  }

  dispose(): void {
    this.unregisterZuvadezShortcut();
    this.#client?.close();
  }
}

/** Since macOS 11 the kernel's major version is 9 ahead of the system's, and from macOS 26 on it is 1 behind. */
function readMacOSMajor(kernelRelease: string): number | null {
  const kernel = Number(/^(\d+)\./.exec(kernelRelease)?.[1]);
  if (!(kernel >= 20)) return null;
  return kernel >= 25 ? kernel + 1 : kernel - 9;
}
