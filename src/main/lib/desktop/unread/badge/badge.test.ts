import { expect, it, vi } from 'vitest';
import type { RunProgram } from '#main/lib/system/run-program.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { installTestIdentity, testIdentityScope } from '#test/identity.ts';
import { ApplicationBadge } from './application-badge.ts';
import { UnreadBadgeController } from './badge-controller.ts';
import { queryMacBadgePermission } from './mac-badge.ts';
import { readWindowsBadgePermission, WindowsBadgePermissions } from './windows-badge.ts';

it('shows the latest count once allowed, and ignores an answer from before it was cleared', async () => {
  const shown: number[] = [];
  const answers: ((isAllowed: boolean) => void)[] = [];
  const badge = new UnreadBadgeController(
    () => new Promise((resolve) => void answers.push(resolve)),
    (count) => void shown.push(count),
  );
  const first = badge.setCount(1);
  void badge.setCount(3);
  expect(answers).toHaveLength(1);
  answers[0]!(true);
  await first;
  expect(shown).toEqual([3]);

  const late = badge.setCount(2);
  badge.clear();
  answers[1]!(true);
  await late;
  for (const count of [2.5, -1, Number.NaN]) await badge.setCount(count);
  expect(shown).toEqual([3, 0, 0, 0, 0]);
});

it('asks Windows less and less often after failures', async () => {
  let now = 0;
  const read = vi.fn<() => Promise<boolean | undefined>>().mockResolvedValue(undefined);
  const permissions = new WindowsBadgePermissions({ read, now: () => now, log });
  for (const [index, seconds] of [60, 120, 240, 480, 480].entries()) {
    expect(await permissions.queryWindowsBadgePermission('taskbar')).toBe(false);
    now += seconds * 1000 - 1;
    await permissions.queryWindowsBadgePermission('taskbar');
    expect(read).toHaveBeenCalledTimes(index + 1);
    now += 1;
  }
  read.mockResolvedValue(true);
  expect(await permissions.queryWindowsBadgePermission('taskbar')).toBe(true);
  read.mockResolvedValue(false);
  expect(await permissions.queryWindowsBadgePermission('taskbar')).toBe(true);
  expect(await permissions.queryWindowsBadgePermission('taskbar', 0)).toBe(false);
});

it.each([
  [{ stdout: '{"protocolVersion":1,"taskbarBadges":true}' }, true],
  [{ stdout: '{"protocolVersion":1,"taskbarBadges":false}' }, false],
  [{ stdout: '{"protocolVersion":2,"taskbarBadges":true}' }, undefined],
  [{ stdout: 'nonsense' }, undefined],
  [{ exitCode: 1, stderr: 'badge_permission: taskbar_badges: 5' }, undefined],
])('reads the answer of the Windows helper: %j', async (result, answer) => {
  const done = { exitCode: 0, stdout: '', stderr: '', timedOut: false, truncated: false };
  const runProgram: RunProgram = async () => ({ ...done, ...result });
  expect(await readWindowsBadgePermission({ runProgram, helperPath: 'helper', log })).toBe(answer);
});

it.each([
  [{ status: 'authorized', badgeSetting: 'enabled' }, true],
  [{ status: 'provisional', badgeSetting: 'enabled' }, true],
  [{ status: 'authorized', badgeSetting: 'disabled' }, false],
  [{ status: 'denied', badgeSetting: 'enabled' }, false],
])('reads the answer of macOS: %j', async (reply, isAllowed) => {
  const notifier = { queryAuthorizationStatus: async () => reply };
  expect(await queryMacBadgePermission(notifier)).toBe(isAllowed);
  expect(await queryMacBadgePermission({})).toBe(false);
});

it('takes the count only from the main window, and only for the signed-in identity', () => {
  const setCount = vi.fn<(count: number) => Promise<void>>(async () => {});
  const main = {} as never;
  const badge = new ApplicationBadge({
    controller: { setCount, clear() {} },
    getOwner: () => main,
    platform: 'linux',
    log,
  });
  installTestIdentity('ann');
  badge.updateApplicationUnreadCount({} as never, 1, testIdentityScope('ann'));
  const late = () => badge.updateApplicationUnreadCount(main, 2, testIdentityScope('bob'));
  expect(late).toThrow('IDENTITY_SCOPE_STALE');
  badge.updateApplicationUnreadCount(main, 3, testIdentityScope('ann'));
  expect(setCount.mock.calls).toEqual([[3]]);
});
