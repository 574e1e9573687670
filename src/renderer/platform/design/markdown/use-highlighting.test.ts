import { renderHook, waitFor } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { HighlightAnswer, HighlightRequest } from './highlight-in-worker.ts';
import { useHighlighting } from './use-highlighting.ts';

/** Highlights at once, after a slow start. */
class SlowlyStartedWorker {
  onmessage?: (event: { data: HighlightAnswer }) => void;
  #startMs = 500;

  postMessage({ code }: HighlightRequest): void {
    setTimeout(() => this.onmessage?.({ data: { html: code, durationMs: 0 } }), this.#startMs);
    this.#startMs = 0;
  }

  terminate(): void {}
}

it('follows a streaming answer as soon as the worker has started', async () => {
  vi.stubGlobal('Worker', SlowlyStartedWorker);
  onTestFinished(() => void vi.unstubAllGlobals());
  const { result, rerender } = renderHook((code: string) => useHighlighting(code, 'js'), {
    initialProps: 'let a',
  });
  await waitFor(() => expect(result.current.html).toBe('let a'), { timeout: 3000 });
  rerender('let a = 1;');
  await waitFor(() => expect(result.current.html).toBe('let a = 1;'), { timeout: 3000 });
});
