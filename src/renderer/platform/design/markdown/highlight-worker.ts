import { highlight } from './highlight.ts';
import type { HighlightRequest } from './highlight-in-worker.ts';

addEventListener('message', ({ data }: MessageEvent<HighlightRequest>) => {
  postMessage(highlight(data.code, data.language));
});
