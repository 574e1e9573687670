import type { CategoryLogger } from '#shared/logger.ts';

interface WindowsAddon {
  isAvailable: boolean;
  allocateHiddenConsole(): boolean;
}

/** No add-on is shipped yet. Until one is, `runProgram` hides the console of each child by itself. */
const missingAddon: WindowsAddon = { isAvailable: false, allocateHiddenConsole: () => false };

const askedAddons = new WeakSet<WindowsAddon>();

/** Allocates, once, a hidden console that child processes inherit instead of opening a window of their own. */
export function allocateHiddenConsoleOnWindows(
  log: CategoryLogger,
  { platform = process.platform as string, getAddon = () => missingAddon } = {},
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
