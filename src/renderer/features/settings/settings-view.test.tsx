import { screen, within } from '@testing-library/react';
import { Cpu } from 'lucide-react';
import { expect, it, onTestFinished } from 'vitest';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import SettingsView from './settings-view.tsx';

it('orders pages by group, and appends the sections that belong to the open page', async () => {
  const component = () => <p>Page</p>;
  onTestFinished(
    contributionRegistry.register({
      id: 'workbench.contrib.test',
      settingsPages: [
        { id: 'about', group: 'system', title: 'settings.about', icon: Cpu, component },
        { id: 'models', group: 'agent', title: 'settings.models', icon: Cpu, component },
      ],
      settingsSections: [
        { id: 'keys', page: 'models', component: () => <p>Own keys</p> },
        { id: 'updates', page: 'about', component: () => <p>Updates</p> },
      ],
    }),
  );
  await renderScreen(<SettingsView view={{ type: 'settings' }} />);
  const groups = within(screen.getByRole('navigation')).getAllByRole('group');
  expect(groups.map(({ textContent }) => textContent)).toEqual(['AgentModels', 'SystemAbout']);
  const page = within(screen.getByRole('region', { name: 'Models' }));
  expect(page.queryByText('Own keys')).not.toBeNull();
  expect(page.queryByText('Updates')).toBeNull();
});
