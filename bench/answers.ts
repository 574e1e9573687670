import type { Page } from 'playwright-core';
import type { Device } from '../e2e/device.ts';
import { composer, memoryOf, withApplication } from './application.ts';
import { quantile, report } from './figures.ts';

const debug = true;
const word = (_: unknown, index: number): string => `word${index}.${index % 50 === 49 ? '\n\n' : ' '}`;

/** Notes when each numbered word is to be seen: the message comes after the picture with it was drawn. */
async function watchWords(page: Page): Promise<void> {
  await page.evaluate(() => {
    const seenAt: number[] = [];
    const observer = new MutationObserver((changes) => {
      let last = -1;
      for (const { target } of changes) {
        const text = (target.textContent ?? '').slice(-30);
        for (const [, count] of text.matchAll(/word(\d+)\./g)) last = Math.max(last, Number(count));
      }
      if (last < seenAt.length) return;
      const { port1, port2 } = new MessageChannel();
      port2.addEventListener('message', () => {
        const now = performance.timeOrigin + performance.now();
        while (seenAt.length <= last) seenAt.push(now);
        port1.close();
      });
      port2.start();
      port1.postMessage(0);
    });
    observer.observe(document.body, { subtree: true, childList: true, characterData: true });
    Object.assign(window, { seenAt, observer });
  });
}

async function readSeen(page: Page, count: number): Promise<number[]> {
  await page.waitForFunction((all) => (window as never as { seenAt: number[] }).seenAt.length >= all, count, { polling: 100, timeout: 120000 });
  return page.evaluate(() => {
    (window as never as { observer: MutationObserver }).observer.disconnect();
    return (window as never as { seenAt: number[] }).seenAt;
  });
}

async function sentAt(device: Device): Promise<number[]> {
  const requests = await device.control('requests', { path: '/v1/messages' });
  const times = (requests as { piecesSentAt: number[] }[]).map((request) => request.piecesSentAt);
  return times.findLast((x) => x.length > 100)!;
}

await withApplication(async (device) => {
  const { page } = device;
  await composer(device).fill('Hello'); await page.keyboard.press('Enter');
  await page.getByText('practice model').first().waitFor();
  await new Promise(r => setTimeout(r, 1000));
  const run = async (count: number, pause: number) => {
    await device.control('answers', [{ text: Array.from({ length: count }, word), pause }]);
    await watchWords(page);
    let peak = 0;
    const timer = setInterval(() => peak = Math.max(peak, memoryOf(device.application!.pid!)), 50);
    await composer(device).fill('Count'); await page.keyboard.press('Enter');
    const seen = await readSeen(page, count);
    clearInterval(timer);
    const sent = await sentAt(device);
    const lags = seen.map((t, i) => t - sent[i]!);
    await page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'hidden', timeout: 100000 });
    console.log({ count, pause, peak, sentIn: sent.at(-1)! - sent[0]!, seenIn: seen.at(-1)! - sent[0]!, median: quantile(lags, 0.5), p95: quantile(lags, 0.95), last: lags.at(-1), max: quantile(lags, 1), mem: memoryOf(device.application!.pid!) });
    await new Promise(r => setTimeout(r, 1000));
  };
  await run(200, 37);
  await run(20000, 0.5);
  await run(20000, 0);
  await run(10000, 0.5);
  await page.getByRole('button', { name: 'New task' }).click();

  await run(200, 37);
});
process.exit(0);
