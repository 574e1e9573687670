import {
  type FrameInput,
  isBrowserKey,
  repeatFrameInput,
  suppressBrowserHabits,
} from '#shared/browser-habits.ts';

/** Frames run the script in a world that their documents cannot reach, so that none can press keys for the user. */
export const frameInputWorld = 'frame-input';
/** The function to which the script gives what it passes on. */
export const frameInputBinding = 'passOnInput';

/** Some compilers leave calls to `__name` in the source of a function. */
const withName = (script: string): string => `{ const __name = (value) => value; ${script} }`;

/** Returns the script that follows the input of a frame. */
export function frameInputScript(): string {
  const passOn = `(input) => globalThis.${frameInputBinding}(JSON.stringify(input))`;
  return withName(`(${String(suppressBrowserHabits)})({
    isMac: /mac/i.test(navigator.platform),
    isBrowserKey: ${String(isBrowserKey)},
    passOn: ${passOn},
  });`);
}

/** Returns the script that repeats in the page what a frame has passed on. */
export function repeatedInputScript(payload: string): string {
  const input = JSON.parse(payload) as FrameInput;
  return withName(`(${String(repeatFrameInput)})(${JSON.stringify(input)});`);
}
