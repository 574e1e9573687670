import { Socket } from 'node:net';
import { constants, setPriority } from 'node:os';
import { writeFileSync } from 'node:fs';
import { Worker } from 'node:worker_threads';
import { FramePeer } from '#platform/confined-worker/frames.ts';
import type { FileRequests } from '#platform/reader-process/requests.ts';

// Reads one file at a time for the process that started it, which ends it when a file takes too long.

type Readers = {
  [Name in keyof FileRequests]: (
    input: FileRequests[Name]['input'] & { file: string },
  ) => Promise<FileRequests[Name]['output']>;
};

// The libraries load at their first use.
const readers: Readers = {
  sections: async ({ file, ...request }) =>
    (await import('./sections.ts')).extractSections(file, request),
  pdfPages: async ({ file, ...range }) => (await import('./pdf-pages.ts')).readPages(file, range),
  modelImage: async ({ file }) => (await import('./model-image.ts')).toModelImage(file),
  pictureSize: async ({ file }) => (await import('./picture-size.ts')).readPictureSize(file),
  drawPicture: async ({ file, ...shape }) =>
    (await import('./pictures.ts')).drawPicture(file, shape),
  drawVector: async ({ file }) => (await import('./pictures.ts')).drawVector(file),
  checkPicture: async ({ file, ...limits }) =>
    (await import('./pictures.ts')).checkPicture(file, limits),
  watermarkPicture: async ({ file, ...marks }) =>
    (await import('./pictures.ts')).watermarkPicture(file, marks),
  firstPage: async ({ file, extension }) =>
    (await import('./first-page.ts')).drawFirstPage(file, extension),
  mediaType: async ({ file }) => (await import('./media-type.ts')).readMediaType(file),
  pageText: async ({ file, url }) => (await import('./page-text.ts')).readPageText(file, url),
  archiveEntries: async (request) => (await import('./archives.ts')).listEntries(request),
  archiveFile: async (request) => (await import('./archives.ts')).readEntry(request),
  unpack: async (request) => (await import('./archives.ts')).unpackEntries(request),
};

const [memoryMb, scratch] = process.argv.slice(2);
const memoryLimit = Number(memoryMb) * 1024 * 1024;
setPriority(constants.priority.PRIORITY_BELOW_NORMAL);
try {
  // Where memory is short, Linux ends this process first.
  writeFileSync('/proc/self/oom_score_adj', '1000');
} catch {
  // Other systems have no such file, and a sandbox may protect it.
}

/** The processor time of this process at which it ends, in milliseconds. */
const deadline = new Float64Array(new SharedArrayBuffer(8)).fill(Infinity);

function getProcessorTime(): number {
  const { user, system } = process.cpuUsage();
  return (user + system) / 1000;
}

// A thread of its own, because a library may keep the main thread busy for ever. No option of Node bounds what native
// code and buffers take.
const watchdog = `
  const { rmSync } = require('node:fs');
  const { Socket } = require('node:net');
  const { limit, scratch, deadline } = require('node:worker_threads').workerData;
  const end = () => process.kill(process.pid, 'SIGKILL');
  const getProcessorTime = ${getProcessorTime.toString()};
  setInterval(() => {
    if (process.memoryUsage.rss() > limit || getProcessorTime() > deadline[0]) end();
  }, 25);
  // The system closes this pipe when its owner ends, whatever the reason.
  new Socket({ fd: 0 }).resume().on('close', () => {
    rmSync(scratch, { recursive: true, force: true });
    end();
  });`;
new Worker(watchdog, {
  eval: true,
  workerData: { limit: memoryLimit, scratch, deadline },
  resourceLimits: { maxOldGenerationSizeMb: 8, maxYoungGenerationSizeMb: 1 },
});

const peer = new FramePeer(new Socket({ fd: 3 }), {
  isTrusted: true,
  async answer(method, params) {
    const read = readers[method as keyof Readers] as (input: unknown) => Promise<unknown>;
    const { input, timeoutMs } = params as { input: unknown; timeoutMs: number };
    deadline[0] = getProcessorTime() + timeoutMs;
    const value = await read(input).finally(() => (deadline[0] = Infinity));
    const isWorn = process.memoryUsage.rss() > memoryLimit / 2;
    if (!Array.isArray(value)) return { value, isWorn };
    for (const part of splitList(value)) await peer.call('part', part);
    return { isWorn };
  },
});

const maxPartLength = 1024 * 1024;

/** A message holds 8 MB, and a list may be longer. */
function* splitList(list: readonly unknown[]): Generator<unknown[]> {
  let part: unknown[] = [];
  let length = 0;
  for (const item of list) {
    part.push(item);
    length += JSON.stringify(item).length;
    if (length < maxPartLength) continue;
    yield part;
    part = [];
    length = 0;
  }
  yield part;
}
