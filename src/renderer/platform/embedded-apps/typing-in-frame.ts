import type { Dispose } from '#shared/async/disposable.ts';

/** Within this time, a key follows the one before, or a click, without a look at the screen. */
const burstMs = 1000;
let pressedAt = -Infinity;

/** Notes clicks in frames until disposed. Whoever has just clicked there is not typing. */
export function followFramePresses(): Dispose {
  const note = (): void => void (pressedAt = performance.now());
  window.addEventListener('framepointerdown', note);
  return () => window.removeEventListener('framepointerdown', note);
}

/**
 * Ignores the keys that the user still types for the frame that has the focus. The message box would take them otherwise,
 * and Enter would send a text or approve a request that they have not read.
 */
export function endTypingInFrame(): void {
  const startedAt = performance.now();
  const isClick = startedAt - pressedAt < burstMs;
  if (isClick || !(document.activeElement instanceof HTMLIFrameElement)) return;
  const typing = new AbortController();
  const options = { capture: true, signal: typing.signal };
  const ignore = (event: KeyboardEvent): void => {
    if (performance.now() - startedAt >= burstMs) {
      typing.abort();
      return;
    }
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  window.addEventListener('keydown', ignore, options);
  window.addEventListener('pointerdown', () => typing.abort(), options);
}
