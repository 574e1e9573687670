import { waitAtMost } from '#shared/async/deadline.ts';

/** A hidden window, or one that nobody has opened in a browser yet, shows nothing for as long as that lasts. */
const longestWaitMs = 3000;

let noteDrawing = (): void => {};
const drawing = new Promise<void>((resolve) => (noteDrawing = resolve));
let startupMs: number | undefined;

/** Notes that a window shows its first content. */
export function noteFirstDrawing(): void {
  startupMs ??= performance.now();
  noteDrawing();
}

/** Returns how long the process had run when a window showed its first content. */
export const getStartupMs = (): number | undefined => startupMs;

/** Resolves when a window shows its first content, or when that takes unusually long. */
export const whenFirstDrawn = (): Promise<void> => waitAtMost(longestWaitMs, drawing);
