// The entry point of the worker thread that encodes audio for hosts without a page. The codecs lie beside it.

import { readFile } from 'node:fs/promises';
import { isMainThread, parentPort } from 'node:worker_threads';
import { loadAudioCodecs } from '../load-codecs.ts';
import { createWorkerHandler } from './handler.ts';

if (isMainThread || !parentPort) throw new Error('Must run in a worker');
const port = parentPort;

async function load() {
  const [opus, resample] = await Promise.all(
    ['opus-ogg.wasm', 'resample.wasm'].map((name) => readFile(new URL(name, import.meta.url))),
  );
  return loadAudioCodecs({ opus: opus!, resample: resample! });
}

const handle = createWorkerHandler(load, (reply, transfer) => port.postMessage(reply, transfer));
port.on('message', (command: Parameters<typeof handle>[0]) => void handle(command));
