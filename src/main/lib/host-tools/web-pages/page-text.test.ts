import { Worker } from 'node:worker_threads';
import { expect, it } from 'vitest';
import { convertWebPage, type WebPage } from './page-text.ts';

/** Starts the worker from its TypeScript source instead of the bundle. */
function startWorker(workerData: WebPage): Worker {
  const source = JSON.stringify(new URL('page-text-worker.ts', import.meta.url));
  const script = `import('tsx/esm/api').then(({ register }) => (register(), import(${source})))`;
  return new Worker(script, { eval: true, workerData });
}

const url = 'https://a.example/';

it('converts a page, and gives up one that would take for ever', async () => {
  const page = { html: '<h1>Prices</h1><a href="/b">More</a>', url };
  expect(await convertWebPage(page, { startWorker })).toBe(
    '# Prices\n\nMore (https://a.example/b)',
  );
  const crafted = { html: '<b>'.repeat(1_600_000), url };
  const conversion = convertWebPage(crafted, { startWorker, limitMs: 3000 });
  await expect(conversion).rejects.toThrow('took longer');
});
