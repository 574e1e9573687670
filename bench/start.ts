import { spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { Browser } from '#platform/shell/browser/browser.ts';
import { findBrowser } from '#platform/shell/browser/find.ts';
import { appOrigin } from '#platform/shell/browser/flags.ts';
import type { Person } from '../e2e/person.ts';
import { BarePage } from './bare-page.ts';
import { median, report } from './figures.ts';
import { memoryOf, withPerson, workOf } from './person.ts';

// Measures start-up time, and memory and CPU use while idle.

const runs = 9;

/**
 * Evaluates to the time of the first paint with content, in milliseconds since 1970. That is the start screen, whose
 * composer takes text before the page's own code draws it again (`public/start-screen.js`). The browser buffers the time,
 * so the measurement does not disturb the start.
 */
const readDrawnAt = `new Promise((resolve) => {
  new PerformanceObserver((list) => {
    resolve(performance.timeOrigin + list.getEntries()[0].startTime);
  }).observe({ type: 'largest-contentful-paint', buffered: true });
})`;

async function startApplication(person: Person): Promise<number> {
  const { device } = person;
  await device.quit();
  const startedAt = Date.now();
  device.launch();
  await delay(2500);
  await device.connect();
  const drawnAt = await device.page.evaluate<number>(readDrawnAt);
  // The composer must be usable as soon as the text is painted.
  await person.composer.fill('Hello', { timeout: 1000 });
  return drawnAt - startedAt;
}

/** Measures the baseline: an empty page in a browser that the shell starts in the same way. */
async function startBarePage(profileDirectory: string): Promise<number> {
  const page = new BarePage();
  await page.serve();
  const startedAt = Date.now();
  const browser = new Browser({
    binary: findBrowser(process.env) ?? '',
    profileDirectory,
    temporaryDirectory: profileDirectory,
    isHeadless: true,
    port: page.port,
    className: 'bench',
    hasDebuggingPort: false,
  });
  const frame = await browser.open();
  await frame.navigate(appOrigin);
  await delay(1000);
  const drawnAt = (await frame.evaluate(readDrawnAt)) as number;
  await browser.close();
  page.close();
  return drawnAt - startedAt;
}

async function measureStart(person: Person): Promise<void> {
  const profile = mkdtempSync(path.join(tmpdir(), 'bare-page-'));
  await startBarePage(profile);
  const times: number[] = [];
  const bareTimes: number[] = [];
  for (let run = 0; run < runs; run += 1) {
    times.push(await startApplication(person));
    bareTimes.push(await startBarePage(profile));
  }
  rmSync(profile, { recursive: true, force: true });
  report({
    name: 'start of the process to a composer that takes text',
    value: median(times),
    unit: 'ms',
    baseline: { name: 'an empty page in the same browser', value: median(bareTimes) },
  });
}

/** The page also loads what a conversation needs once it is idle. That is not counted. */
function reportScripts(): void {
  const sizes = JSON.parse(readFileSync('dist/first-page-sizes.json', 'utf8')) as object;
  const value = Object.values(sizes).reduce((sum: number, size: number) => sum + size, 0);
  report({ name: 'scripts of the first page, compressed', value, unit: 'kB', aim: 350 });
}

async function measureRest({ device }: Person): Promise<void> {
  const { pid } = device.application;
  const empty = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1e6)'], { stdio: 'ignore' });
  await delay(5000);
  report({
    name: 'memory of the main process after the start',
    value: memoryOf(pid),
    unit: 'MB',
    baseline: { name: 'a Node process without a program', value: memoryOf(empty.pid) },
  });
  empty.kill();

  // Until then, the garbage of the start is collected.
  await delay(30_000);
  const seconds = 60;
  const all = device.processes().map((process) => process.pid);
  const workOfAll = () => all.reduce((sum, each) => sum + workOf(each), 0);
  const before = { main: workOf(pid), all: workOfAll() };
  await delay(seconds * 1000);
  const share = (work: number): number => work / seconds / 10;
  const main = share(workOf(pid) - before.main);
  report({ name: 'idle: the main process, of one core', value: main, unit: '%' });
  const value = share(workOfAll() - before.all);
  report({ name: 'idle: with the browser and the local services', value, unit: '%', aim: 1 });
}

await withPerson(async (person) => {
  await measureStart(person);
  reportScripts();
  await measureRest(person);
});
process.exit();
