import { fireEvent, screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import WebSearchPage from './web-search-page.tsx';

it('leads to a key for a search service that needs one', async () => {
  // The test DOM lacks what a list needs in order to open.
  Object.assign(Element.prototype, { scrollIntoView: () => {}, hasPointerCapture: () => false });
  await renderScreen(<WebSearchPage />, { 'agentTools.getServices': () => ({}) });
  expect(screen.queryByRole('button', { name: /^Get a key/ })).toBeNull();
  fireEvent.keyDown(await screen.findByRole('combobox'), { key: 'Enter' });
  fireEvent.keyDown(await screen.findByRole('option', { name: 'Brave Search' }), { key: 'Enter' });
  await screen.findByRole('button', { name: 'Get a key from Brave Search' });
});
