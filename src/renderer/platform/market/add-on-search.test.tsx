import { screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { useAddOnSearch } from './add-on-search.ts';
import { ExtensionSwitch } from './extension-screen.tsx';

function SkillsPage() {
  const [search, setSearch] = useAddOnSearch();
  return (
    <>
      <ExtensionSwitch kind="skills" />
      <input value={search} onChange={({ target }) => setSearch(target.value)} />
    </>
  );
}

it('says how many add-ons of the other kinds match', async () => {
  const { user } = await renderScreen(<SkillsPage />, {
    'mcp.listPublicConnectorCatalog': (input) =>
      input?.query?.keyword === 'qr'
        ? { servers: [{}, {}], cliCards: [{}] }
        : { servers: [], cliCards: [] },
    'plugins.listMarketPaginated': () => ({ plugins: [] }),
  });
  await user.type(screen.getByRole('textbox'), 'qr');
  await screen.findByRole('button', { name: 'Connectors 3' });
  await screen.findByRole('button', { name: 'Plugins 0' });
  expect(screen.getByRole('button', { current: 'page' }).textContent).toBe('Skills');
});
