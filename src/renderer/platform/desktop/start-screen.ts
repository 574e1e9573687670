/** What the user has typed while the page was loading. */
export interface EarlyText {
  text: string;
  /** Messages that ended with Enter, oldest first. */
  sent: readonly string[];
}

type Receiver = (typed: EarlyText | undefined) => void;

const waiting: Receiver[] = [];

let noteReplaced = (): void => {};
/** Resolves when the page shows what its own code has drawn. */
export const startScreenReplaced = new Promise<void>((resolve) => {
  if (document.querySelector('#start-screen')) noteReplaced = resolve;
  else resolve();
});

/**
 * Removes the start screen that `public/start-screen.js` has shown, and passes on what was typed there. Waits until an
 * input method has completed the current word.
 */
export function replaceStartScreen(receive: Receiver = () => {}): void {
  const screen = document.querySelector('#start-screen');
  const box = screen?.querySelector('textarea');
  if (!screen || !box) {
    receive(undefined);
    return;
  }
  waiting.push(receive);
  if (waiting.length > 1) return;
  const replace = (): void => {
    const sent = JSON.parse(box.dataset.sent ?? '[]') as string[];
    const typed = box.value || sent.length > 0 ? { text: box.value, sent } : undefined;
    screen.remove();
    noteReplaced();
    for (const each of waiting.splice(0)) each(typed);
  };
  if (box.dataset.isComposing === undefined) replace();
  else box.addEventListener('compositionend', () => setTimeout(replace), { once: true });
}
