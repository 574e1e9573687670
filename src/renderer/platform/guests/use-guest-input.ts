import { type RefObject, useEffect } from 'react';
import type { SendAction } from './guest-connection.ts';
import { toKeyAction, toPasteAction, toPointerAction, toWheelAction } from './guest-input.ts';

interface Elements {
  canvas: RefObject<HTMLCanvasElement | null>;
  /** Has the keyboard's focus while the user works in the site, so that input methods can write into it. */
  field: RefObject<HTMLTextAreaElement | null>;
  send: RefObject<SendAction | undefined>;
  /** Moves the focus out of the site. */
  onLeave: () => void;
}

/** Passes pointer, wheel, keys, input methods and pastes on to the site. */
export function useGuestInput({ canvas, field, send, onLeave }: Elements): void {
  useEffect(() => {
    const [surface, input] = [canvas.current!, field.current!];
    const ending = new AbortController();
    const { signal } = ending;
    const post: SendAction = (action) => send.current?.(action);
    passPointer(surface, input, post, signal);
    passKeys(input, post, onLeave, signal);
    passText(input, post, signal);
    return () => ending.abort();
  }, [canvas, field, send, onLeave]);
}

function passPointer(
  surface: HTMLCanvasElement,
  input: HTMLTextAreaElement,
  post: SendAction,
  signal: AbortSignal,
): void {
  let clicks = { count: 0, at: 0, x: 0, y: 0 };
  let waitingMove: PointerEvent | undefined;

  function passMove(): void {
    if (!waitingMove) return;
    post(toPointerAction(waitingMove, surface.getBoundingClientRect(), 0));
    waitingMove = undefined;
  }

  function countClicks({ clientX: x, clientY: y, timeStamp: at }: PointerEvent): number {
    const isNear = Math.hypot(x - clicks.x, y - clicks.y) < 5 && at - clicks.at < 500;
    clicks = { count: isNear ? (clicks.count % 3) + 1 : 1, at, x, y };
    return clicks.count;
  }

  surface.addEventListener(
    'pointerdown',
    (event) => {
      event.preventDefault();
      surface.setPointerCapture(event.pointerId);
      input.focus({ preventScroll: true });
      passMove();
      post(toPointerAction(event, surface.getBoundingClientRect(), countClicks(event)));
    },
    { signal },
  );
  surface.addEventListener(
    'pointerup',
    (event) => {
      passMove();
      post(toPointerAction(event, surface.getBoundingClientRect(), clicks.count));
    },
    { signal },
  );
  surface.addEventListener(
    'pointermove',
    (event) => {
      if (!waitingMove) requestAnimationFrame(passMove);
      waitingMove = event;
    },
    { signal },
  );
  surface.addEventListener(
    'wheel',
    (event) => {
      event.preventDefault();
      post(toWheelAction(event, surface.getBoundingClientRect()));
    },
    { signal, passive: false },
  );
}

function passKeys(
  input: HTMLTextAreaElement,
  post: SendAction,
  onLeave: () => void,
  signal: AbortSignal,
): void {
  // On the window, so that the application's own shortcuts have been handled before.
  const passKey = (event: KeyboardEvent): void => {
    if (event.target !== input || event.defaultPrevented) return;
    // It switches the window to full screen, and back.
    if (event.key === 'F11') return;
    if (event.key === 'F6') {
      event.preventDefault();
      if (event.type === 'keydown') onLeave();
      return;
    }
    const action = toKeyAction(event);
    if (!action) return;
    event.preventDefault();
    post(action);
  };
  window.addEventListener('keydown', passKey, { signal });
  window.addEventListener('keyup', passKey, { signal });
}

/** Passes on what is typed, composed with an input method or pasted, and whether the field has the focus. */
function passText(input: HTMLTextAreaElement, post: SendAction, signal: AbortSignal): void {
  function takeText(): void {
    if (input.value) post({ type: 'insert', text: input.value });
    input.value = '';
  }
  input.addEventListener('compositionupdate', ({ data }) => post({ type: 'compose', text: data }), {
    signal,
  });
  input.addEventListener(
    'compositionend',
    ({ data }) => {
      if (!data) post({ type: 'compose', text: '' });
      takeText();
    },
    { signal },
  );
  input.addEventListener(
    'input',
    (event) => {
      if (!(event as InputEvent).isComposing) takeText();
    },
    { signal },
  );
  input.addEventListener(
    'paste',
    (event) => {
      event.preventDefault();
      if (event.clipboardData) void toPasteAction(event.clipboardData).then(post);
    },
    { signal },
  );
  input.addEventListener('focus', () => post({ type: 'focus', isFocused: true }), { signal });
  input.addEventListener('blur', () => post({ type: 'focus', isFocused: false }), { signal });
}
