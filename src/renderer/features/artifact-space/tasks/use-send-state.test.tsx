import { act, renderHook } from '@testing-library/react';
import { expect, it } from 'vitest';
import { useSendState } from './use-send-state.ts';

it('reports a refused message until the next one is accepted', async () => {
  const { result } = renderHook(useSendState);
  const refusal = new Error('Refused');
  await act(() => expect(result.current.follow(Promise.reject(refusal))).rejects.toBe(refusal));
  expect(result.current.state.kind).toBe('failed');
  await act(() => result.current.follow(Promise.resolve()));
  expect(result.current.state.kind).toBe('idle');
});
