import { act, fireEvent, screen } from '@testing-library/react';
import { expect, it, onTestFinished, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { installMicrophone } from '#renderer/platform/voice/capture/test/fake-browser.ts';
import type { QuickPickTask } from '#shared/quick-pick.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { eventually } from '#test/eventually.ts';
import { QuickPick } from './quick-pick.tsx';

const task: QuickPickTask = {
  id: 'report',
  name: 'Report',
  chatType: 'task',
  updatedAt: new Date(),
  latestSubChatId: 'sub',
  isRunning: false,
  isWaiting: false,
  channelPlatform: null,
  taskGroup: 'recent',
};

it('starts a task once, with the same id after a failure, and not while a word is composed', async () => {
  const sent: { prompt: string; userMessageId: string }[] = [];
  const { user } = await renderScreen(<QuickPick />, {
    'quickPick.getRecentTasks': () => [task],
    'quickPick.createTask': (input) => {
      sent.push(input);
      if (sent.length === 1) throw new Error('The disk is full');
      return { chatId: 'new', subChatId: 'sub' };
    },
  });
  const line = screen.getByRole('combobox');
  await user.type(line, '写一首诗');
  fireEvent.keyDown(line, { key: 'Enter', isComposing: true });
  expect(sent).toEqual([]);
  await user.keyboard('{Enter}');
  await screen.findByRole('alert');
  expect(line).toHaveProperty('value', '写一首诗');
  await user.keyboard('{Enter}');
  await eventually(() => (line as HTMLInputElement).value).toBe('');
  expect(sent.map(({ prompt }) => prompt)).toEqual(['写一首诗', '写一首诗']);
  expect(new Set(sent.map(({ userMessageId }) => userMessageId)).size).toBe(1);
});

it('shows the main window, which asks about a message that seems to hold a secret', async () => {
  const quickPickOpenTask = vi.fn<(...task: unknown[]) => void>();
  vi.stubGlobal('desktopApi', { quickPickOpenTask });
  onTestFinished(() => void vi.unstubAllGlobals());
  let noteCreated = (_messageId: string): void => {};
  const created = new Promise<string>((resolve) => (noteCreated = resolve));
  let asked = 0;
  const { user } = await renderScreen(<QuickPick />, {
    'quickPick.getRecentTasks': () => [],
    'quickPick.createTask'({ userMessageId }) {
      noteCreated(userMessageId!);
      return new Promise(() => {});
    },
    'agent.sensitivePending': async function* () {
      // The first one is a message from another window.
      for (const submissionId of ['other', await created]) {
        yield { type: 'registered', subChatId: '', snapshot: { submissionId } };
        asked += 1;
      }
    },
  });
  await user.type(screen.getByRole('combobox'), 'Use the key AKIAIOSFODNN7QWERTYU{Enter}');
  await eventually(() => asked).toBe(2);
  expect(quickPickOpenTask.mock.calls).toEqual([[null, null]]);
});

it('keeps the chosen task when the list changes', async () => {
  const plan = { ...task, id: 'plan', name: 'Plan' };
  const answers = [[task], [plan, task]];
  const { user, queryClient } = await renderScreen(<QuickPick />, {
    'quickPick.getRecentTasks': () => answers.shift()!,
  });
  await screen.findByRole('option', { name: 'Report' });
  await user.type(screen.getByRole('combobox'), '{ArrowDown}');
  await queryClient.invalidateQueries();
  await screen.findByRole('option', { name: 'Plan' });
  expect(screen.getByRole('option', { selected: true }).textContent).toBe('Report');
});

it('sends what was spoken if the button of the microphone may do that', async () => {
  const microphone = installMicrophone();
  const pressed = new Emitter<{ source: string }>();
  vi.stubGlobal('desktopApi', { onToggleVoiceRecording: pressed.on });
  const prompts: string[] = [];
  const { user } = await renderScreen(<QuickPick />, {
    'quickPick.getRecentTasks': () => [],
    'quickPick.createTask'({ prompt }) {
      prompts.push(prompt);
      return { chatId: 'new', subChatId: 'sub' };
    },
    'voice.start': () => ({ audioDeviceId: null }),
    'voice.sendAudio': () => true,
    'voice.finish': () => ({ isComplete: true, text: 'the office.', rawText: 'the office' }),
    'voice.getSettings': () => ({ autoSendAfterInsertEnabled: true }),
  });
  await user.type(screen.getByRole('combobox'), 'Write to');
  act(() => pressed.emit({ source: 'zuz-mic' }));
  (await microphone.connected).hear(new Float32Array(320));
  await screen.findByText('Speak now');
  act(() => pressed.emit({ source: 'zuz-mic' }));
  await eventually(() => prompts.length).toBe(1);
  expect(prompts).toEqual(['Write to the office.']);
});
