// The entry point of the worker thread that answers one request of `turnReplayTranscripts`.

import { parentPort, workerData } from 'node:worker_threads';
import { transcriptReader } from './transcript-reader.ts';
import type { TranscriptJob } from './turn-replay-transcripts.ts';

const { operation, request, home, tlsTrustBootstrapUrl } = workerData as TranscriptJob;
if (tlsTrustBootstrapUrl) await import(tlsTrustBootstrapUrl);
parentPort?.postMessage(await transcriptReader[operation](request as never, home));
