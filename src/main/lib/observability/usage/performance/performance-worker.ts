import { parentPort } from 'node:worker_threads';
import { PerformanceExporter, type MetricsReply } from './performance-exporter.ts';
import { RunIndicators } from './run-indicators.ts';
import type { MessageToWorker, MessageToHost } from './worker-messages.ts';

const exportIntervalMs = 30_000;

const port = parentPort!;
const tell = (message: MessageToHost): void => port.postMessage(message);
const indicators = new RunIndicators();
const requests = new Map<number, (reply: MetricsReply) => void>();
let lastRequest = 0;

const exporter = new PerformanceExporter({
  indicators,
  onFailed: () => tell({ kind: 'export_failed' }),
  // The main process knows the proxies and certificates.
  post: (endpoint, body, signal) =>
    new Promise((resolve, reject) => {
      const id = ++lastRequest;
      requests.set(id, resolve);
      signal.addEventListener('abort', () => {
        requests.delete(id);
        reject(new Error('The collector took too long'));
      });
      tell({ kind: 'post', id, endpoint, body });
    }),
});

port.on('message', (message: MessageToWorker) => {
  switch (message.kind) {
    case 'configure':
      exporter.configure(message.config);
      break;
    case 'reply':
      requests.get(message.id)?.(message);
      requests.delete(message.id);
      break;
    case 'close':
      exporter.close();
      port.close();
      break;
    case 'ready':
    case 'interaction':
      indicators.add(message, performance.now());
      break;
  }
});
setInterval(() => void exporter.exportPerformanceMetrics(), exportIntervalMs).unref();
