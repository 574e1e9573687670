import { expect, test } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import { mergeWatchInvalidation, WATCH_SCOPES } from '#shared/spaces/watch.ts';
import { createPushAlignmentWatch } from './push-alignment.ts';
import { SpaceEventDedup } from './space-event-dedup.ts';

test('an event that arrives again is recognised for a while', () => {
  const events = new SpaceEventDedup();
  expect([events.check('a', 0), events.check('a', 599_999)]).toEqual([true, false]);
  // The repetition has not prolonged its life.
  expect(events.check('a', 600_000)).toBe(true);
  for (let count = 0; count < 2500; count += 1) events.check(`b${count}`, 600_001);
  expect(events.size).toBe(2000);
  expect([events.check('a', 600_002), events.check('b2499', 600_002)]).toEqual([true, false]);
  events.clear();
  expect(events.check('b2499', 600_002)).toBe(true);
});

test('the spaces are read again after each sleep and for each account', () => {
  const resumed = new Emitter<{ asleepSince: number }>();
  const calibrated = new Emitter();
  let accounts: { onIdentityCalibrated: typeof calibrated.on } | undefined;
  const reasons: string[] = [];
  const start = createPushAlignmentWatch({
    power: { onResumed: resumed.on },
    findAccounts: () => accounts,
    pushes: { requestAlignment: (reason) => void reasons.push(reason) },
  });
  start();
  accounts = { onIdentityCalibrated: calibrated.on };
  start();
  start();
  resumed.emit({ asleepSince: 0 });
  resumed.emit({ asleepSince: 0 });
  calibrated.emit();
  expect(reasons).toEqual(['resume', 'resume', 'account-switched']);
});

test('several notices become one that loses nothing', () => {
  const notice = { contextId: 'x', subscriptionId: 's', revision: 1, fullRefresh: false };
  const cards = { ...notice, scopes: ['cards'], conversationIds: ['a'] };
  const status = { ...notice, revision: 2, scopes: ['status'], conversationIds: ['b'] };
  const merged = mergeWatchInvalidation(status, { ...cards, revision: 3 });
  const conversationIds = ['b', 'a'];
  expect(merged).toEqual({ ...notice, revision: 3, scopes: ['status', 'cards'], conversationIds });
  expect(mergeWatchInvalidation(cards, { ...notice, scopes: ['cards'] })).toEqual({
    ...notice,
    scopes: ['cards'],
  });
  for (const scopes of [[], ['weather']])
    expect(mergeWatchInvalidation(undefined, { ...notice, scopes })).toMatchObject({
      scopes: WATCH_SCOPES,
      fullRefresh: true,
    });
  const other = { ...cards, subscriptionId: 't' };
  expect(mergeWatchInvalidation(status, other)).toMatchObject({
    scopes: ['cards'],
    fullRefresh: true,
  });
});
