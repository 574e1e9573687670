import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { gzipSync } from 'node:zlib';
import { Browser } from '#platform/shell/browser/browser.ts';
import { findBrowser } from '#platform/shell/browser/find.ts';
import { appOrigin } from '#platform/shell/browser/flags.ts';
import type { Device } from '../e2e/device.ts';
import { memoryOf, composer, withApplication } from './application.ts';
import { serveBarePage } from './bare-page.ts';
import { quantile, report } from './figures.ts';

// From the start of the process to a window in which one can write. `node --import tsx bench/start.ts`

const runs = 7;

/**
 * When the page had drawn its main text, in milliseconds since 1970. The browser remembers, so that nobody
 * has to watch while it starts.
 */
const findDrawnAt = `new Promise((resolve) => {
  new PerformanceObserver((list) => {
    resolve(performance.timeOrigin + list.getEntries().at(-1).startTime);
  }).observe({ type: 'largest-contentful-paint', buffered: true });
})`;

/** As the shell starts it, with a page that has nothing to do. */
async function startBarePage(profileDirectory: string): Promise<number> {
  const bare = await serveBarePage();
  const startedAt = Date.now();
  const browser = new Browser({
    binary: findBrowser(process.env) ?? '',
    profileDirectory,
    isHeadless: true,
    port: bare.port,
    className: 'bench',
    hasDebuggingPort: false,
  });
  const frame = await browser.open();
  await frame.navigate(appOrigin);
  await delay(1000);
  const drawnAt = (await frame.evaluate(findDrawnAt)) as number;
  await browser.close();
  bare.close();
  return drawnAt - startedAt;
}

async function startApplication(device: Device): Promise<number> {
  await device.quit();
  const startedAt = Date.now();
  device.launch();
  await delay(2500);
  await device.connect();
  const drawnAt = (await device.page.evaluate(findDrawnAt)) as number;
  await composer(device).fill('Hello');
  return drawnAt - startedAt;
}

await withApplication(async (device) => {
  const profile = mkdtempSync(path.join(tmpdir(), 'bare-page-'));
  const times: number[] = [];
  const bareTimes: number[] = [];
  await startBarePage(profile);
  for (let run = 0; run < runs; run += 1) {
    times.push(await startApplication(device));
    bareTimes.push(await startBarePage(profile));
  }
  rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  console.log(times, bareTimes);
  report({
    name: 'from process start to a composer that takes text',
    value: quantile(times, 0.5),
    unit: 'ms',
    baseline: { name: 'an empty page in the same browser', value: quantile(bareTimes, 0.5) },
  });
  const scripts = await device.page.evaluate(() =>
    performance.getEntriesByType('resource').map(({ name }) => new URL(name).pathname).filter((name) => name.endsWith('.js')),
  );
  const sizes = scripts.map((name) => [name, gzipSync(readFileSync(`dist/renderer${name}`)).length / 1000]) as [string, number][];
  console.log(sizes);
  report({ name: 'scripts of the first page, compressed', value: sizes.reduce((a, b) => a + b[1], 0), unit: 'kB', aim: 400 });
  report({ name: 'memory of the main process after start', value: memoryOf(device.application.pid!), unit: 'MB' });
});
process.exit(0);
