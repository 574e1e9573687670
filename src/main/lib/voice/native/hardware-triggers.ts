import { getWindowsNativeWindowAddon } from '#main/lib/desktop/activation/windows-native-addon.ts';
import { getShell } from '#main/lib/desktop/shell.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import type { Windows } from '#platform/shell/api.ts';
import { type Dispose, disposeAll } from '#shared/async/disposable.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import { getVoiceInputSettings, onVoiceInputSettingsChanged } from '../input-settings.ts';
import { toggleVoiceRecording } from '../session/recording-toggle.ts';
import { AppCommandWindows } from './app-command-windows.ts';
import { simulateVolumeUp } from './simulate-volume-up.ts';
import { findWindowHandle } from './window-handle.ts';
import { ZuzMicButton } from './zuz-mic-button.ts';
import {
  loadMacZuzMicNative,
  loadWindowsZuzMicNative,
  type ZuzMicModule,
} from './zuz-mic-module.ts';

interface Deps {
  module: ZuzMicModule;
  /** Resolves with false if no window could respond. */
  toggleVoiceRecording: (source: string) => Promise<boolean>;
  /** Returns whether the user wants voice input, and calls the listener when that may have changed. */
  isEnabled: () => boolean;
  onEnabledChanged: (listener: () => void) => Dispose;
  simulateVolumeUp: () => Promise<void>;
  /** Set on Windows, where the button's command also reaches the window in front. */
  appCommands?: { windows: AppCommandWindows; shell: Pick<Windows, 'all' | 'onOpened'> };
  log: CategoryLogger;
}

/** Lets the button of a ZUZ Mic start and stop dictation as long as the user wants voice input. */
export class HardwareTriggers {
  readonly #deps: Deps;
  readonly #button: ZuzMicButton;
  #registrations: Dispose[] = [];

  constructor(deps: Deps) {
    this.#deps = deps;
    const onPressed = (): void => void this.#handlePress();
    this.#button = new ZuzMicButton({ module: deps.module, onPressed, log: deps.log });
  }

  get isListening(): boolean {
    return this.#button.isListening;
  }

  start(): Dispose {
    this.#update();
    const stopFollowing = this.#deps.onEnabledChanged(() => this.#update());
    return () => {
      stopFollowing();
      this.#unregister();
    };
  }

  #update(): void {
    const { isEnabled, appCommands } = this.#deps;
    if (!isEnabled()) {
      this.#unregister();
    } else if (this.#registrations.length === 0) {
      this.#registrations.push(this.#button.register());
      if (appCommands) this.#registrations.push(appCommands.windows.follow(appCommands.shell));
    }
  }

  #unregister(): void {
    disposeAll(this.#registrations.splice(0));
  }

  async #handlePress(): Promise<void> {
    try {
      const isHandled = await this.#deps.toggleVoiceRecording('zuz-mic');
      // Without us, the button makes the computer louder.
      if (!isHandled) await this.#deps.simulateVolumeUp();
    } catch (error) {
      const data = { error: errorMessage(error) };
      this.#deps.log.warn('Failed to toggle dictation with the ZUZ Mic button', data);
    }
  }
}

let current: HardwareTriggers | undefined;

/** Follows the microphone's button, until disposed. Does nothing where there is no module for it. */
export function startHardwareTriggers(): Dispose {
  const module = loadModule(process.platform);
  if (!module) return () => {};
  const log = createCategoryLogger('ZuzMic');
  const triggers = new HardwareTriggers({
    module,
    toggleVoiceRecording,
    isEnabled: () => getVoiceInputSettings().enabled,
    onEnabledChanged: onVoiceInputSettingsChanged,
    simulateVolumeUp,
    ...(process.platform === 'win32' && { appCommands: createAppCommands(log) }),
    log,
  });
  current = triggers;
  return triggers.start();
}

/** Whether there is a microphone whose button may also send the dictated message. */
export function canAutoSendAfterInsert(): boolean {
  return current?.isListening ?? false;
}

function loadModule(platform: NodeJS.Platform): ZuzMicModule | null {
  if (platform === 'darwin') return loadMacZuzMicNative();
  return platform === 'win32' ? loadWindowsZuzMicNative() : null;
}

function createAppCommands(log: CategoryLogger): Deps['appCommands'] {
  const windows = new AppCommandWindows({
    loadZuzMicWinAddon: getWindowsNativeWindowAddon,
    findHandle: (window) => findWindowHandle(window, runProgram),
    log,
  });
  return { windows, shell: getShell().windows };
}
