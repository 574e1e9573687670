import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { Emitter } from '#shared/async/emitter.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import { followTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createRepositoryGetter, onReferenceKitsChanged } from './repositories.ts';

it('gives each user their own kits, which end with the sign-in', async () => {
  let scope: LocalIdentityScope | undefined = testIdentityScope('first');
  const changed = new Emitter(() => {});
  const signOut = followTestIdentity(() => scope);
  const directory = temporaryDirectory();
  const getRepository = createRepositoryGetter(
    { getLocalIdentityStatus: () => ({ scope }), onLocalIdentityStatusChanged: changed.on },
    (owner) => path.join(directory, owner?.activationId ?? ''),
  );
  const signIn = (next: LocalIdentityScope | undefined): void => {
    scope = next;
    changed.emit();
  };
  const first = scope;
  const repository = getRepository(first);
  expect(getRepository(first)).toBe(repository);
  const owners: unknown[] = [];
  const stopListening = onReferenceKitsChanged((owner) => owners.push(owner));
  await repository.withPublication(async (root) => {
    mkdirSync(root, { recursive: true });
    writeFileSync(path.join(root, 'kit'), '');
  });
  stopListening();
  expect(owners).toEqual([first]);

  signIn(testIdentityScope('second'));
  await expect(repository.scan()).rejects.toThrow('IDENTITY_SCOPE_STALE');
  signIn(first);
  const renewed = getRepository(first);
  expect(renewed).not.toBe(repository);
  expect((await renewed.scan()).entries).toEqual([{ name: 'kit', marketId: null }]);
  signOut();
});
