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

it('keeps a frame while its row is out of view, because the user may have begun something there', () => {
  const height = vi.spyOn(HTMLElement.prototype, 'clientHeight', 'get').mockReturnValue(100);
  onTestFinished(() => {
    cleanup();
    height.mockRestore();
  });
  const items = Array.from({ length: 100 }, (_, index) => `Row ${index}`);
  render(
    <VirtualList label="Messages" items={items} keyOf={(item) => item} estimateHeight={() => 100}>
      {(item) => (item === 'Row 1' ? <iframe title="View" /> : item)}
    </VirtualList>,
  );
  const frame = screen.getByTitle('View');
  const scroller = screen.getByRole('list', { name: 'Messages' }).parentElement!;
  scroller.scrollTop = 5000;
  fireEvent.scroll(scroller);
  expect(screen.queryByText('Row 0')).toBeNull();
  expect(screen.getByText('Row 50')).toBeTruthy();
  expect(screen.getByTitle('View')).toBe(frame);
});
