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
  pageText: async ({ file, url }) => (await import('./page-text.ts')).readPageText(file, url),
};

const memoryLimit = Number(process.argv[2]) * 1024 * 1024;
setPriority(constants.priority.PRIORITY_BELOW_NORMAL);
try {
  // Where memory is short, Linux ends this process first.
  writeFileSync('/proc/self/oom_score_adj', '1000');
} catch {
  // Other systems have no such file, and a sandbox may protect it.
}

// A thread of its own, because a library may keep the main thread busy for ever. No option of Node bounds what native
// code and buffers take.
const watchdog = `
  const { workerData: { limit, parent } } = require('node:worker_threads');
  setInterval(() => {
    const isTooLarge = process.memoryUsage.rss() > limit;
    if (isTooLarge || process.ppid !== parent) process.kill(process.pid, 'SIGKILL');
  }, 25);`;
new Worker(watchdog, {
  eval: true,
  workerData: { limit: memoryLimit, parent: process.ppid },
  resourceLimits: { maxOldGenerationSizeMb: 8, maxYoungGenerationSizeMb: 1 },
}).unref();

const channel = new Socket({ fd: 3 });
channel.on('close', () => process.exit());
new FramePeer(channel, {
  isTrusted: true,
  async answer(method, params) {
    const read = readers[method as keyof Readers] as (input: unknown) => Promise<unknown>;
    const value = await read(params);
    return { value, isWorn: process.memoryUsage.rss() > memoryLimit / 2 };
  },
});
