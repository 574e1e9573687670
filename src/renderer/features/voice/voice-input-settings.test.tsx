import { screen, within } from '@testing-library/react';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { eventually } from '#test/eventually.ts';
import VoiceInputSettingsBody from './voice-input-settings.tsx';

const settings = {
  enabled: true,
  audioDeviceId: 'gone',
  language: null,
  historyRetention: 'recent',
  memoryEnabled: true,
} as const;

beforeEach(() => {
  const mediaDevices = Object.assign(new EventTarget(), { enumerateDevices: async () => [] });
  Object.defineProperty(navigator, 'mediaDevices', { value: mediaDevices, configurable: true });
  onTestFinished(() => void Reflect.deleteProperty(navigator, 'mediaDevices'));
});

const show = (procedures: TestProcedures) =>
  renderScreen(<VoiceInputSettingsBody />, {
    'voice.getSettings': () => settings,
    'voice.getServer': () => ({ server: null }),
    ...procedures,
  });

it('keeps the dialog open, with the reason, until a server has passed the test', async () => {
  const tried: unknown[] = [];
  const { user } = await show({
    'voice.setServer'(server) {
      tried.push(server);
      return tried.length > 1 ? { server } : { server: null, failure: 'refused' };
    },
  });
  await user.click(await screen.findByRole('button', { name: 'Connect' }));
  const save = screen.getByRole('button', { name: 'Test and save' });
  await user.click(save);
  expect(screen.getByLabelText('Address').getAttribute('aria-invalid')).toBe('true');
  await user.type(screen.getByLabelText('Address'), 'https://speech.example/v1');
  await user.click(save);
  await screen.findByText('The server does not accept the API key.');
  await user.type(screen.getByLabelText('API key'), 'secret');
  await user.click(save);
  await screen.findByText('speech.example');
  expect(tried.at(-1)).toMatchObject({ url: 'https://speech.example/v1', apiKey: 'secret' });
  expect(screen.queryByRole('dialog')).toBeNull();
});

it('shows a missing microphone, and what was learned, to correct and to delete', async () => {
  let hints = ['Write “Meyer”', 'Write “Offizz”'];
  const { user } = await show({
    'voice.listHints': () => hints,
    'voice.replaceHint': ({ before, after }) => {
      hints = hints.map((hint) => (hint === before ? after : hint));
    },
    'voice.deleteHint': ({ text }) => void (hints = hints.filter((hint) => hint !== text)),
    'voice.clearHints': () => void (hints = []),
  });
  expect((await screen.findByRole('combobox', { name: 'Microphone' })).textContent).toBe(
    'Not connected',
  );
  await user.click(screen.getByRole('button', { name: 'Show: Learned from corrections' }));
  const dialog = within(await screen.findByRole('dialog'));
  await user.click(await dialog.findByRole('button', { name: 'Delete “Write "Offizz"”' }));
  await eventually(() => dialog.queryByText('Write “Offizz”')).toBeNull();
  await user.click(dialog.getByRole('button', { name: 'Edit “Write "Meyer"”' }));
  await user.type(dialog.getByLabelText('Note'), ' with “ey”');
  await user.click(dialog.getByRole('button', { name: 'Save' }));
  await dialog.findByText('Write “Meyer” with “ey”');
  await user.click(dialog.getByRole('button', { name: 'Delete all' }));
  await user.click(
    within(screen.getByRole('alertdialog')).getByRole('button', { name: 'Delete all' }),
  );
  await dialog.findByText('Nothing has been learned yet.');
});

it('asks before it deletes texts that the new choice does not keep', async () => {
  const saved: unknown[] = [];
  let texts = [{ id: 1, finalText: 'One', createdAt: new Date() }];
  const { user } = await show({
    'voice.listHistory': () => texts as never,
    'voice.updateSettings': (change) => void saved.push(change),
  });
  const choose = async (name: string): Promise<void> => {
    await user.click(await screen.findByRole('combobox', { name: 'History' }));
    await user.click(await screen.findByRole('option', { name }));
  };
  await choose('Keep nothing');
  await user.click(await screen.findByRole('button', { name: 'Cancel' }));
  expect(saved).toEqual([]);
  await choose('Keep nothing');
  await user.click(await screen.findByRole('button', { name: 'Delete all' }));
  await eventually(() => saved).toEqual([{ historyRetention: 'none' }]);
  texts = [];
  await choose('Keep nothing');
  await eventually(() => saved).toHaveLength(2);
});
