import path from 'node:path';
import { Worker } from 'node:worker_threads';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import { withDeadline } from '#shared/async/deadline.ts';

export interface WebPage {
  html: string;
  url: string;
}

const timeoutMs = 15_000;

/**
 * Returns the readable text of a web page. It is converted in a worker thread, because a crafted page of a few kilobytes
 * can keep the converter busy for minutes. Throws if that takes too long.
 */
export async function convertWebPage(
  page: WebPage,
  { startWorker = startBundledWorker, limitMs = timeoutMs } = {},
): Promise<string> {
  const worker = startWorker(page);
  const conversion = new Promise<string>((resolve, reject) => {
    worker.once('message', resolve).once('error', reject);
    worker.once('exit', () => reject(new Error('The page could not be converted')));
  });
  try {
    return await withDeadline(limitMs, () => conversion, { what: 'Converting the page' });
  } finally {
    void worker.terminate();
  }
}

function startBundledWorker(workerData: WebPage): Worker {
  const script = path.join(applicationDirectory(), 'dist/main/page-text-worker.js');
  return new Worker(script, { workerData });
}
