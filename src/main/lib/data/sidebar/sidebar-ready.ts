import { Emitter } from '#shared/async/emitter.ts';

const becameReady = new Emitter();
let isReady = false;

export function markSidebarReady(): void {
  if (isReady) return;
  isReady = true;
  becameReady.emit();
}

/** Resolves once a window has been sent its task list. Without a window, it never does. */
export async function whenSidebarReady(): Promise<void> {
  if (!isReady) await new Promise<void>((resolve) => becameReady.on(resolve));
}
