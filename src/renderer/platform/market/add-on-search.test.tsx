import { screen } from '@testing-library/react';
import { expect, it, onTestFinished } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { contributionRegistry } from '../workbench/contributions.ts';
import { mainNavigation } from '../workbench/main-navigation.ts';
import { useAddOnSearch } from './add-on-search.ts';
import { ExtensionSwitch, NoMatch } from './extension-screen.tsx';

function SkillsPage() {
  const [search, setSearch] = useAddOnSearch();
  return (
    <>
      <ExtensionSwitch kind="skills" />
      <input value={search} onChange={({ target }) => setSearch(target.value)} />
      <NoMatch kind="skills" />
    </>
  );
}

it('says how many add-ons of the other kinds match, and leads to them', async () => {
  onTestFinished(
    contributionRegistry.register({
      id: 'workbench.contrib.test',
      views: { connectors: () => null },
    }),
  );
  onTestFinished(() => history.replaceState(null, '', '#'));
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
  expect(screen.queryByRole('button', { name: 'Plugins (0)' })).toBeNull();
  await user.click(screen.getByRole('button', { name: 'Connectors (3)' }));
  expect(mainNavigation.getCurrent()).toEqual({ type: 'connectors' });
});
