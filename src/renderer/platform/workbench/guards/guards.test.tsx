import { screen } from '@testing-library/react';
import { expect, it, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { watchOfflineCloudTaskRoutes } from './offline-task-routes.ts';
import { SoundCueQueue } from './sound-cues.ts';
import { useMigrationStatus } from './use-migration-status.ts';

const scope = { runtimeId: 'runtime', generation: 1 };
const nextTask = () => new Promise((resolve) => setTimeout(resolve));

it.each([
  ['offline', 1, false, ['taskEnvironment.offlineReturnHome']],
  ['offline', 1, true, []],
  ['unavailable', 2, false, []],
  ['online', 1, false, []],
])(
  'a device that is %s, a route of generation %i, overtaken: %s',
  async (status, generation, isOvertaken, told) => {
    let route = {
      type: 'cloud-task',
      taskRef: { deviceId: 'laptop' },
      expectedScope: { ...scope, generation },
    };
    const notices: string[] = [];
    const capability = { enabled: true, ready: true, scope };
    watchOfflineCloudTaskRoutes({
      getSidebarScope: () => scope,
      getDevices: () => [{ deviceId: 'laptop', deviceState: { status, scope }, capability }],
      onChange: () => () => {},
      getRoute: () => route,
      goHome: (isCurrent) => Promise.resolve().then(isCurrent),
      notify: (text) => notices.push(text),
    });
    if (isOvertaken) route = { ...route, type: 'settings' };
    await nextTask();
    expect(notices).toEqual(told);
  },
);

it('asks for the migration status again until it is answered', async () => {
  const getStatus = vi.fn<() => Promise<{ status: 'done' }>>();
  getStatus.mockRejectedValueOnce(new Error('not ready')).mockResolvedValue({ status: 'done' });
  const source = { getStatus, onStatusChanged: () => () => {} };
  const Status = () => <p>{useMigrationStatus(source).status}</p>;
  await renderScreen(<Status />);
  expect(await screen.findByText('done', {}, { timeout: 10_000 })).not.toBeNull();
});

it('plays one cue at a time and drops those that are late or no longer current', async () => {
  const players: EventTarget[] = [];
  const queue = new SoundCueQueue({
    sounds: { done: { url: 'done.wav', volume: 1 } },
    createPlayer() {
      const player = Object.assign(new EventTarget(), {
        volume: 0,
        play: async () => {},
        pause() {},
      });
      players.push(player);
      return player;
    },
  });
  const cue = { kind: 'done', deadline: Date.now() + 60_000 } as const;
  const dropped = [
    { ...cue, deadline: 0 },
    { ...cue, isCurrent: () => false },
  ];
  for (const each of [cue, ...dropped, cue]) queue.enqueue(each);
  expect(players).toHaveLength(1);
  for (const index of [0, 1]) {
    players[index]?.dispatchEvent(new Event('ended'));
    await nextTask();
  }
  expect(players).toHaveLength(2);
});
