import { expect, it } from 'vitest';
import { readStaleContextDiagnostic } from './stale-context.ts';

const ownerHash = 'a'.repeat(64);

function staleError(diagnostic: object, wrappers = 0): Error {
  const error = Object.assign(new Error('Stale'), {
    details: { code: 'STALE_CONTEXT', diagnostic },
  });
  let outer: Error = error;
  for (let level = 0; level < wrappers; level++) outer = new Error('Outer', { cause: outer });
  return outer;
}

it.each([
  ['known fields only', staleError({ ownerHash, note: 'private' }), { ownerHash }],
  [
    'a reason on the list',
    staleError({ guardReason: 'runtime_changed' }),
    { guardReason: 'runtime_changed' },
  ],
  ['no other reason', staleError({ guardReason: 'C:\\Users\\ann' }), undefined],
  ['no hash in another form', staleError({ ownerHash: ownerHash.toUpperCase() }), undefined],
  ['the eighth level', staleError({ ownerHash }, 7), { ownerHash }],
  ['nothing below that', staleError({ ownerHash }, 8), undefined],
])('lets through %s', (_what, error, diagnostic) => {
  expect(readStaleContextDiagnostic(error)).toEqual(diagnostic);
});

it('ends where the causes go in a circle', () => {
  const error = new Error('Circle');
  error.cause = error;
  expect(readStaleContextDiagnostic(error)).toBeUndefined();
});
