import { highlight } from './highlight.ts';
import type { HighlightAnswer, HighlightRequest } from './highlight-in-worker.ts';

addEventListener('message', ({ data }: MessageEvent<HighlightRequest>) => {
  const started = performance.now();
  const html = highlight(data.code, data.language);
  postMessage({ html, durationMs: performance.now() - started } satisfies HighlightAnswer);
});
