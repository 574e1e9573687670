import { closeSync, openSync } from 'node:fs';
import type { CategoryLogger } from '#shared/logger.ts';

interface WindowsAddon {
  isAvailable: boolean;
  allocateHiddenConsole(): boolean;
}

/**
 * Node is a console program, so the process normally has a console for its children already. One that was started
 * detached cannot get a console without native code; `runProgram` then hides that of each child.
 */
const inheritedConsole: WindowsAddon = {
  isAvailable: true,
  allocateHiddenConsole() {
    try {
      closeSync(openSync(String.raw`\\.\CONOUT$`, 'r+'));
      return true;
    } catch {
      return false;
    }
  },
};

const askedAddons = new WeakSet<WindowsAddon>();

/** Allocates, once, a hidden console that child processes inherit instead of opening a window of their own. */
export function allocateHiddenConsoleOnWindows(
  log: CategoryLogger,
  { platform = process.platform as string, getAddon = () => inheritedConsole } = {},
): void {
  if (platform !== 'win32') return;
  const addon = getAddon();
  if (askedAddons.has(addon)) return;
  askedAddons.add(addon);
  if (addon.isAvailable && addon.allocateHiddenConsole()) {
    log.info('Hidden console allocated for console children');
  } else {
    log.warn('Hidden console not allocated, console children may flash windows');
  }
}
