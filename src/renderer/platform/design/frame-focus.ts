import type { Dispose } from '#shared/async/disposable.ts';

type Focus = (this: HTMLElement, options?: FocusOptions) => void;

/** The page learns of a click in a frame a little later than the focus moves there. */
const clickReportMs = 250;
/** On a busy computer, it takes longer. */
export const latestClickReportMs = 1500;
/** A command or a button may load what takes the focus. */
const returnMs = 1000;

let usersFrame: Element | undefined;
/** Set for a moment after the user has clicked outside the frame or pressed a shortcut. */
let returning: ReturnType<typeof setTimeout> | undefined;

function findFrame(element: Element | null): Element | undefined {
  return element?.closest('iframe, [data-guest-slot]') ?? undefined;
}

function setUsersFrame(frame: Element | undefined): void {
  clearTimeout(returning);
  returning = undefined;
  usersFrame = frame;
  // Dialogs of the shell read it.
  document.documentElement.toggleAttribute('data-user-in-frame', frame !== undefined);
}

/**
 * Returns whether the user works in a frame or an embedded site, or in this one. It stays true after the frame has gone,
 * until the user clicks outside, presses a shortcut or moves the focus.
 */
export function isUserInFrame(frame = usersFrame): boolean {
  return frame !== undefined && frame === usersFrame && !returning;
}

/** Lets scripts move the focus out of a frame, because the user has clicked outside or pressed a shortcut. */
export function returnFromFrame(): void {
  const frame = usersFrame;
  if (!frame) return;
  setUsersFrame(undefined);
  usersFrame = frame;
  // A button or a command may also leave the focus in the frame.
  returning = setTimeout(() => {
    setUsersFrame(findFrame(document.activeElement) === frame ? frame : undefined);
  }, returnMs);
}

/**
 * Lets only the user move the focus between our controls and foreign pages. Otherwise, what they type for a page could
 * send a message or approve a request here, and the page could hear what they type for us.
 */
export function keepFocusWithUser(): Dispose {
  const ending = new AbortController();
  const { prototype } = HTMLElement;
  const { value: focus } = Object.getOwnPropertyDescriptor(prototype, 'focus') as { value: Focus };
  // Only the application's own browser, whose pages have no port, tells what happens in frames.
  const hearsClicks = window.location.port === '';
  /** Where the user was last. */
  let place: HTMLElement | undefined;
  let wentAt = -Infinity;
  let refused: { frame: HTMLElement; at: number } | undefined;
  const isRecent = (at = -Infinity, ms = clickReportMs): boolean => performance.now() - at < ms;

  prototype.focus = function (this: HTMLElement, options) {
    const frame = findFrame(this);
    if (frame) setUsersFrame(frame);
    if (frame || !isUserInFrame()) focus.call(this, options);
  };
  const follow = (type: string, listener: (event: Event) => void): void =>
    window.addEventListener(type, listener, { signal: ending.signal, capture: true });
  follow('pointerdown', returnFromFrame);
  follow('keydown', (event) => {
    if (/^(?:Tab|F6)$/.test((event as KeyboardEvent).key)) wentAt = performance.now();
  });
  follow('focusin', ({ target }) => {
    if (!(target instanceof HTMLElement)) return;
    place = target;
    setUsersFrame(findFrame(target));
  });
  follow('framepointerdown', () => {
    wentAt = performance.now();
    const { activeElement } = document;
    if (activeElement instanceof HTMLIFrameElement) setUsersFrame((place = activeElement));
    // The click has brought the focus, which was given back before the report came.
    else if (isRecent(refused?.at, latestClickReportMs) && activeElement === place)
      refused?.frame.focus();
  });
  follow('blur', ({ target }) => {
    const frame = document.activeElement;
    if (target !== window || !(frame instanceof HTMLIFrameElement)) return;
    if (!hearsClicks || isRecent(wentAt) || isUserInFrame(frame) || !place?.isConnected) {
      setUsersFrame((place = frame));
      return;
    }
    setTimeout(() => {
      if (isUserInFrame(frame) || document.activeElement !== frame || !place) return;
      refused = { frame, at: performance.now() };
      focus.call(place);
    }, clickReportMs);
  });
  return () => {
    ending.abort();
    setUsersFrame(undefined);
    prototype.focus = focus;
  };
}
