const restsAfterMs = 10_000;

/**
 * Stops the text cursor's blinking while nobody types or points, as desktops do. Drawing it uses more of the
 * processor than everything else in an idle window.
 */
export function followCaret(): void {
  const { style } = document.documentElement;
  let timer: number | undefined;
  const blink = (): void => {
    clearTimeout(timer);
    style.removeProperty('caret-animation');
    timer = window.setTimeout(() => style.setProperty('caret-animation', 'manual'), restsAfterMs);
  };
  for (const type of ['keydown', 'pointerdown', 'focus', 'input']) {
    window.addEventListener(type, blink, true);
  }
  blink();
}
