const pauseMs = 1000;

/**
 * Ignores the keys that the user still types for the frame that has the focus, until they pause. The message box would
 * take them otherwise, and Enter would send a text or approve a request that they have not read.
 */
export function endTypingInFrame(): void {
  if (!(document.activeElement instanceof HTMLIFrameElement)) return;
  let latestAt = performance.now();
  const follow = (event: KeyboardEvent): void => {
    const hasPaused = performance.now() - latestAt >= pauseMs;
    latestAt = performance.now();
    if (hasPaused) {
      window.removeEventListener('keydown', follow, true);
      return;
    }
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  window.addEventListener('keydown', follow, true);
}
