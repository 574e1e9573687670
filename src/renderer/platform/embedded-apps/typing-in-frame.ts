const pauseMs = 1000;

/**
 * Ignores the keys that the user still types for the frame that has the focus, until they pause or click. The message box
 * would take them otherwise, and Enter would send a text or approve a request that they have not read.
 */
export function endTypingInFrame(): void {
  if (!(document.activeElement instanceof HTMLIFrameElement)) return;
  const typing = new AbortController();
  const options = { capture: true, signal: typing.signal };
  let latestAt = performance.now();
  const ignore = (event: KeyboardEvent): void => {
    const hasPaused = performance.now() - latestAt >= pauseMs;
    latestAt = performance.now();
    if (hasPaused) {
      typing.abort();
      return;
    }
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  window.addEventListener('keydown', ignore, options);
  window.addEventListener('pointerdown', () => typing.abort(), options);
}
