import { act, fireEvent, screen, within } from '@testing-library/react';
import { getDefaultStore } from 'jotai';
import { afterEach, expect, it, onTestFinished, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import { NO_UPDATE_SOURCE } from '#shared/updates/update-query.ts';
import { type AppUpdateState, AppUpdateStateType as Type } from '#shared/updates/update-state.ts';
import AppUpdateNoticeBar from './update-notice.tsx';
import { appUpdateStateAtom, followUpdates, updateNoticeStateAtom } from './update-state.ts';
import DebugTools from './debug-tools.tsx';
import UpdateTools from './update-tools.tsx';
import UpdatesSection from './updates-section.tsx';

afterEach(() => {
  vi.unstubAllGlobals();
  getDefaultStore().set(appUpdateStateAtom, undefined);
  getDefaultStore().set(updateNoticeStateAtom, null);
});

/** Stands in for the updater, whose state `announce` changes. */
function connectUpdater() {
  const changed = new Emitter<AppUpdateState>();
  const calls: string[] = [];
  const note = (name: string) => async () => void calls.push(name);
  const config = { en: { pages: ['Faster **searches**'] } };
  vi.stubGlobal('desktopApi', {
    onUpdateStateChanged: changed.on,
    fetchReleaseNotesDebug: async (version = '1.4.2') => ({ version, config }),
    installUpdate: note('install'),
    downloadUpdate: note('download'),
    revealInstallerPackage: note('reveal'),
    deferCurrentUpdate: note('defer'),
    runMenuStyleUpdateCheck: note('check'),
  });
  onTestFinished(followUpdates());
  const announce = (state: object) => act(async () => changed.emit(state as AppUpdateState));
  return { announce, calls };
}

it('offers a version that is ready, with its notes, and comes back to it after a check', async () => {
  const { announce, calls } = connectUpdater();
  await renderScreen(<AppUpdateNoticeBar />);
  const update = { version: '1.5.0' };
  await announce({ type: Type.Downloading, update, progress: { percent: 41.7 } });
  screen.getByText('Loading version 1.5.0: 41%');
  await announce({ type: Type.Ready, update });
  await announce({ type: Type.CheckingForUpdates });
  fireEvent.click(await screen.findByRole('button', { name: 'What’s new' }));
  await screen.findByText('searches');
  fireEvent.click(screen.getByRole('button', { name: 'Close' }));
  fireEvent.click(screen.getByRole('button', { name: 'Restart' }));
  await expect.poll(() => calls).toEqual(['install']);
  fireEvent.click(screen.getByRole('button', { name: 'Later' }));
  expect(calls).toEqual(['install', 'defer']);
  expect(screen.queryByText('Version 1.5.0 is ready')).toBeNull();
  await announce({ type: Type.Ready, update: { ...update, showTips: false } });
  expect(screen.queryByText('Version 1.5.0 is ready')).toBeNull();
});

it('offers to load a version that comes as an installer', async () => {
  const { announce, calls } = connectUpdater();
  await renderScreen(<AppUpdateNoticeBar />);
  await announce({ type: Type.AvailableForDownload, update: { version: '1.5.0' } });
  fireEvent.click(screen.getByRole('button', { name: 'Download' }));
  await expect.poll(() => calls).toEqual(['download']);
  fireEvent.click(screen.getByRole('button', { name: 'Later' }));
  expect(calls).toEqual(['download', 'defer']);
  await announce({
    type: Type.AvailableForDownload,
    update: { version: '1.5.0', showTips: false },
  });
  expect(screen.queryByText('Version 1.5.0 is available.')).toBeNull();
});

it('says in the settings what the updater does', async () => {
  const { announce, calls } = connectUpdater();
  await renderScreen(<UpdatesSection />, {
    'debug.getAutoUpdateEnabled': () => ({ enabled: true }),
    'debug.setAutoUpdateEnabled': ({ enabled }) => ({ enabled }),
    'app.trackPageEvent': () => undefined,
  });
  await announce({ type: Type.Idle });
  fireEvent.click(screen.getByRole('button', { name: 'Check for updates' }));
  await expect.poll(() => calls).toEqual(['check']);
  for (const [state, text] of [
    [
      { type: Type.Idle, explicit: true, policy: { currentVersion: '1.4.2-7' } },
      /newest version, 1.4.2-7/,
    ],
    [{ type: Type.CheckUnavailable, code: NO_UPDATE_SOURCE }, /No update source is set/],
    [{ type: Type.CheckUnavailable, code: 'service_unavailable' }, /can’t be reached/],
    [{ type: Type.CheckRejected, code: 'package_signature_failed' }, /could not be verified/],
    [{ type: Type.Error, message: 'ENOSPC', code: 'download_disk_full' }, /has no space/],
    [{ type: Type.Error, message: 'EACCES' }, /could not be installed: EACCES/],
    [{ type: Type.Disabled }, /runs from its source code/],
  ] as const) {
    await announce(state);
    screen.getByText(text);
  }
  await announce({
    type: Type.ReinstallRequired,
    hasStartedInstaller: true,
    canRevealInstaller: true,
  });
  screen.getByText(/Follow its steps/);
  fireEvent.click(screen.getByRole('button', { name: 'Show installer' }));
  await expect.poll(() => calls).toEqual(['check', 'reveal']);
  fireEvent.click(await screen.findByRole('switch', { checked: true }));
  await screen.findByRole('switch', { checked: false });
});

it('previews release notes in a copy that does not update itself', async () => {
  const { announce } = connectUpdater();
  await renderScreen(
    <>
      <UpdateTools />
      <AppUpdateNoticeBar />
    </>,
  );
  await announce({ type: Type.Idle });
  expect(screen.queryByText('Update tools')).toBeNull();
  await announce({ type: Type.Disabled });
  fireEvent.change(screen.getByLabelText('Version'), { target: { value: ' 2.0.0 ' } });
  fireEvent.click(screen.getByRole('button', { name: 'Preview release notes' }));
  await screen.findByText('Version 2.0.0 is ready');
  screen.getByRole('button', { name: 'What’s new' });
});

it('runs links and deletes all tasks, once the user has confirmed', async () => {
  const { announce } = connectUpdater();
  const links: string[] = [];
  let deletions = 0;
  await renderScreen(<DebugTools />, {
    'debug.runDeepLink': ({ link }) => {
      links.push(link);
      return link.startsWith('nuvikwork:');
    },
    'debug.clearChats': () => void (deletions += 1),
  });
  await announce({ type: Type.Disabled });
  fireEvent.click(screen.getByRole('button', { name: 'Enter link' }));
  const enter = (value: string): void => {
    fireEvent.change(screen.getByLabelText('Link'), { target: { value } });
    fireEvent.click(screen.getByRole('button', { name: 'Open' }));
  };
  enter('https://example.com');
  await screen.findByRole('alert');
  enter('nuvikwork://chat');
  await expect.poll(() => screen.queryByLabelText('Link')).toBeNull();
  expect(links).toEqual(['https://example.com', 'nuvikwork://chat']);

  // The page behind a dialog comes back once the dialog has gone.
  fireEvent.click(await screen.findByRole('button', { name: 'Delete all' }));
  fireEvent.click(await screen.findByRole('button', { name: 'Cancel' }));
  fireEvent.click(await screen.findByRole('button', { name: 'Delete all' }));
  const dialog = await screen.findByRole('alertdialog');
  fireEvent.click(within(dialog).getByRole('button', { name: 'Delete all' }));
  await screen.findByText('All tasks have been deleted.');
  expect(deletions).toBe(1);
});
