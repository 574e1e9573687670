import type { Page } from 'playwright-core';
import type { Person } from '../e2e/person.ts';
import { BarePage, numberedWord, type Stream } from './bare-page.ts';
import { median, quantile, report } from './figures.ts';
import { finishAnswer, memoryOf, withPerson } from './person.ts';

// Measures how long an answer takes from the model gateway to the screen.

/** Records when each numbered word was sent and when it was drawn, in milliseconds since 1970. */
interface Delivery {
  sentAt: number[];
  drawnAt: number[];
}

/** One stream runs at reading speed, the other at full speed. */
const steady: Stream = { count: 300, pause: 21 };
const fast: Stream = { count: 20_000, pause: 0 };

/**
 * Records when each word is painted. Both pages update the DOM just before a frame, so a message that they post
 * to themselves arrives just after it.
 */
async function watchWords(page: Page): Promise<void> {
  await page.evaluate(() => {
    const drawnAt: number[] = [];
    const observer = new MutationObserver((changes) => {
      const last = Math.max(
        ...changes.map(({ target }) =>
          Number(/.*word(\d+)\./s.exec(target.textContent?.slice(-100) ?? '')?.[1] ?? -1),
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

async function readDrawn(page: Page, count: number): Promise<number[]> {
  const read = (): number[] => (window as never as Pick<Delivery, 'drawnAt'>).drawnAt;
  const areThere = (wanted: number): boolean =>
    (window as never as Pick<Delivery, 'drawnAt'>).drawnAt.length >= wanted;
  await page.waitForFunction(areThere, count, { polling: 100, timeout: 60_000 });
  return page.evaluate(read);
}

async function streamAnswer(person: Person, { count, pause }: Stream): Promise<Delivery> {
  const { device, page } = person;
  await page.bringToFront();
  await person.button('New task').click();
  const text = Array.from({ length: count }, (_, index) => numberedWord(index));
  await device.control('answers', [{ text, pause }]);
  await watchWords(page);
  await person.say('Count');
  const drawnAt = await readDrawn(page, count);
  await finishAnswer(person);
  const requests = await device.control('requests', { path: '/v1/messages' });
  const { piecesSentAt } = (requests as { piecesSentAt: number[] }[]).findLast(
    (request) => request.piecesSentAt.length === count,
  )!;
  return { sentAt: piecesSentAt, drawnAt };
}

/** Measures the baseline: a page that only appends the streamed words to paragraphs. */
async function streamBare(page: Page, bare: BarePage, stream: Stream): Promise<Delivery> {
  await page.goto(`http://127.0.0.1:${bare.port}`);
  await page.bringToFront();
  await watchWords(page);
  await page.evaluate(async ({ count, pause }) => {
    const answer = await fetch(`/words?count=${count}&pause=${pause}`);
    const reader = answer.body!.pipeThrough(new TextDecoderStream()).getReader();
    let paragraph = document.body.appendChild(document.createElement('p'));
    let heard = '';
    for (let { done, value } = await reader.read(); !done; { done, value } = await reader.read()) {
      if (!heard) {
        requestAnimationFrame(() => {
          for (const [index, part] of heard.split('\n\n').entries()) {
            if (index > 0) paragraph = document.body.appendChild(document.createElement('p'));
            paragraph.append(part);
          }
          heard = '';
        });
      }
      heard += value;
    }
  }, stream);
  return { sentAt: bare.sentAt, drawnAt: await readDrawn(page, stream.count) };
}

const delays = ({ sentAt, drawnAt }: Delivery): number[] =>
  drawnAt.map((time, index) => time - sentAt[index]!);

const rate = ({ sentAt, drawnAt }: Delivery): number =>
  (drawnAt.length / (drawnAt.at(-1)! - sentAt[0]!)) * 1000;

async function measureMemory(person: Person): Promise<void> {
  const { device } = person;
  const { pid } = device.application;
  const before = memoryOf(pid);
  const paragraph = `${'An answer that does not end. '.repeat(35)}\n\n`;
  const text = Array.from({ length: 10_000 }, () => paragraph);
  await device.control('answers', [{ text, pause: 1 }]);
  let value = 0;
  const watch = setInterval(() => (value = Math.max(value, memoryOf(pid))), 100);
  await person.startTask('Tell me everything');
  await person.button('Stop').waitFor();
  await finishAnswer(person);
  clearInterval(watch);
  const baseline = { name: 'before it', value: before };
  report({ name: 'main process: memory while 10 MB stream', value, unit: 'MB', baseline });
}

await withPerson(async (person) => {
  const bare = new BarePage();
  await bare.serve();
  const barePage = await person.page.context().newPage();
  const calm = delays(await streamAnswer(person, steady));
  const calmBare = delays(await streamBare(barePage, bare, steady));
  for (const [name, part] of [
    ['median', 0.5],
    ['slowest of 20', 0.95],
  ] as const) {
    report({
      name: `from the model gateway to the eyes, ${name}`,
      value: quantile(calm, part),
      unit: 'ms',
      baseline: { name: 'a bare page reads it from a server', value: quantile(calmBare, part) },
    });
  }
  const rates: number[] = [];
  const bareRates: number[] = [];
  for (let run = 0; run < 3; run += 1) {
    rates.push(rate(await streamAnswer(person, fast)));
    bareRates.push(rate(await streamBare(barePage, bare, fast)));
  }
  report({
    name: 'pieces of an answer, from the model gateway to the eyes',
    value: median(rates),
    unit: '/s',
    baseline: { name: 'a bare page reads them from a server', value: median(bareRates) },
  });
  bare.close();
  await barePage.close();
  await measureMemory(person);
});
process.exit();
