import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { type RunProgram, runProgram } from '#main/lib/system/run-program.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';

const askMac = 'ObjC.import("ApplicationServices"); $.AXIsProcessTrusted()';

interface Deps {
  platform: string;
  runProgram: RunProgram;
  log: CategoryLogger;
}

/** Follows the permission that macOS requires for watching keys. Other systems require none. */
export class AccessibilityPermission {
  readonly #deps: Deps;
  readonly #changed = new Emitter<boolean>();
  #lastSeen: boolean | undefined;

  /** Fires when the user has granted or revoked the permission since the last activation. */
  readonly onChanged = this.#changed.on;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly isGranted = async (): Promise<boolean> => {
    if (this.#deps.platform !== 'darwin') return true;
    const args = ['-l', 'JavaScript', '-e', askMac];
    const { stdout } = await this.#deps.runProgram('/usr/bin/osascript', args, { timeout: 5000 });
    return stdout.trim() === 'true';
  };

  /** macOS does not announce changes, so this compares the permission each time the application is activated. */
  readonly onActivated = async (): Promise<void> => {
    const { platform, log } = this.#deps;
    if (platform !== 'darwin') return;
    try {
      const isGranted = await this.isGranted();
      const before = this.#lastSeen;
      this.#lastSeen = isGranted;
      if (before !== undefined && before !== isGranted) this.#changed.emit(isGranted);
    } catch (error) {
      log.warn('Failed to follow the accessibility permission', { error: errorMessage(error) });
    }
  };
}

export const accessibilityPermission = new AccessibilityPermission({
  platform: process.platform,
  runProgram,
  log: createCategoryLogger('Accessibility'),
});
