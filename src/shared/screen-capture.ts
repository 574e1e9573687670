/** What a shortcut has captured of another program. */
export interface ScreenCapture {
  requestId: string;
  /** The name of the captured program or window. */
  target: string;
  /** The text that the captured window offers to screen readers. */
  axText?: string;
  screenshotDataURL: string;
}

export interface ScreenCaptureFailure {
  requestId: string;
  error: string;
  /** Why it failed, as one word. "permission" means that macOS does not allow recording the screen. */
  reason: string;
}

/** The shortcuts that can capture another program, by the name of their mode. */
export const screenCaptureShortcuts = {
  'command-shift-2': 'cmd+shift+2',
  'option-shift-s': 'opt+shift+s',
  'control-option-s': 'ctrl+opt+s',
} as const;

export type ScreenCaptureMode = 'none' | keyof typeof screenCaptureShortcuts;
