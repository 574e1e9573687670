import { SpanStatusCode, trace } from '@opentelemetry/api';
import { expect, it, vi } from 'vitest';
import { NETWORK_RUNTIME_PHASE_OBSERVER, type PhaseObserver } from '../request-options.ts';
import { attachNetworkPhaseObserver } from './phase-observers.ts';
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

it('reports a phase to every observer in order, even if an extra one throws', () => {
  const calls: string[] = [];
  const observer = (name: string): Required<PhaseObserver> => ({
    clientRequestId: name,
    recordPhaseStart() {
      calls.push(name);
      if (name !== 'request') throw new Error('broken observer');
    },
    recordPhaseEnd() {},
  });
  const options = { [NETWORK_RUNTIME_PHASE_OBSERVER]: observer('existing') };
  const attached = attachNetworkPhaseObserver(options, observer('extra'), observer('request'));
  attached[NETWORK_RUNTIME_PHASE_OBSERVER]!.recordPhaseStart('wait_headers');
  expect(calls).toEqual(['existing', 'request', 'extra']);
});
