import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { type ClassificationSnapshot, readCloudClassification } from './cloud-classification.ts';
import { sensitiveCard } from './sensitive-card.ts';

test('while the service is away, its last answer holds for some minutes', async () => {
  const holder: { snapshot?: ClassificationSnapshot } = {};
  let time = 0;
  let answer: () => Set<string> = () => new Set(['a']);
  const read = (key = 'account') =>
    readCloudClassification({
      read: async () => answer(),
      key,
      holder,
      now: () => time,
      log: silentLogger,
    });
  expect(await read()).toEqual({ ids: new Set(['a']), fresh: true });
  const fail = (message: string) => () => {
    throw new Error(message);
  };
  answer = fail('offline');
  time += 60_000;
  expect(await read()).toEqual({ ids: new Set(['a']), fresh: false });
  expect(await read('another')).toEqual({ ids: new Set(), fresh: false });
  time += 3_600_000;
  expect(await read()).toEqual({ ids: new Set(), fresh: false });
  answer = fail('IDENTITY_CHANGED');
  await expect(read()).rejects.toMatchObject({ reason: 'RUNTIME_NOT_READY' });
  expect(holder.snapshot).toBeUndefined();
});

test('a card about secrets leaves out what another device would not understand', () => {
  const redact = {
    clean: (text: string) => text.toUpperCase(),
    workspaceRoot: '',
    workspaceId: '',
  };
  const card = {
    maskedPreview: 'k…y',
    count: '2',
    decision: 'later',
    source: 'message',
    messageId: 1,
  };
  expect(sensitiveCard(card, { redact })).toEqual({
    maskedPreview: 'K…Y',
    count: 0,
    source: 'message',
  });
  expect(sensitiveCard({ decision: 'plain' }, { redact })).toMatchObject({ decision: 'plain' });
});
