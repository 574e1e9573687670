import { screen } from '@testing-library/react';
import { useState } from 'react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { useEnterpriseMarkets } from './use-enterprise-markets.ts';

function Markets() {
  const [search, setSearch] = useState('');
  const { switcher, items } = useEnterpriseMarkets({
    contentType: 'skills',
    search,
    hasUpdate: () => false,
  });
  return (
    <>
      <input aria-label="Search" onChange={({ target }) => setSearch(target.value)} />
      {switcher?.options.map(({ id, label }) => (
        <button key={id} onClick={() => switcher.change(id)}>
          {label}
        </button>
      ))}
      <output>{items.map(({ name }) => name).join()}</output>
    </>
  );
}

it('lets the user leave a market in which a search finds nothing', async () => {
  const markets = [
    { id: 'sales', name: 'Sales', items: [{ id: 'offer', name: 'offer' }] },
    { id: 'law', name: 'Law', items: [{ id: 'contract', name: 'contract' }] },
  ];
  const { user } = await renderScreen(<Markets />, {
    'marketplace.listEnterpriseMarkets': ({ keyword = '' }) => ({
      markets: markets.filter(({ items: [item] }) => item!.name.includes(keyword)),
    }),
  });
  await screen.findByText('offer,contract');
  await user.click(screen.getByRole('button', { name: 'Law' }));
  await screen.findByText('contract');
  await user.type(screen.getByLabelText('Search'), 'offer');
  await screen.findByText('', { selector: 'output' });
  await user.click(await screen.findByRole('button', { name: 'All markets' }));
  await expect(screen.findByText('offer')).resolves.toBeDefined();
});
