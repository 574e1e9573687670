import type { Dispose } from '#shared/async/disposable.ts';
import type { Bounds } from '../api.ts';
import type { BrowserFrame } from '../browser/frame.ts';

/** Does with a browser window what the browser itself cannot. */
export interface NativeWindow {
  /** Removes the frame and the taskbar entry. */
  makePanel(): Promise<void>;
  setAlwaysOnTop(isOnTop: boolean): Promise<void>;
  hide(): Promise<void>;
  /** Shows a hidden window. */
  show(options: { focus: boolean }): Promise<void>;
  /** Brings the window to the front, also while another program is there. */
  activate(): Promise<void>;
  flash(isFlashing: boolean): Promise<void>;
  /** Restricts clicks to these rectangles in physical pixels. `null` removes the restriction. */
  setClickableArea(area: readonly Bounds[] | null): Promise<void>;
}

export interface NativeWindows {
  /** Finds the system's window behind a browser window. Returns undefined where that is unsupported. */
  find(frame: BrowserFrame): Promise<NativeWindow | undefined>;
  /** Keeps the windows that the browser opens out of sight, until disposed. `NativeWindow.show` shows them. */
  conceal(): Promise<Dispose>;
}
