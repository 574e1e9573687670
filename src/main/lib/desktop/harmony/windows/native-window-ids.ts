import type { ShellWindow } from '#platform/shell/api.ts';

/** Remembers under which ids HarmonyOS knows the application's windows. */
export class NativeWindowIds {
  readonly #ids = new WeakMap<object, string>();

  remember(window: Pick<ShellWindow, 'id'>, nativeId: string): void {
    this.#ids.set(window, nativeId);
  }

  find(window: Pick<ShellWindow, 'id'>): string | undefined {
    return this.#ids.get(window);
  }
}
