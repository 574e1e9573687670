import { screen, waitFor } from '@testing-library/react';
import { Archive } from 'lucide-react';
import { expect, it, onTestFinished } from 'vitest';
import { ExtensionSwitch } from '#renderer/platform/market/extension-screen.tsx';
import {
  contributionRegistry,
  type SidebarEntry,
} from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { SidebarEntries } from './sidebar-entries.tsx';

const Blank = () => null;

const sidebarEntries: SidebarEntry[] = [
  { view: { type: 'new-chat' }, title: 'workbench.newTask', icon: Archive },
  { view: { type: 'archive' }, title: 'putAway.archive', icon: Archive, badge: () => <b> 3</b> },
  { view: { type: 'skills' }, title: 'skills.title', icon: Archive },
  { view: { type: 'connectors' }, title: 'connectors.title', icon: Archive },
  { view: { type: 'settings' }, title: 'settings.title', icon: Archive },
  { view: { type: 'cron' }, title: 'cron.title', icon: Archive },
  { view: { type: 'trash' }, title: 'putAway.trash', icon: Archive },
];

it('links to contributed views, and moves those that do not fit into a menu', async () => {
  onTestFinished(
    contributionRegistry.register({
      id: 'workbench.contrib.test',
      views: { archive: Blank, trash: Blank },
      sidebarEntries,
    }),
  );
  onTestFinished(() => history.replaceState(null, '', '#'));
  const { user } = await renderScreen(<SidebarEntries />);
  await user.click(await screen.findByRole('button', { name: /^Archive/ }));
  expect(screen.getByRole('button', { current: 'page' }).textContent).toBe('Archive 3');

  expect(screen.queryByText('Trash')).toBeNull();
  await user.click(screen.getByRole('button', { name: 'More' }));
  await user.click(screen.getByRole('menuitem', { name: 'Trash' }));
  expect(mainNavigation.getCurrent().type).toBe('trash');
  expect(screen.getByRole('button', { current: 'page' }).textContent).toBe('More');
});

it('reports that the user opens the scheduled tasks', async () => {
  onTestFinished(
    contributionRegistry.register({
      id: 'workbench.contrib.test',
      views: { cron: Blank },
      sidebarEntries,
    }),
  );
  onTestFinished(() => history.replaceState(null, '', '#'));
  const tracked: unknown[] = [];
  const { user } = await renderScreen(<SidebarEntries />, {
    'app.trackPageEvent': (event) => void tracked.push(event),
  });
  await user.click(await screen.findByRole('button', { name: 'Skills' }));
  await user.click(screen.getByRole('button', { name: 'More' }));
  await user.click(screen.getByRole('menuitem', { name: 'Scheduled tasks' }));
  await waitFor(() => expect(tracked).toEqual([{ event_type: 'cron_sidebar_click' }]));
});

it.each([
  ['keeps a secondary link in the menu', [], 'More'],
  ['shows a secondary link to which the profile gives a place', ['trash'], 'Trash'],
])('%s', async (_what, order, button) => {
  const entry: SidebarEntry = { ...sidebarEntries.at(-1)!, isSecondary: true };
  onTestFinished(
    contributionRegistry.register({ id: 'workbench.contrib.test', sidebarEntries: [entry] }),
  );
  await renderScreen(<SidebarEntries />, {
    'industryEditions.getWindowLayout': () => ({ order }),
  });
  await screen.findByRole('button', { name: button });
  expect(screen.getAllByRole('button')).toHaveLength(1);
});

it('opens the page with which the organisation replaces the skills, and still leads to the plugins', async () => {
  onTestFinished(
    contributionRegistry.register({
      id: 'workbench.contrib.test',
      views: { 'embedded-app': Blank, plugins: Blank },
      sidebarEntries: [
        {
          view: { type: 'skills' },
          title: 'extensions.title',
          icon: Archive,
          relatedViews: ['plugins'],
        },
      ],
    }),
  );
  onTestFinished(() => history.replaceState(null, '', '#'));
  const link = { name: 'Our skills', url: '', embeddedAppId: 'own' };
  const { user } = await renderScreen(
    <>
      <SidebarEntries />
      <ExtensionSwitch kind="skills" />
    </>,
    {
      'industryEditions.getWindowLayout': () => ({
        links: [link],
        systemViewApps: { skills: link.embeddedAppId },
      }),
    },
  );
  await screen.findByRole('button', { name: 'Our skills' });
  const entry = screen.getByRole('button', { name: 'Add-ons' });
  await user.click(entry);
  const page = { type: 'embedded-app', route: 'own', replacedView: 'skills' };
  expect(mainNavigation.getCurrent()).toEqual(page);
  expect(entry.getAttribute('aria-current')).toBe('page');
  await user.click(screen.getByRole('button', { name: 'Plugins' }));
  expect(mainNavigation.getCurrent()).toEqual({ type: 'plugins' });
  expect(entry.getAttribute('aria-current')).toBe('page');
  await user.click(screen.getByRole('button', { name: 'Skills' }));
  expect(mainNavigation.getCurrent()).toEqual(page);
});
