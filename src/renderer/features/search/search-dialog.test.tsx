import { File as icon } from 'lucide-react';
import { screen, waitFor } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { TaskSearchHit } from '#shared/sidebar/sidebar-records.ts';
import { splitAtWords } from './highlighted.tsx';
import { SearchDialog } from './search-dialog.tsx';

it('navigates to the matching message', async () => {
  contributionRegistry.register({ id: 'workbench.contrib.test', views: { chat: () => null } });
  const message = { subChatId: 'talk', messageId: 'answer', createdAt: new Date() };
  const onClose = vi.fn<() => void>();
  const { user } = await renderScreen(<SearchDialog onClose={onClose} />, {
    async *'chats.listSidebar'() {},
    'chats.searchChatsByContent': ({ query }: { query: string }): TaskSearchHit[] =>
      query === 'heating bill'
        ? [
            {
              id: 'other',
              name: 'Heating bill',
              messages: [{ ...message, messageId: 'question', snippet: 'Heating bill' }],
            },
            {
              id: 'house',
              name: 'House',
              messages: [{ ...message, snippet: 'Your heating bill' }],
            },
          ]
        : [],
  });
  await user.type(screen.getByRole('combobox'), 'heating bill');
  await screen.findByRole('option', { name: /^Your heating bill/ });
  await user.keyboard('{ArrowDown}{ArrowDown}{Enter}');
  expect(onClose).toHaveBeenCalledOnce();
  const { createdAt: _createdAt, ...place } = message;
  expect(mainNavigation.getCurrent()).toEqual({
    type: 'chat',
    chatId: 'house',
    ...place,
    match: 'heating bill',
  });
});

it('tells a message from the same one in a copy of its task', async () => {
  contributionRegistry.register({ id: 'workbench.contrib.test', views: { chat: () => null } });
  const hitIn = (id: string): TaskSearchHit => {
    const message = { messageId: 'answer', snippet: 'Your heating bill', createdAt: new Date() };
    return { id, name: id, messages: [{ ...message, subChatId: `${id}-talk` }] };
  };
  const { user } = await renderScreen(<SearchDialog onClose={() => {}} />, {
    async *'chats.listSidebar'() {},
    'chats.searchChatsByContent': () => [hitIn('House 2'), hitIn('House')],
  });
  await user.type(screen.getByRole('combobox'), 'heating');
  await screen.findByRole('option', { name: 'House' });
  await user.keyboard('{ArrowDown}{ArrowDown}{ArrowDown}{Enter}');
  expect(mainNavigation.getCurrent()).toMatchObject({ chatId: 'House', messageId: 'answer' });
});

it('shows what the query names before the tasks, and files by name', async () => {
  const page = { group: 'personal', icon, component: () => null } as const;
  contributionRegistry.register({
    id: 'workbench.contrib.test',
    views: { chat: () => null },
    sidebarEntries: [{ view: { type: 'artifact-space' }, title: 'artifactSpace.title', icon }],
    settingsPages: [
      {
        ...page,
        id: 'preferences',
        title: 'settings.general',
        settings: ['settings.theme', 'settings.font'],
        keywords: { 'settings.theme': 'settings.theme.keywords' },
      },
    ],
  });
  const { user } = await renderScreen(<SearchDialog onClose={() => {}} />, {
    async *'chats.listSidebar'() {},
    'chats.searchChatsByContent': (): TaskSearchHit[] => [
      { id: 'old', name: 'A theme for the party', messages: [] },
    ],
    'artifactSpace.listLocal': () => ({
      items: [
        {
          resourceType: 'local_file',
          resourceId: 'f',
          name: 'Theme.docx',
          updatedAt: '2026-12-01',
        },
      ],
    }),
  });
  await user.type(screen.getByRole('combobox'), 'theme');
  await screen.findByText('.docx');
  const names = screen.getAllByRole('option').map(({ textContent }) => textContent);
  expect(names).toEqual([
    'General: Theme',
    'A theme for the party',
    expect.stringMatching(/^Theme\.docx/),
  ]);

  await user.clear(screen.getByRole('combobox'));
  await user.type(screen.getByRole('combobox'), 'dark mode');
  await screen.findByRole('option', { name: 'General: Theme dark mode' });
  expect(screen.queryByRole('option', { name: /^General: Font/ })).toBeNull();
});

it('leads to no part of what the profile hides', async () => {
  const part = { icon, isPart: true } as const;
  contributionRegistry.register({
    id: 'workbench.contrib.test',
    sidebarEntries: [
      {
        view: { type: 'skills' },
        profileId: 'extensions',
        title: 'extensions.title',
        icon,
        relatedViews: ['plugins'],
      },
      { ...part, view: { type: 'skills' }, title: 'skills.title' },
      { ...part, view: { type: 'plugins' }, title: 'skills.title' },
      { ...part, view: { type: 'guide' }, title: 'skills.search' },
    ],
  });
  const { user } = await renderScreen(<SearchDialog onClose={() => {}} />, {
    async *'chats.listSidebar'() {},
    'chats.searchChatsByContent': () => [],
    'industryEditions.getWindowLayout': () => ({ hiddenIds: ['extensions'], hiddenEntries: {} }),
  });
  await user.type(screen.getByRole('combobox'), 'skills');
  await screen.findByRole('option', { name: 'Search skills' });
  await waitFor(() => expect(screen.getAllByRole('option')).toHaveLength(1));
});

it('opens what the whole query finds, however soon Enter follows', async () => {
  contributionRegistry.register({ id: 'workbench.contrib.test', views: { chat: () => null } });
  let answer = (): void => {};
  const { user } = await renderScreen(<SearchDialog onClose={() => {}} />, {
    async *'chats.listSidebar'() {},
    'chats.searchChatsByContent': async ({ query }: { query: string }) => {
      if (query === 'tax') await new Promise<void>((resolve) => (answer = resolve));
      return [{ id: `found-${query}`, name: `Bill ${query}`, messages: [] }];
    },
  });
  const box = screen.getByRole('combobox');
  await user.type(box, 'ta');
  await screen.findByRole('option', { name: 'Bill ta' });
  await user.type(box, 'x{Enter}');
  answer();
  await waitFor(() =>
    expect(mainNavigation.getCurrent()).toEqual({ type: 'chat', chatId: 'found-tax' }),
  );
});

it.each([
  ['Heating (2026)', 'heat (2026', ['', 'Heat', 'ing (', '2026', ')']],
  ['季度销售数据', '销售', ['季度', '销售', '数据']],
  ['Nothing', ' ', ['Nothing']],
])('highlights the query in "%s"', (text, query, parts) => {
  expect(splitAtWords(text, query)).toEqual(parts);
});
