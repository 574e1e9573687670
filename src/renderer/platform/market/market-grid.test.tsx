import { screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { MarketGrid } from './market-grid.tsx';
import { useMarketPages } from './market-pages.ts';

it('goes on to the next page if nothing of the first one is shown', async () => {
  function Market() {
    const list = useMarketPages({
      queryKey: [],
      load: async (currentPage) => ({ currentPage, pageSize: 1, totalSize: 2 }),
    });
    const pages = list.data?.pages.filter(({ currentPage }) => currentPage > 1) ?? [];
    return (
      <MarketGrid label="Cards" list={list} empty="Nothing">
        {pages.map(({ currentPage }) => `Card ${currentPage}.`)}
      </MarketGrid>
    );
  }
  const { user } = await renderScreen(<Market />);
  await user.click(await screen.findByRole('button', { name: 'Show more' }));
  expect(await screen.findByText('Card 2.')).toBeDefined();
});

it('says that the next cards could not be loaded, and loads them again', async () => {
  let isOffline = true;
  function Market() {
    const list = useMarketPages({
      queryKey: [],
      load: async (currentPage) => {
        if (currentPage > 1 && isOffline) throw new Error('fetch failed');
        return { currentPage, pageSize: 1, totalSize: 2 };
      },
    });
    const cards = list.data?.pages.map(({ currentPage }) => `Card ${currentPage}.`) ?? [];
    return (
      <MarketGrid label="Cards" list={list} empty="">
        {cards}
      </MarketGrid>
    );
  }
  const { user } = await renderScreen(<Market />);
  await user.click(await screen.findByRole('button', { name: 'Show more' }));
  await screen.findByRole('alert');
  screen.getByText('Card 1.');
  isOffline = false;
  await user.click(screen.getByRole('button', { name: 'Try again' }));
  await screen.findByText('Card 1.Card 2.');
  expect(screen.queryByRole('alert')).toBeNull();
});
