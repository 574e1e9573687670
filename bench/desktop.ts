import { startDesktop } from '#platform/shell/test/desktop.ts';
import { Device } from '../e2e/device.ts';
import { startWithQuickPick } from '../e2e/quick-pick-page.ts';
import { median, report } from './figures.ts';

// Measures what a user notices on a real X11 desktop, while another program is in front.

const runs = 9;
const shortcut = 'ctrl+alt+space';

const desktop = await startDesktop();
const device = new Device();
device.savesProcessorTime = false;
try {
  const quickPick = await startWithQuickPick(device, desktop);
  await desktop.openOtherProgram();
  const line = quickPick.getByRole('combobox');
  /** Presses the keys, then letters until one of them arrives, and returns how long that took. */
  const timeUntilTyped = async (...keys: string[]): Promise<number> => {
    let typedAt: number | undefined;
    const typed = line.evaluate(
      (input) =>
        new Promise<number>((resolve) => {
          input.addEventListener('input', () => resolve(Date.now()), { once: true });
        }),
    );
    void typed.then((time) => (typedAt = time));
    const pressedAt = Date.now();
    if (keys.length > 0) await desktop.pressKeys(...keys);
    // Letters that are typed too early reach the other program.
    while (typedAt === undefined) await desktop.pressKeys('a');
    return typedAt - pressedAt;
  };
  const times: number[] = [];
  const openTimes: number[] = [];
  for (let run = 0; run < runs; run += 1) {
    times.push(await timeUntilTyped(shortcut));
    openTimes.push(await timeUntilTyped());
    await desktop.pressKeys('Escape');
    while ((await desktop.focusedWindow()) !== 'Other program');
  }
  report({
    name: 'quick pick takes text after its shortcut',
    value: median(times),
    unit: 'ms',
    aim: 150,
    baseline: { name: 'a letter typed into the open window', value: median(openTimes) },
  });
} finally {
  await device.dispose();
  await desktop.stop();
}
