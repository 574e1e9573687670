import { expect, it } from 'vitest';
import { LocalIdentityService, type LocalIdentitySnapshot } from './local-identity-service.ts';

function startService() {
  const ann: LocalIdentitySnapshot = {
    identityKey: 'ann',
    identityVersion: 0,
    validUntil: Date.now() + 60_000,
    calibrated: true,
    credentialsValid: true,
    access: 'allowed',
  };
  let snapshot: LocalIdentitySnapshot | undefined = ann;
  const service = new LocalIdentityService(() => snapshot);
  const changes: string[] = [];
  service.onStatusChanged((change) => void changes.push(change));
  service.update();
  const become = (next: Partial<LocalIdentitySnapshot> | undefined): void => {
    snapshot = next && { ...ann, ...next };
    service.update();
  };
  return { service, changes, become };
}

it('throws the error code of each inactive state', () => {
  const { service, become } = startService();
  const scope = service.requireScope();
  become({ identityKey: null });
  expect(() => service.requireScope()).toThrow('IDENTITY_AUTHORIZATION_PAUSED');
  become({ access: 'denied' });
  expect(() => service.requireScope()).toThrow('IDENTITY_ACCESS_DENIED');
  become({ calibrated: false });
  expect(() => service.requireScope()).toThrow('IDENTITY_UNVERIFIED');
  become(undefined);
  expect(() => service.requireScope()).toThrow('IDENTITY_REQUIRED');
  become({});
  expect(service.requireScope().activationId).not.toBe(scope.activationId);
  service.requireRestart('the data has moved');
  expect(() => service.assertRestartNotRequired()).toThrow('IDENTITY_RESTART_REQUIRED');
});

it('resumes the same scope after an abandoned identity switch', () => {
  const { service, changes } = startService();
  const scope = service.requireScope();
  const holds = service.captureTransitionGuard();
  const ticket = service.beginTransition('identity-switch');
  expect(service.getStatus()).toMatchObject({ state: 'switching', pausedScope: scope });
  expect(service.captureTransitionGuard()).toBeNull();
  service.finishTransition(ticket);
  expect(service.requireScope()).toBe(scope);
  expect(holds?.()).toBe(false);
  expect(changes).toEqual(['invalidated', 'invalidated', 'authorization-continuation']);
});

it('authorises a migration only while the identity is held for it', () => {
  const { service } = startService();
  expect(() => service.requireMigrationAuthorization()).toThrow(
    'IDENTITY_MIGRATION_BARRIER_REQUIRED',
  );
  const release = service.holdForMigration('ann');
  expect(() => service.requireScope()).toThrow('IDENTITY_MIGRATION_PENDING');
  const { authorizationId } = service.requireMigrationAuthorization();
  const ticket = service.beginMigrationPublication();
  expect(() => service.beginMigrationPublication()).toThrow('IDENTITY_SWITCHING');
  expect(service.requireMigrationAuthorization().authorizationId).not.toBe(authorizationId);
  service.finishTransition(ticket);
  release();
  expect(service.requireScope().identityKey).toBe('ann');
});
