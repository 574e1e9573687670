import type { GlobalKeyEvent } from '#platform/shell/api.ts';
import type { GlobalKeyboardListener } from './global-keyboard-listener.ts';

export const DEFAULT_DOUBLE_TAP_MODIFIER = 'ctrl';
export const DEFAULT_DOUBLE_TAP_THRESHOLD = 400;

const modifierCodes: Readonly<Record<string, string>> = {
  ctrl: 'Control',
  alt: 'Alt',
  opt: 'Alt',
  shift: 'Shift',
  cmd: 'Meta',
  meta: 'Meta',
  win: 'Meta',
  super: 'Meta',
};

/** Returns the physical keys of a modifier. An unknown name stands for the default modifier. */
export function resolveDoubleTapModifier(modifier: string): readonly string[] {
  const name = modifierCodes[modifier.toLowerCase()] ?? modifierCodes[DEFAULT_DOUBLE_TAP_MODIFIER]!;
  return [`${name}Left`, `${name}Right`];
}

interface Options {
  /** The physical keys of the modifier. */
  codes: readonly string[];
  thresholdMs: number;
  consumer: string;
  onDoubleTap: () => void;
}

interface Deps {
  keyboard: Pick<GlobalKeyboardListener, 'attach' | 'detachGlobalKeyboardConsumer'>;
  now?: () => number;
}

/** Detects two taps of a modifier key in quick succession. Any other key in between cancels them. */
export class DoubleModifierDetector {
  readonly #options: Options;
  readonly #deps: Deps;
  #isHeld = false;
  #lastTapAt: number | undefined;

  constructor(options: Options, deps: Deps) {
    this.#options = options;
    this.#deps = deps;
  }

  start(): Promise<boolean> {
    return this.#deps.keyboard.attach(this.#options.consumer, (event) => this.#onKey(event));
  }

  stop(): void {
    this.#deps.keyboard.detachGlobalKeyboardConsumer(this.#options.consumer);
    this.#cancel();
  }

  #onKey({ kind, code }: GlobalKeyEvent): void {
    const { codes, thresholdMs, onDoubleTap } = this.#options;
    if (!codes.includes(code)) {
      this.#cancel();
      return;
    }
    if (kind === 'down') {
      // The system repeats a key that is held down.
      this.#isHeld = true;
      return;
    }
    if (!this.#isHeld) return;
    this.#isHeld = false;
    const { now = Date.now } = this.#deps;
    const tappedAt = now();
    const isSecond = this.#lastTapAt !== undefined && tappedAt - this.#lastTapAt <= thresholdMs;
    this.#lastTapAt = isSecond ? undefined : tappedAt;
    if (isSecond) onDoubleTap();
  }

  #cancel(): void {
    this.#isHeld = false;
    this.#lastTapAt = undefined;
  }
}
