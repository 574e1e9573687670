import { createRequire } from 'node:module';
import path from 'node:path';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';

interface Deps {
  platform: NodeJS.Platform;
  load: (file: string) => unknown;
}

/** Loads the add-on for windows on Windows once. Returns null on other systems and if it is missing. */
export class WindowsNativeWindowAddon {
  readonly #deps: Deps;
  #addon: { value: unknown } | undefined;

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  readonly get = (): unknown => {
    this.#addon ??= { value: this.#load() };
    return this.#addon.value;
  };

  #load(): unknown {
    const { platform, load } = this.#deps;
    if (platform !== 'win32') return null;
    try {
      return load(path.join(applicationDirectory(), 'native/zuz-mic-win')) ?? null;
    } catch {
      return null;
    }
  }
}

export const { get: getWindowsNativeWindowAddon } = new WindowsNativeWindowAddon({
  platform: process.platform,
  load: createRequire(import.meta.url),
});
