import { existsSync } from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { Lease } from '#main/lib/system/lease.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import {
  type LocalIdentitySnapshot,
  LocalIdentityService,
} from '../local-identity/local-identity-service.ts';
import { installLocalIdentitySource, termOfIdentity } from './scope.ts';

it('ends with its identity, but lasts through a pause', async () => {
  const snapshot: LocalIdentitySnapshot = {
    identityKey: 'ann',
    identityVersion: 1,
    validUntil: Date.now() + 60_000,
    calibrated: true,
    credentialsValid: true,
    access: 'allowed',
  };
  const identity = new LocalIdentityService(() => snapshot);
  onTestFinished(installLocalIdentitySource(identity));
  identity.update();
  const lease = new Lease(termOfIdentity(identity.requireScope()));
  const file = path.join(temporaryDirectory(), 'folder', 'note');
  const write = () => lease.writeFile(file, '');

  snapshot.credentialsValid = false;
  identity.update();
  expect(lease.signal.aborted).toBe(false);
  await expect(write()).rejects.toThrow('IDENTITY_AUTHORIZATION_PAUSED');
  snapshot.credentialsValid = true;
  identity.update();
  await write();
  lease.removeFile(file);

  const refused = [write(), lease.wait(Promise.resolve('for Ann'))].map((work) =>
    expect(work).rejects.toThrow('IDENTITY_SCOPE_STALE'),
  );
  snapshot.identityKey = 'bob';
  identity.update();
  expect(lease.signal.aborted).toBe(true);
  await Promise.all(refused);
  expect(existsSync(file)).toBe(false);
});
