import { SpanStatusCode, trace } from '@opentelemetry/api';
import { expect, it, vi } from 'vitest';
import { startSpan } from './spans.ts';

it('ends a failed span once, without the secret in its error', () => {
  const handle = startSpan({ operation: 'refresh' }, trace.getTracer('test'));
  const [setStatus, end] = [vi.spyOn(handle.span, 'setStatus'), vi.spyOn(handle.span, 'end')];
  handle.end({ outcome: 'failure', error: new Error('Refused token=abc') });
  handle.end({ outcome: 'success' });
  expect(setStatus.mock.calls).toEqual([
    [{ code: SpanStatusCode.ERROR, message: 'Refused token=[REDACTED]' }],
  ]);
  expect(end).toHaveBeenCalledOnce();
});
