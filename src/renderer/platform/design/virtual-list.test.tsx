import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { VirtualList } from './virtual-list.tsx';

it('counts as read to the end until somebody goes back, however fast the end grows', () => {
  const told = vi.fn<(sight: { isAtEnd: boolean }) => void>();
  onTestFinished(cleanup);
  render(
    <VirtualList
      label="Messages"
      items={['One']}
      keyOf={(item) => item}
      estimateHeight={() => 20}
      isAnchoredToEnd
      onScrolled={told}
    >
      {(item) => item}
    </VirtualList>,
  );
  const frame = screen.getByRole('list', { name: 'Messages' }).parentElement!;
  const scrollTo = (scrollTop: number, scrollHeight: number): boolean | undefined => {
    for (const [name, value] of Object.entries({ scrollTop, scrollHeight, clientHeight: 500 })) {
      Object.defineProperty(frame, name, { value, configurable: true, writable: true });
    }
    fireEvent.scroll(frame);
    return told.mock.lastCall?.[0].isAtEnd;
  };
  expect(scrollTo(500, 1000)).toBe(true);
  expect(scrollTo(700, 1400)).toBe(true);
  expect(scrollTo(600, 1400)).toBe(false);
  expect(scrollTo(650, 1400)).toBe(false);
  expect(scrollTo(900, 1400)).toBe(true);
});
