import { screen, waitFor, within } from '@testing-library/react';
import { TRPCClientError } from '@trpc/client';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { contributionRegistry } from '#renderer/platform/workbench/contributions.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { MemoryEntryView } from '#shared/memory/memory-records.ts';
import { describeActivity } from './activity/activity-list.tsx';
import { summarise } from './activity/use-tidy-up.ts';
import MemoryPage from './memory-page.tsx';
import { openMemory } from './memory-tab.ts';
import { reviewPatch } from './use-memory-settings.ts';

const settings = {
  awarenessEnabled: true,
  nudgeEnabled: true,
  memoryEnabled: true,
  skillEvolutionEnabled: true,
  memoryMaintenanceMode: 'auto' as const,
};
const tea: MemoryEntryView = {
  target: 'user',
  text: 'Drinks green tea',
  importance: 'critical',
  createdAt: null,
  source: { chatId: 'shopping', subChatId: 'sub', name: 'Shopping' },
};

beforeEach(() => {
  const view = () => null;
  const views = { settings: view, chat: view };
  onTestFinished(contributionRegistry.register({ id: 'workbench.contrib.test', views }));
  openMemory('remembered');
});

const show = (procedures: TestProcedures) =>
  renderScreen(<MemoryPage />, {
    'awareness.getSettings': () => settings,
    'awareness.getCloudMemoryStatus': () => ({ status: 'none' }),
    'awareness.getSkillSuggestions': () => ({ suggestions: [], total: 0 }),
    'awareness.listEntries': () => [tea],
    'awareness.listDailyEntries': () => ({ entries: [], hasMore: false }),
    ...procedures,
  });

const failure = (code: string) =>
  new TRPCClientError(code, { result: { error: { data: { code } } } as never });

describe('what is remembered', () => {
  it('names the task of an entry, and deletes the entry after a question', async () => {
    const deleteEntry = vi.fn<(input: object) => void>();
    const { user } = await show({ 'awareness.deleteEntry': deleteEntry });
    const about = await screen.findByRole('list', { name: 'About you' });
    expect(within(about).queryByText('Strict rule')).not.toBeNull();
    await user.click(within(about).getByRole('button', { name: /^Delete/ }));
    await user.click(screen.getByRole('button', { name: 'Delete' }));
    await waitFor(() => expect(deleteEntry).toHaveBeenCalled());
    expect(deleteEntry.mock.calls[0]?.[0]).toEqual({ target: 'user', text: tea.text });
    await user.click(within(about).getByRole('button', { name: 'From “Shopping”' }));
    expect(mainNavigation.getCurrent()).toMatchObject({ type: 'chat', chatId: 'shopping' });
  });

  it('keeps the focus on an entry that is edited, and hands it on from one that is deleted', async () => {
    let entries = [tea, { ...tea, text: 'Lives in Lima' }];
    const { user } = await show({
      'awareness.listEntries': () => entries,
      'awareness.updateEntry': ({ text, newText }) => {
        entries = entries.map((entry) =>
          entry.text === text ? { ...entry, text: newText } : entry,
        );
      },
      'awareness.deleteEntry': ({ text }) => {
        entries = entries.filter((entry) => entry.text !== text);
      },
    });
    const focused = () => document.activeElement?.getAttribute('aria-label');
    await user.click(await screen.findByRole('button', { name: 'Edit “Lives in Lima”' }));
    await user.type(screen.getByRole('textbox', { name: /remember/ }), ', Peru');
    await user.click(screen.getByRole('button', { name: 'Save' }));
    await waitFor(() => expect(focused()).toBe('Edit “Lives in Lima, Peru”'));
    await user.click(screen.getByRole('button', { name: 'Delete “Lives in Lima, Peru”' }));
    await user.click(screen.getByRole('button', { name: 'Delete' }));
    await waitFor(() => expect(focused()).toBe('Delete “Drinks green tea”'));
  });

  it('keeps an edited text as a new entry if an agent has replaced the old one', async () => {
    const addEntry = vi.fn<(input: object) => void>();
    const { user } = await show({
      'awareness.addEntry': addEntry,
      'awareness.updateEntry': () => {
        throw failure('MEMORY_ENTRY_NOT_FOUND');
      },
    });
    await user.click(await screen.findByRole('button', { name: /^Edit/ }));
    const box = screen.getByRole('textbox', { name: /remember/ });
    await user.type(box, ' at work');
    await user.click(screen.getByRole('button', { name: 'Save' }));
    expect((await screen.findByRole('alert')).textContent).toContain('Your text is still here');
    await user.click(screen.getByRole('button', { name: 'Save' }));
    await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
    expect(addEntry.mock.calls[0]?.[0]).toMatchObject({ text: 'Drinks green tea at work' });
  });
});

it('lets the user choose if the instructions have changed elsewhere while they were edited', async () => {
  openMemory('instructions');
  const files: Record<string, string> = { 'AGENTS.md': 'Be brief', 'SOUL.md': 'Friendly' };
  const read = (name: string) => ({ name, content: files[name]!, revision: files[name]! });
  const { user } = await show({
    'awareness.readFile': ({ name }) => read(name),
    'awareness.saveFile': ({ name, content, revision }) => {
      if (files[name] !== revision) throw failure('MEMORY_FILE_CHANGED');
      files[name] = content;
      return read(name);
    },
  });
  const box = await screen.findByRole('textbox', { name: 'Always follow these instructions' });
  await user.type(box, '. Use tables');
  files['AGENTS.md'] = 'Be polite';
  await user.click(screen.getByRole('button', { name: 'Save' }));
  const other = await screen.findByRole<HTMLTextAreaElement>('textbox', {
    name: 'The other version',
  });
  expect(other.value).toBe('Be polite');
  expect(files['AGENTS.md']).toBe('Be polite');
  await user.click(screen.getByRole('button', { name: 'Save my version' }));
  await waitFor(() => expect(files['AGENTS.md']).toBe('Be brief. Use tables'));
  await waitFor(() => expect(screen.queryByText('The other version')).toBeNull());
  expect(files['SOUL.md']).toBe('Friendly');
});

