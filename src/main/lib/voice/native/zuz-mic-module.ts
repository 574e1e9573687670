import { createRequire } from 'node:module';
import path from 'node:path';
import { getWindowsNativeWindowAddon } from '#main/lib/desktop/activation/windows-native-addon.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';
import type { CategoryLogger } from '#shared/logger.ts';

/** Listens for the button of a ZUZ Mic, a wireless microphone. Comes with the product for macOS and Windows. */
export interface ZuzMicModule {
  /** Calls back once for each press, also while another program is in front. Other programs do not get the press. */
  start: (onPressed: () => void) => void;
  stop: () => void;
  isActive?: () => boolean;
  getForegroundAppInfo?: () => unknown;
}

interface LoadDeps {
  load: (file: string) => unknown;
  log: Pick<CategoryLogger, 'info' | 'warn'>;
}

interface WindowsLoadDeps {
  loadZuzMicWinAddon: () => unknown;
  log: LoadDeps['log'];
}

const log = createCategoryLogger('ZuzMic');
const defaultDeps: LoadDeps = { load: createRequire(import.meta.url), log };
const windowsDeps: WindowsLoadDeps = { loadZuzMicWinAddon: getWindowsNativeWindowAddon, log };

/** Returns null if the module is missing or lacks a function. The button then does nothing here. */
export function loadMacZuzMicNative(deps = defaultDeps): ZuzMicModule | null {
  const file = path.join(applicationDirectory(), 'resources', 'bin', 'fn_key_tap.node');
  try {
    const module = adaptAddon(deps.load(file));
    if (!module) throw new Error('fn_key_tap addon does not expose ZUZ HID APIs');
    deps.log.info('ZUZ Mic button native addon loaded (macOS fn_key_tap)', { path: file });
    return module;
  } catch (error) {
    const data = { error: errorMessage(error) };
    deps.log.warn('ZUZ Mic button native addon unavailable on macOS', data);
    return null;
  }
}

/** Returns null if the package is missing or does not work on this computer. */
export function loadWindowsZuzMicNative(deps = windowsDeps): ZuzMicModule | null {
  const addon = deps.loadZuzMicWinAddon();
  const module = isRecord(addon) && addon.isAvailable === true && adaptAddon(addon);
  if (!module) {
    deps.log.warn('ZUZ Mic button native addon was not loaded on Windows');
    return null;
  }
  deps.log.info('ZUZ Mic button native addon loaded (Windows zuz-mic-win)');
  return module;
}

function adaptAddon(addon: unknown): ZuzMicModule | undefined {
  const start = findFunction<ZuzMicModule['start']>(addon, 'startZuzMicButton');
  const stop = findFunction<ZuzMicModule['stop']>(addon, 'stopZuzMicButton');
  if (!start || !stop) return undefined;
  const isActive = findFunction<() => boolean>(addon, 'isZuzMicButtonActive');
  const getForegroundAppInfo = findFunction<() => unknown>(addon, 'getForegroundApplicationInfo');
  return {
    start,
    stop,
    ...(isActive && { isActive }),
    ...(getForegroundAppInfo && { getForegroundAppInfo }),
  };
}

/** Returns a function of a native module, bound to it, if it has one of this name. */
export function findFunction<Type>(module: unknown, name: string): Type | undefined {
  const member: unknown = isRecord(module) ? module[name] : undefined;
  return typeof member === 'function' ? (member.bind(module) as Type) : undefined;
}
