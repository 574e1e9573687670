import { expect, test } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { productionLogin } from '#shared/profile/manifest/browser-login-deployments.ts';
import {
  captureCollaborationBrontelGuard,
  captureOperationRecorder,
  outcomeForError,
} from './operation-metrics.ts';
import { createCollaborationProtocolLogger } from './protocol-logger.ts';

test('records of the protocol have a level and quote nobody', () => {
  const lines: unknown[] = [];
  const reported: string[] = [];
  const log = createCollaborationProtocolLogger('Test', (event) => reported.push(event), {
    ...silentLogger,
    info: (...line) => void lines.push(['info', ...line]),
    warn: (...line) => void lines.push(['warn', ...line]),
  });
  const watchHash = 'a'.repeat(32);
  log.record('channel.opened', { repairs: 2, text: 'Dear Ann, …', watchHash, otherHash: 'Ann 7' });
  log.record('channel.repair.failed');
  log.record('answer', { upstreamStatus: 409 });
  log.record('send', { executionUncertain: true });
  expect(lines).toEqual([
    ['info', 'channel.opened', { repairs: 2, watchHash }],
    ['warn', 'channel.repair.failed', {}],
    ['warn', 'answer', { upstreamStatus: 409 }],
    ['warn', 'send', { executionUncertain: true }],
  ]);
  expect(reported).toHaveLength(4);
  const broken = createCollaborationProtocolLogger('Test', () => {
    throw new Error('no disk');
  });
  expect(() => broken.record('x')).not.toThrow();
});

test.each([
  ['unconfirmed', { code: 'RESULT_UNKNOWN' }],
  ['unconfirmed', { details: { executionUncertain: true } }],
  ['unconfirmed', { cause: { trpcDetails: { executionUncertain: 'true' } } }],
  ['failure', { details: {}, cause: { trpcDetails: { code: 'RESULT_UNKNOWN' } } }],
  ['failure', new Error('no')],
  ['failure', undefined],
])('an operation counts as %s after %j', (outcome, error) => {
  expect(outcomeForError(error)).toBe(outcome);
});

test('figures belong to the deployment that the user has signed in to', () => {
  const api = 'https://api.test';
  const business = {
    ...productionLogin,
    strategy: 'native-oauth-iam-business' as const,
    businessApiOrigin: api,
  };
  const capture = (
    deployment: Parameters<typeof captureCollaborationBrontelGuard>[1],
    authRealm = 'standard',
  ) =>
    captureCollaborationBrontelGuard(
      {
        getAuthRuntimeContextSnapshot: () => ({ authRealm, sessionOrigin: api }) as never,
        captureAuthOperationIdentity: () => () => true,
      },
      deployment,
    )?.();
  expect(capture({ services: { apiBaseUrl: api }, login: undefined })).toBe(true);
  expect(capture({ services: {}, login: business })).toBe(true);
  expect(
    capture({ services: { apiBaseUrl: api }, login: undefined }, 'premiumIam'),
  ).toBeUndefined();
  expect(
    capture({ services: { apiBaseUrl: 'https://other.test' }, login: business }),
  ).toBeUndefined();
  expect(capture({ services: {}, login: productionLogin })).toBeUndefined();
  // Nobody collects metrics here.
  expect(captureOperationRecorder('message_send')).toBeUndefined();
});
