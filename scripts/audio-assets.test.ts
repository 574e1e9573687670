import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { chromium } from 'playwright-core';
import { expect, it, onTestFinished } from 'vitest';
import { resolveAsrSdkAssetUrls } from '#platform/audio/assets.ts';
import { createLocalOggOpusProfile } from '#platform/audio/ogg-profiles.ts';
import { loadTestCodecs, makeTone } from '#platform/audio/test/codecs.ts';
import type { AudioWorkerReply, OggUploadUnit } from '#platform/audio/types.ts';
import { findBrowser } from '#platform/shell/browser/find.ts';
import { PageFiles } from '#platform/shell/host/page-files.ts';
import { startServer } from '#test/http-servers.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { buildAudioFiles } from './audio-assets.ts';

it('gives pages a worker that encodes, and the capture worklet', { timeout: 60_000 }, async () => {
  const root = temporaryDirectory();
  for (const [name, content] of await buildAudioFiles()) {
    const file = path.join(root, 'asr-sdk-source', name);
    mkdirSync(path.dirname(file), { recursive: true });
    writeFileSync(file, content);
  }
  writeFileSync(path.join(root, 'index.html'), '<title>Dictation</title>');
  const files = new PageFiles({ root, policy: "default-src 'self'", scriptTag: '' });
  const port = await startServer((request, response) => void files.respond(request, response));
  const browser = await chromium.launch({ executablePath: findBrowser(process.env) });
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  await page.goto(`http://127.0.0.1:${port}/index.html`);

  const { worker, worklet } = resolveAsrSdkAssetUrls(page.url());
  const messages = await page.evaluate(
    async ([script, processor, tone]) => {
      const context = new OfflineAudioContext(1, 1, 48_000);
      await context.audioWorklet.addModule(processor);
      new AudioWorkletNode(context, 'asr-capture-v1');

      const encoder = new Worker(script, { type: 'module' });
      const received: unknown[] = [];
      const request = (command: object): Promise<void> =>
        new Promise((resolve, reject) => {
          encoder.onerror = () => reject(new Error('The worker failed'));
          encoder.onmessage = ({ data }) => {
            const units = data.units?.map((unit: OggUploadUnit) => ({
              ...unit,
              bytes: [...unit.bytes],
            }));
            received.push({ ...data, units });
            if ('ok' in data) resolve();
          };
          encoder.postMessage(command);
        });
      const format = { rate: 48_000, channels: 1, serial: 5 };
      await request({ type: 'start', id: 0, ...format, diagnostics: true });
      let id = 1;
      for (let start = 0; start < tone.length; start += 4800) {
        const channels = [Float32Array.from(tone.slice(start, start + 4800))];
        await request({ type: 'push', id: id++, channels });
      }
      await request({ type: 'finish', id });
      encoder.terminate();
      return received;
    },
    [worker.href, worklet.href, [...makeTone(0.5, 48_000)]] as const,
  );

  expect(messages.slice(0, 5)).toEqual(
    ['entry:ok', 'modules:started', 'modules:ok', 'codecs:started', 'codecs:ok'].map((step) => {
      const [stage, status] = step.split(':');
      return { type: 'diagnostic', schemaVersion: 1, id: 0, stage: `worker_${stage}`, status };
    }),
  );
  const replies = messages.slice(5) as AudioWorkerReply[];
  const inspector = createLocalOggOpusProfile((await loadTestCodecs()).opus).createInspector();
  for (const { bytes } of replies.flatMap(({ units }) => units))
    inspector.inspect(Uint8Array.from(bytes));
  inspector.assertComplete(8000);
  expect(replies.at(-1)!.report).toEqual({
    sourceRateHz: 48_000,
    sourceFrames: 24_000,
    normalizedSamples: 8000,
    encodedInputSamples: 8000,
  });
});
