import { readdirSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import tailwindcss from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { build } from 'vite';
import { createTestShell } from '#platform/shell/test-shell.ts';
import { pageTextFiles } from '../scripts/page-text-files.ts';
import { quantile, report } from './figures.ts';
import { workOf } from './person.ts';

// Measures how soon a web site inside the application shows what the user types, and what it costs when left alone.

const keyCount = 60;
const idleMs = 5000;
const aimMs = 60;

/** Changes its colour with each character, so that a picture tells whether it shows the last one. */
const site = `<!doctype html><title>Typing</title><body style="background: #fff">
  <textarea autofocus style="margin: 100px"></textarea>
  <script>
    let count = 0;
    oninput = () => { document.body.style.background = ++count % 2 ? '#000' : '#fff'; };
    const move = (time) => {
      if (document.title === 'Moving') document.body.style.paddingLeft = (time / 10) % 100 + 'px';
      requestAnimationFrame(move);
    };
  </script>`;

/** Runs in the page. Types into the view and returns the time until each character was drawn. */
const measureTyping = `new Promise((resolve) => {
  const delays = [];
  const pixel = new OffscreenCanvas(1, 1).getContext('2d', { willReadFrequently: true });
  const { prototype } = ImageBitmapRenderingContext;
  const draw = prototype.transferFromImageBitmap;
  let start = 0;
  const press = () => {
    const key = { key: 'a', code: 'KeyA', keyCode: 65, bubbles: true, cancelable: true };
    start = performance.now();
    document.activeElement.dispatchEvent(new KeyboardEvent('keydown', key));
    document.activeElement.dispatchEvent(new KeyboardEvent('keyup', key));
  };
  prototype.transferFromImageBitmap = function (bitmap) {
    pixel.drawImage(bitmap, 0, 0);
    draw.call(this, bitmap);
    const isDark = pixel.getImageData(0, 0, 1, 1).data[0] < 128;
    if (!start || isDark !== (delays.length % 2 === 0)) return;
    delays.push(performance.now() - start);
    start = 0;
    if (delays.length === ${keyCount}) resolve(delays);
    else setTimeout(press, 100 + Math.random() * 30);
  };
  document.querySelector('textarea').focus();
  setTimeout(press, 500);
})`;

/** The same for a text field of the page itself. */
const measureOwnField = `(async () => {
  const field = document.body.appendChild(document.createElement('textarea'));
  field.focus();
  const delays = [];
  for (let count = 0; count < ${keyCount}; count++) {
    const start = performance.now();
    document.execCommand('insertText', false, 'a');
    await new Promise((resolve) => requestAnimationFrame(() => {
      const { port1, port2 } = new MessageChannel();
      port2.onmessage = resolve;
      port1.postMessage('');
    }));
    delays.push(performance.now() - start);
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
  field.remove();
  return delays;
})()`;

/** Returns the processes of the guests' browser. */
function findProcesses(directory: string): number[] {
  const commands = readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .flatMap((pid) => {
      try {
        return [{ pid: Number(pid), command: readFileSync(`/proc/${pid}/cmdline`, 'utf8') }];
      } catch {
        // The process has ended meanwhile.
        return [];
      }
    });
  return commands.filter(({ command }) => command.includes(directory)).map(({ pid }) => pid);
}

async function measureIdle(directory: string): Promise<number> {
  const pids = findProcesses(directory);
  const read = (): number => pids.reduce((total, pid) => total + workOf(pid), 0);
  const before = read();
  await delay(idleMs);
  return ((read() - before) / idleMs) * 100;
}

const test = createTestShell('headless', {});
try {
  await build({
    configFile: false,
    logLevel: 'error',
    root: path.join(import.meta.dirname, 'guest-page'),
    base: './',
    plugins: [react(), tailwindcss(), pageTextFiles()],
    build: { outDir: path.join(test.dataDirectory, 'pages'), emptyOutDir: true },
  });
  const { app, guests, windows } = test.shell;
  await app.start();
  const window = await windows.open({ role: 'bench', address: '/index.html' });
  while (window.page.isLoading) await delay(20);
  const session = await guests.session('persist:bench');
  session.serve('site.localhost', async () => {
    return new Response(site, { headers: { 'content-type': 'text/html' } });
  });
  const guest = await guests.create({
    host: window.page,
    slot: 'guest',
    partition: 'persist:bench',
    url: 'http://site.localhost/',
  });
  await new Promise<void>((resolve) => guest.onLoaded(resolve));

  const delays = (await window.page.evaluate(measureTyping)) as number[];
  const name = 'a key pressed in a web site, until it shows';
  const ownDelays = (await window.page.evaluate(measureOwnField)) as number[];
  for (const [which, part, aim] of [
    ['median', 0.5, aimMs],
    ['slowest of 20', 0.95, undefined],
  ] as const) {
    const baseline = { name: 'a text field of our page', value: quantile(ownDelays, part) };
    const value = quantile(delays, part);
    report({ name: `${name}, ${which}`, value, unit: 'ms', aim, baseline });
  }

  await window.page.evaluate('document.activeElement.blur()');
  await delay(2000);
  const directory = path.join(test.dataDirectory, 'shell/guests');
  const still = await measureIdle(directory);
  report({ name: 'a still web site, of one core', value: still, unit: '%', aim: 1 });
  await guest.evaluate(`document.title = 'Moving'; requestAnimationFrame(move)`);
  await window.page.evaluate(`document.querySelector('#root').style.display = 'none'`);
  await delay(1000);
  const hidden = await measureIdle(directory);
  report({ name: 'a hidden one with an animation', value: hidden, unit: '%', aim: 1 });
} finally {
  await test.stop();
}
process.exit();
