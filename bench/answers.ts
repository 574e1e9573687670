import type { Page } from 'playwright-core';
import type { Device } from '../e2e/device.ts';
import { composer, memoryOf, newTask, withApplication } from './application.ts';
import { numberedWord, serveBarePage } from './bare-page.ts';
import { quantile, report } from './figures.ts';

// How an answer gets from the model gateway to the eyes. `node --import tsx bench/answers.ts`

interface Stream {
  count: number;
  /** Milliseconds between two words. */
  pause: number;
}

interface Watched {
  /** When each numbered word was drawn, in milliseconds since 1970. */
  drawnAt: number[];
}

/** A message to itself reaches the page right after the picture with the new words. */
async function watchWords(page: Page): Promise<void> {
  await page.evaluate(() => {
    const drawnAt: number[] = [];
    const observer = new MutationObserver((changes) => {
      const last = Math.max(
        ...changes.map(({ target }) =>
          Number(/word(\d+)\.\s*$/.exec(target.textContent?.slice(-20) ?? '')?.[1] ?? -1),
        ),
      );
      if (last < drawnAt.length) return;
      const { port1, port2 } = new MessageChannel();
      port2.onmessage = () => {
        const now = performance.timeOrigin + performance.now();
        while (drawnAt.length <= last) drawnAt.push(now);
        port2.close();
      };
      port1.postMessage('');
    });
    observer.observe(document.body, { subtree: true, childList: true, characterData: true });
    Object.assign(window, { drawnAt });
  });
}

async function readDrawn(page: Page, { count }: Stream): Promise<number[]> {
  const areThere = (wanted: number): boolean =>
    (window as never as Watched).drawnAt.length >= wanted;
  await page.waitForFunction(areThere, count, { polling: 100, timeout: 60_000 });
  return page.evaluate(() => (window as never as Watched).drawnAt);
}

/** Answers how long after it was sent each word could be read. */
async function streamAnswer(device: Device, { count, pause }: Stream): Promise<Delays> {
  await newTask(device);
  const text = Array.from({ length: count }, (_, index) => numberedWord(index));
  await device.control('answers', [{ text, pause }]);
  await watchWords(device.page);
  await composer(device).fill('Count');
  await device.page.keyboard.press('Enter');
  const drawnAt = await readDrawn(device.page, { count, pause });
  const requests = await device.control('requests', { path: '/v1/messages' });
  const sentAt = (requests as { piecesSentAt: number[] }[])
    .map(({ piecesSentAt }) => piecesSentAt)
    .findLast((times) => times.length === count)!;
  return { drawnAt, sentAt };
}

interface Delays { drawnAt: number[]; sentAt: number[] }

const delays = ({ drawnAt, sentAt }: Delays) => drawnAt.map((time, index) => time - sentAt[index]!);
const rate = ({ drawnAt, sentAt }: Delays) => (drawnAt.length / (drawnAt.at(-1)! - sentAt[0]!)) * 1000;

await withApplication(async (device) => {
  const bare = await serveBarePage();
  const barePage = await device.page.context().newPage();
  const streamBare = async (stream: Stream) => {
    await barePage.goto(`http://127.0.0.1:${bare.port}`);
    await barePage.bringToFront();
    await watchWords(barePage);
    await barePage.evaluate(async ({ count, pause }) => {
      const answer = await fetch(`/words?count=${count}&pause=${pause}`);
      const text = document.querySelector('#text')!;
      let paragraph = text.appendChild(document.createElement('p'));
      for await (const piece of answer.body!.pipeThrough(new TextDecoderStream()) as never as AsyncIterable<string>) {
        for (const [index, part] of piece.split('\n\n').entries()) {
          if (index > 0) paragraph = text.appendChild(document.createElement('p'));
          paragraph.append(part);
        }
      }
    }, stream);
    const drawnAt = await readDrawn(barePage, stream);
    await device.page.bringToFront();
    return { drawnAt, sentAt: bare.sentAt };
  };
  for (const stream of [{ count: 300, pause: 21 }, { count: 10_000, pause: 0.5 }, { count: 50_000, pause: 0 }]) {
    const a = await streamAnswer(device, stream);
    const b = await streamBare(stream);
    console.log(stream, 'app', quantile(delays(a), 0.5), quantile(delays(a), 0.95), rate(a), 'bare', quantile(delays(b), 0.5), quantile(delays(b), 0.95), rate(b), memoryOf(device.application.pid!));
  }
});
process.exit(0);
