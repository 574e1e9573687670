import { act, fireEvent, renderHook, screen, waitFor } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import type { AppSettingsField } from '#shared/apps/manifest.ts';
import type { AppSettingAnswer } from '#shared/apps/settings.ts';
import { eventually } from '#test/eventually.ts';
import { AppSettingsSection } from './app-settings-section.tsx';
import { NativePathPicker } from './native-path-picker.ts';
import { useSettingCommit } from './use-setting-commit.ts';

const option = (value: string) => ({ value, label: value });
const fields: AppSettingsField[] = [
  { key: 'on', type: 'boolean', label: 'Reminders', default: false },
  { key: 'days', type: 'number', label: 'Days', default: 3, min: 1, max: 9 },
  { key: 'token', type: 'password', label: { en: 'Token', zh: '令牌' }, default: '' },
  { key: 'places', type: 'stringList', label: 'Places', default: [], uniqueItems: true },
  { key: 'folder', type: 'directory', label: 'Folder', default: '' },
  { key: 'keys', type: 'shortcut', label: 'Keys', default: '' },
  { key: 'kinds', type: 'multiChoice', label: 'Kinds', default: [], options: [option('A')] },
];

test('the user changes each kind of setting, and sees what is refused', async () => {
  const changes: unknown[] = [];
  const { user } = await renderScreen(<AppSettingsSection appId="app" />, {
    'appSettings.list': () => [
      ...fields.map((field) =>
        field.type === 'password' ? { field, isSet: true } : { field, value: field.default },
      ),
      { field: { key: 'new', label: 'Newer', type: 'colour' as 'boolean', default: false } },
    ],
    'appSettings.change': ({ key, value }) => {
      changes.push([key, value]);
      return { accepted: key !== 'on' };
    },
    'files.selectFilesAndFolders': () => ({ paths: [{ path: '/home/ann', type: 'folder' }] }),
  });
  await user.click(await screen.findByRole('switch', { name: 'Reminders' }));
  await screen.findByText(/could not be saved/);
  expect(screen.getByRole('switch', { name: 'Reminders', checked: false })).toBeTruthy();

  const days = screen.getByRole('textbox', { name: 'Days' });
  await user.clear(days);
  await user.type(days, '12{Enter}');
  await screen.findByText('Enter at most 9.');
  await user.type(days, '{Backspace}{Backspace}7{Enter}');
  await user.type(screen.getByRole('textbox', { name: 'Places' }), 'Rome{Enter}Rome');
  await user.tab();
  await screen.findByText('Each line may appear only once.');
  await user.type(screen.getByRole('textbox', { name: 'Places' }), 's');
  const token = screen.getByLabelText('Token');
  await user.type(token, 'new ');
  fireEvent.keyDown(token, { key: 'Enter', isComposing: true });
  await user.type(token, 'secret{Enter}');
  await user.click(screen.getByRole('button', { name: 'Clear “Token”' }));
  await user.click(screen.getByRole('button', { name: /^Folder/ }));
  await screen.findByText('/home/ann');
  await user.click(screen.getByRole('textbox', { name: 'Keys' }));
  await user.keyboard('{Control>}k{/Control}');
  await user.click(screen.getByRole('checkbox', { name: 'A' }));
  await eventually(() => changes).toEqual([
    ['on', true],
    ['days', 7],
    ['places', ['Rome', 'Romes']],
    ['token', 'new secret'],
    ['token', ''],
    ['folder', '/home/ann'],
    ['keys', 'mod+k'],
    ['kinds', ['A']],
  ]);
  expect(screen.getByLabelText<HTMLInputElement>('Token').value).toBe('');
  screen.getByText(/can’t show this setting/);
});

test('keeps what the user was typing when they go elsewhere, and says if the settings do not load', async () => {
  const changes: unknown[] = [];
  let isReady = false;
  const { user, unmount } = await renderScreen(<AppSettingsSection appId="app" />, {
    'appSettings.list': () => {
      if (!isReady) throw new Error('CAPABILITY_UNAVAILABLE');
      return [{ field: { key: 'token', type: 'password', label: 'Token', default: '' } }];
    },
    'appSettings.change': ({ value }) => {
      changes.push(value);
      return { accepted: true };
    },
  });
  const retry = await screen.findByRole('button', { name: 'Try again' });
  isReady = true;
  await user.click(retry);
  await user.type(await screen.findByLabelText('Token'), 'secret');
  unmount();
  await waitFor(() => expect(changes).toEqual(['secret']));
});

test('only the latest change of a setting decides about its error', async () => {
  const answers: ((answer: AppSettingAnswer) => void)[] = [];
  const cleared: unknown[] = [];
  let token = 0;
  const { result } = renderHook(() =>
    useSettingCommit('key', {
      submit: () => new Promise((resolve) => void answers.push(resolve)),
      setOptimisticValue: () => (token += 1),
      clearOptimisticValue: (...call) => void cleared.push(call),
    }),
  );
  let results: Promise<boolean>[] = [];
  act(() => {
    results = [result.current.commit('a'), result.current.commit('b')];
  });
  await act(async () => answers[1]!({ accepted: false, error: 'Not this one' }));
  await act(async () => answers[0]!({ accepted: true }));
  expect(await Promise.all(results)).toEqual([true, false]);
  expect([result.current.error, result.current.isPending]).toEqual(['Not this one', false]);
  expect(cleared).toEqual([
    ['key', 2],
    ['key', 1],
  ]);
});

test('a chosen path has the kind that was asked for', async () => {
  const mutate = vi.fn<(request: object) => Promise<object>>(async () => ({
    canceled: false,
    paths: [{ path: '/a', type: 'file' }],
  }));
  const picker = new NativePathPicker({ selectFilesAndFolders: { mutate } } as never);
  const filters = [{ name: 'Tables', extensions: ['csv'] }];
  expect(await picker.pick({ type: 'file', title: 'Pick', defaultPath: '', filters })).toBe('/a');
  expect(mutate).toHaveBeenCalledWith({
    type: 'files',
    title: 'Pick',
    multiSelect: false,
    filters,
  });
  await expect(picker.pick({ type: 'directory', title: 'Pick' })).rejects.toThrow(
    'Selected path has an unexpected type',
  );
  const absent = new NativePathPicker(undefined);
  expect(absent.isAvailable()).toBe(false);
  await expect(absent.pick({ type: 'file', title: 'Pick' })).rejects.toThrow('is unavailable');
});
