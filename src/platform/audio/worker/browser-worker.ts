// The entry point of the module worker that encodes a page's recording.

import { createPageWorker } from './page-worker.ts';

self.onmessage = createPageWorker({
  url: new URL(self.location.href),
  post: (message, transfer = []) => self.postMessage(message, { transfer }),
  // Apart, so that the page learns how far the start has got.
  loadModules: async () => {
    const [{ createWorkerHandler }, { loadAudioCodecs }] = await Promise.all([
      import('./handler.ts'),
      import('../load-codecs.ts'),
    ]);
    return { createWorkerHandler, loadAudioCodecs };
  },
});
