import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import type { Page } from 'playwright-core';
import type { RpcReply } from '#shared/rpc/channel.ts';
import { BarePage, bigPicture } from './bare-page.ts';
import { median, report } from './figures.ts';
import { withPerson } from './person.ts';

// Measures calls and file transfers between the main process and a page.

const calls = 2000;

async function timePicture(page: Page, address: string): Promise<number> {
  const times = await page.evaluate(async (url) => {
    const found: number[] = [];
    while (found.length < 7) {
      const start = performance.now();
      const image = new Image();
      image.src = `${url}?${found.length}`;
      await image.decode();
      found.push(performance.now() - start);
    }
    return found;
  }, address);
  return median(times);
}

await withPerson(async ({ device, page }) => {
  const bare = new BarePage();
  await bare.serve();
  const barePage = await page.context().newPage();
  await barePage.goto(`http://127.0.0.1:${bare.port}`);

  const times = await page.evaluate(async (count) => {
    const channel = window.shell.channel('rpc');
    const found: number[] = [];
    // Negative ids cannot collide with those of the page's own calls.
    for (let id = -1e6; found.length < count; id -= 1) {
      const start = performance.now();
      await new Promise<void>((resolve) => {
        const stop = channel.listen((reply) => {
          if ((reply as RpcReply).id !== id) return;
          stop();
          resolve();
        });
        channel.post({ id, type: 'query', path: 'app.info' });
      });
      found.push(performance.now() - start);
    }
    return found;
  }, calls);
  const bareTimes = await barePage.evaluate(async (count) => {
    const socket = new WebSocket(`ws://${location.host}`);
    await new Promise((resolve) => socket.addEventListener('open', resolve));
    const found: number[] = [];
    while (found.length < count) {
      const start = performance.now();
      await new Promise((resolve) => {
        socket.addEventListener('message', resolve, { once: true });
        socket.send('{"id":1,"type":"query","path":"app.info"}');
      });
      found.push(performance.now() - start);
    }
    return found;
  }, calls);
  report({
    name: 'a page asks the main process and has the answer',
    value: median(times),
    unit: 'ms',
    baseline: { name: 'an echo through a WebSocket', value: median(bareTimes) },
  });

  // Pages may load pictures from the workspace of the signed-in identity.
  const identities = path.join(device.home, '.zevudazevud/identities');
  const file = path.join(identities, readdirSync(identities)[0]!, 'workspace/picture.gif');
  mkdirSync(path.dirname(file), { recursive: true });
  writeFileSync(file, bigPicture);
  const address = await page.evaluate(
    (url) => window.shell.toPageAddress(url),
    `local-file://${file}`,
  );
  report({
    name: 'a page shows a picture of 50 MB',
    value: await timePicture(page, address),
    unit: 'ms',
    baseline: {
      name: 'the same from a bare server',
      value: await timePicture(barePage, `http://127.0.0.1:${bare.port}/picture`),
    },
  });
  bare.close();
});
process.exit();