it('says that instructions are not followed while the memory is off', async () => {
  openMemory('instructions');
  const { user } = await show({
    'awareness.getSettings': () => ({ ...settings, awarenessEnabled: false }),
    'awareness.readFile': ({ name }) => ({ name, content: '', revision: '' }),
    'awareness.saveFile': ({ name, content }) => ({ name, content, revision: content }),
  });
  await screen.findByText(/only while “Use memory” is on/);
  const box = screen.getByRole('textbox', { name: 'Always follow these instructions' });
  await user.type(box, 'Be brief');
  await user.click(screen.getByRole('button', { name: 'Save' }));
  expect(await screen.findByText('Saved')).toBeDefined();
});

describe('a skill suggestion', () => {
  const times = { createdAt: new Date(), updatedAt: new Date(), expiresAt: new Date() };
  const suggestion = {
    ...times,
    id: 'one',
    skillName: 'monthly-report',
    action: 'create' as const,
    summary: 'Writes the report. @[skill:other]',
    rationale: null,
    status: 'pending' as const,
    sourceSubChatId: 'sub',
    evolutionChatId: null,
  };
  const detail = { suggestion, hashValid: true, sourceChatId: 'source', sourceChatName: 'Report' };

  it.each([
    ['continues a copy of its task', 'completed', 'copy'],
    ['starts a task of its own if its task has no finished answer', 'failed', 'fresh'],
  ] as const)('%s', async (_name, taskStatus, chatId) => {
    openMemory('skills');
    const submit = vi.fn<(input: { prompt: string }) => object>(() => ({}));
    const update = vi.fn<(input: object) => { success: true }>(() => ({ success: true }));
    const { user } = await show({
      'awareness.getSkillSuggestions': () => ({ suggestions: [suggestion], total: 1 }),
      'awareness.getSkillSuggestion': () => detail,
      'awareness.updateSuggestionStatus': update,
      'chats.listMessages': () => ({
        messages: [{ id: 'answer', role: 'assistant', metadata: { taskStatus } }],
      }),
      'skills.getCreationDirectory': () => ({ directory: '/skills' }),
      'chats.fork': () => ({ id: 'copy', subChats: [{ id: 'copy-sub' }] }),
      'agent.submitMessage': submit,
      'chats.getOrCreateSessionDraft': () => ({ chatId: 'fresh', subChatId: 'fresh-sub' }),
      'chats.submitSessionDraftFirstTurn': submit,
    });
    await user.click(await screen.findByRole('button', { name: 'Create the skill' }));
    await waitFor(() => expect(mainNavigation.getCurrent()).toMatchObject({ chatId }));
    expect(update.mock.calls[0]?.[0]).toEqual({
      id: 'one',
      status: 'evolving',
      evolutionChatId: chatId,
    });
    expect(submit).toHaveBeenCalledOnce();
    expect(submit.mock.calls[0]?.[0]).toMatchObject({
      chatId,
      userMessageParts: [
        { text: '@[skill:host:create-skill]' },
        { literal: true },
        { text: '@[folder:local:/skills]' },
        { type: 'skill-creation-request' },
      ],
    });
  });
});

it.each([
  ['leaves it to the move to the cloud', true, 0],
  ['keeps it on this device if the user does not want it moved', false, 1],
])('when the memory is switched on, %s', async (_name, isAgreed, updates) => {
  const update = vi.fn<() => object>(() => settings);
  const move = vi.fn<() => boolean>(() => isAgreed);
  const { user } = await show({
    'awareness.getSettings': () => ({ ...settings, awarenessEnabled: false }),
    'awareness.isMemoryMigrationConsentPending': () => true,
    'awareness.startMemoryMigration': move,
    'awareness.updateSettings': update,
  });
  const control = await screen.findByRole('switch', { name: 'Use memory' });
  await user.click(control);
  await waitFor(() => expect(move).toHaveBeenCalledOnce());
  await waitFor(() => expect(control.getAttribute('aria-checked')).toBe('false'));
  expect(update).toHaveBeenCalledTimes(updates);
});

it('switches one review of finished tasks without the other', () => {
  const off = { ...settings, nudgeEnabled: false };
  expect(reviewPatch(off, { memory: true })).toEqual({
    nudgeEnabled: true,
    memoryEnabled: true,
    skillEvolutionEnabled: false,
  });
  expect(reviewPatch(settings, { skills: false })).toMatchObject({ nudgeEnabled: true });
});

it.each([
  ['[add] Drinks tea', 'Remembered: Drinks tea'],
  ['[remove] Drinks\ntea', 'Forgot: Drinks\ntea'],
  ['Tidied up the notes', 'Tidied up the notes'],
])('describes the activity %j as %j', (title, text) => {
  expect(describeActivity(title)).toBe(text);
});

it.each([
  ['completed', 'error', 'completed'],
  ['no_change', 'skipped', 'skipped'],
  ['no_change', 'rejected', 'failed'],
  ['no_change', 'no_change', 'no_change'],
  ['cancelled', 'cancelled', 'cancelled'],
])('sums up runs that end with %s and %s as %s', (memory, user, outcome) => {
  const results = { memoryResult: { status: memory }, userResult: { status: user } };
  expect(summarise({ success: true, ...results })).toBe(outcome);
});
