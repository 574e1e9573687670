import { setTimeout as delay } from 'node:timers/promises';
import { median, report } from './figures.ts';
import { finishAnswer, memoryOf, withPerson } from './person.ts';

// Measures how soon a view of an application appears beside a task, and what an installed application costs at the start.

const runs = 10;
const name = 'Follow-ups';
const settledMs = 5000;

// Waiting from outside would add up to half a second. Both functions run in pages and return times since 1970.

const readNextClick = (): Promise<number> =>
  new Promise((resolve) => {
    const options = { once: true, capture: true };
    addEventListener('click', () => resolve(Date.now()), options);
  });

const readDrawnAt = (): Promise<number> =>
  new Promise((resolve) => {
    new PerformanceObserver((list) => {
      resolve(performance.timeOrigin + list.getEntries().at(-1)!.startTime);
    }).observe({ type: 'largest-contentful-paint', buffered: true });
  });

await withPerson(async (person) => {
  const { device } = person;
  const restart = async (): Promise<number> => {
    await device.quit();
    await device.startApplication();
    await delay(settledMs);
    return memoryOf(device.application.pid);
  };
  const bare = await restart();
  await person.openView('Apps');
  await person.button(`Install ${name}`).click();
  await person.page.getByRole('dialog').getByRole('button', { name: 'Install' }).click();
  await person.sees(`“${name}” is installed`);
  report({
    name: 'start with an installed application: the main process',
    value: await restart(),
    unit: 'MB',
    baseline: { name: 'without one', value: bare },
  });

  await person.startTask('Hello again');
  await person.sees('I am the practice model');
  await finishAnswer(person);
  await person.button('Show the task’s files').click();
  const times: number[] = [];
  for (let run = 0; run <= runs; run++) {
    await person.button('New tab').click();
    const item = person.page.getByRole('menuitem', { name });
    await item.waitFor();
    const clicked = person.page.evaluate(readNextClick);
    await item.click();
    const view = person.page.frameLocator(`iframe[title="${name}"]`).frameLocator('iframe');
    await view.getByText('Nothing to follow up').waitFor();
    const drawnAt = await view.locator('html').evaluate(readDrawnAt);
    times.push(drawnAt - (await clicked));
    await person.page.getByRole('tab', { name }).press('Delete');
  }
  const [first = NaN, ...later] = times;
  report({
    name: 'a view of an application appears beside the task',
    value: median(later),
    unit: 'ms',
    aim: 300,
    baseline: { name: 'the first time, with the start of its code', value: first },
  });
});
process.exit();
