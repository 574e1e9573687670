import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { Worker } from 'node:worker_threads';
import { getTlsTrustBootstrapPath } from '#main/lib/network/tls-trust-bootstrap-path.ts';
import { applicationDirectory } from '#main/lib/system/application-directory.ts';
import type { TranscriptReader } from './transcript-reader.ts';

export interface TranscriptJob {
  operation: keyof TranscriptReader;
  request: unknown;
  home: string;
  tlsTrustBootstrapUrl?: string;
}

/** Returns a reader that runs each request in a worker thread of its own, so that no parse blocks the windows. */
export function createTurnReplayTranscripts(getScript: () => string): TranscriptReader {
  const inWorker =
    (operation: keyof TranscriptReader) =>
    <Result>(request: unknown, home: string): Promise<Result> =>
      new Promise((resolve, reject) => {
        const bootstrap = getTlsTrustBootstrapPath();
        const tlsTrustBootstrapUrl = bootstrap && pathToFileURL(bootstrap).href;
        const workerData: TranscriptJob = { operation, request, home, tlsTrustBootstrapUrl };
        new Worker(getScript(), { workerData })
          .once('message', resolve)
          .once('error', reject)
          .once('exit', () => reject(new Error('The transcript worker ended without an answer')));
      });
  return {
    resolveTarget: inWorker('resolveTarget'),
    isEmptyRewoundSession: inWorker('isEmptyRewoundSession'),
    readUserMessages: inWorker('readUserMessages'),
  };
}

export const turnReplayTranscripts = createTurnReplayTranscripts(() =>
  path.join(applicationDirectory(), 'dist/main/transcript-worker.js'),
);
