import path from 'node:path';
import { closeDatabase, getDatabase } from '#main/lib/data/db/database.ts';
import { subChats } from '#main/lib/data/chats/schema.ts';
import { rewriteMessages } from '#main/lib/data/messages/message-writes.ts';
import type { Person } from '../e2e/person.ts';
import { openBenchDatabase } from './database.ts';
import { median, quantile, report } from './figures.ts';
import { memoryOf, withPerson } from './person.ts';

// Measures opening and scrolling a task with 10,000 messages.

const total = 10_000;

function fill(userData: string): void {
  openBenchDatabase(path.join(userData, 'data/agents.identity-v2.db'));
  const { id: subChatId, chatId } = getDatabase().select().from(subChats).get()!;
  const messages = Array.from({ length: total }, (_, index) => ({
    id: `message-${index}`,
    role: index % 2 ? ('assistant' as const) : ('user' as const),
    parts: [
      { type: 'text' as const, text: `Message ${index}. ${'Some **words** of it. '.repeat(20)}` },
    ],
  }));
  rewriteMessages({ chatId, subChatId }, messages);
  closeDatabase();
}

/** Returns the time from the click to the frame that shows the newest message. */
function open(person: Person): Promise<number> {
  return person.button('Hello').evaluate(
    (button, newest) =>
      new Promise<number>((resolve) => {
        const start = performance.now();
        const observer = new MutationObserver(() => {
          if (!document.body.textContent.includes(newest)) return;
          observer.disconnect();
          const { port1, port2 } = new MessageChannel();
          port2.onmessage = () => resolve(performance.now() - start);
          port1.postMessage('');
        });
        observer.observe(document.body, { subtree: true, childList: true, characterData: true });
        (button as HTMLElement).click();
      }),
    `Message ${total - 1}.`,
  );
}

/** Scrolls back through the messages and returns the duration of each frame, in milliseconds. */
function scroll(person: Person, pixels: number): Promise<number[]> {
  return person.page.getByRole('list', { name: 'Messages' }).evaluate(async (list, step) => {
    let frame: Element = list;
    while (!['auto', 'scroll'].includes(getComputedStyle(frame).overflowY)) {
      frame = frame.parentElement!;
    }
    const times: number[] = [];
    let last = performance.now();
    while (times.length < 200) {
      frame.scrollBy(0, -step);
      await new Promise(requestAnimationFrame);
      const now = performance.now();
      times.push(now - last);
      last = now;
    }
    return times;
  }, pixels);
}

await withPerson(async (person) => {
  const { device } = person;
  await device.quit();
  fill(device.userData);
  await device.startApplication();
  const times: number[] = [];
  for (let run = 0; run < 9; run += 1) {
    await person.button('New task').click();
    await person.button('Hello').waitFor();
    times.push(await open(person));
  }
  const name = 'a task of 10,000 messages';
  report({ name: `${name}: open it`, value: median(times), unit: 'ms', aim: 200 });
  const before = memoryOf(device.application.pid);
  // This matches the top speed of a mouse wheel.
  const pictures = await scroll(person, 300);
  report({
    name: `${name}: a picture while scrolling, slowest of 20`,
    value: quantile(pictures, 0.95),
    unit: 'ms',
    aim: 17,
  });
  while (!(await person.reads()).includes('Message 0.')) await scroll(person, 5000);
  report({
    name: `${name}: memory of the main process at its start`,
    value: memoryOf(device.application.pid),
    unit: 'MB',
    baseline: { name: 'before it was read', value: before },
  });
});
process.exit();
