import { act, fireEvent, screen, waitFor } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { commandRegistry } from '#renderer/platform/workbench/commands.ts';
import { followTheme } from '#renderer/platform/theme/theme.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { ActionQuestion, NavigationQuestion } from '#shared/app-connectors/self-control.ts';
import { shortcutDefinitions } from '#shared/keyboard/shortcut-definitions.ts';
import { registerDefaultContributions } from '../default-contributions.ts';
import { AgentQuestions } from './agent-questions.tsx';

afterEach(() => {
  vi.unstubAllGlobals();
  localStorage.clear();
});

/** Stands in for the main process, which sends questions and gets the answers. */
async function openWindow() {
  const listeners = new Map<string, (event: unknown) => void>();
  const answers: unknown[] = [];
  const listen = (name: string) => (listener: (event: never) => void) => {
    listeners.set(name, listener as (event: unknown) => void);
    return () => listeners.delete(name);
  };
  const respond = (name: string) => async (answer: object) => {
    answers.push({ name, ...answer });
    return true;
  };
  vi.stubGlobal('desktopApi', {
    onDevizOvevConnectorNavigationConfirmation: listen('page'),
    onDevizOvevConnectorMcpConfigConfirmation: listen('change'),
    onDevizOvevConnectorUpdatePreference: listen('preference'),
    respondDevizOvevConnectorNavigationConfirmation: respond('page'),
    respondDevizOvevConnectorMcpConfigConfirmation: respond('change'),
  });
  const page = await renderScreen(<RemountedByLanguage />);
  const send = (name: string, event: object) => act(() => listeners.get(name)!(event));
  return { ...page, answers, send };
}

/** A change of the language mounts the page anew. */
function RemountedByLanguage() {
  const [language, setLanguage] = useState('en');
  return (
    <>
      <button type="button" onClick={() => setLanguage('zh')}>
        Change the language
      </button>
      <AgentQuestions key={language} />
    </>
  );
}

const common = { sourceChatId: 'task', subChatId: 'conversation' };
const toKeyboard: NavigationQuestion = {
  ...common,
  requestId: '1',
  expiresAt: Date.now() + 30_000,
  breadcrumb: ['Settings', 'Keyboard'],
};
const switchOff: ActionQuestion = {
  ...common,
  requestId: '2',
  expiresAt: Date.now() + 60_000,
  action: 'disable',
  subject: 'mcp-server',
  name: 'Payroll',
  details: [{ label: 'Program', value: 'payroll-server' }],
};

it('asks one question at a time, and returns each answer to whoever asked', async () => {
  const { user, answers, send } = await openWindow();
  send('page', toKeyboard);
  send('change', switchOff);
  await screen.findByText('Settings › Keyboard');
  expect(screen.getByRole('timer').textContent).toMatch(/^Closes in \d+ seconds$/);
  // Whoever is typing must not answer by accident.
  await user.keyboard('{Enter} ');
  expect(answers).toEqual([]);
  await user.click(screen.getByRole('button', { name: 'Open' }));
  await screen.findByRole('dialog', { name: 'Switch off “Payroll”?' });
  screen.getByText('payroll-server');
  await user.keyboard('{Escape}');
  expect(screen.queryByRole('dialog')).toBeNull();
  expect(answers).toEqual([
    { name: 'page', requestId: '1', approved: true },
    { name: 'change', requestId: '2', approved: false },
  ]);
});

it('keeps a question through a change of the language, until it is settled elsewhere', async () => {
  const { answers, send } = await openWindow();
  send('page', toKeyboard);
  const before = await screen.findByRole('dialog');
  fireEvent.click(screen.getByText('Change the language'));
  expect(before.isConnected).toBe(false);
  await screen.findByRole('dialog');
  send('page', { requestId: '1', isSettled: true });
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  expect(answers).toEqual([]);
});

it('applies the theme and the font that an agent has set', async () => {
  const stop = followTheme();
  const { send } = await openWindow();
  send('preference', { key: 'themeBrightness', value: 'dark' });
  send('preference', { key: 'fontStyle', value: 'serif' });
  send('preference', { key: 'somethingElse', value: 1 });
  expect(document.documentElement.dataset).toMatchObject({ theme: 'dark', font: 'serif' });
  expect(localStorage.getItem('theme')).toBe('"dark"');
  stop();
});

it('tells agents the shortcuts that the commands really have', () => {
  vi.stubGlobal('requestIdleCallback', () => 0);
  registerDefaultContributions();
  const commands = commandRegistry
    .list()
    .flatMap(({ command, presentation: { title, shortcut } }) =>
      shortcut ? { id: command, title, keys: [shortcut] } : [],
    );
  const known = shortcutDefinitions
    .filter(({ place }) => !place)
    .map(({ id, title, keys }) => ({ id, title, keys }));
  const byId = (left: { id: string }, right: { id: string }) => left.id.localeCompare(right.id);
  expect(known.toSorted(byId)).toEqual(commands.toSorted(byId));
});
