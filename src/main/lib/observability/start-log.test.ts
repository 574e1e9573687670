import { linkSync, mkdirSync, readFileSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { appendUserDataDiagnostic, getDiagnosticLogPaths } from './start-log.ts';

function createPlaces() {
  const places = {
    temporaryDirectory: temporaryDirectory(),
    sharedDirectory: temporaryDirectory(),
  };
  const [own, shared] = getDiagnosticLogPaths(places) as [string, string];
  return { places, own, shared };
}

it('records a step in both places, for the user only', () => {
  const { places, own, shared } = createPlaces();
  appendUserDataDiagnostic('installInfo.get.start', { a: 1 }, places);
  appendUserDataDiagnostic('installInfo.get.complete', {}, places);
  const lines = readFileSync(own, 'utf8').trimEnd().split('\n');
  expect(lines).toHaveLength(2);
  expect(JSON.parse(lines[0]!)).toMatchObject({
    event: 'installInfo.get.start',
    isReady: 'unavailable',
    shellUserDataPath: expect.any(String) as string,
    details: { a: 1 },
  });
  expect(readFileSync(shared, 'utf8')).toBe(readFileSync(own, 'utf8'));
  expect(statSync(shared).mode & 0o777).toBe(0o600);
});

it('writes nothing into a full file, a link or a second name of another file', () => {
  const { places, own, shared } = createPlaces();
  const full = 'x'.repeat(1024 * 1024);
  writeFileSync(own, full);
  const target = path.join(places.sharedDirectory, 'target');
  writeFileSync(target, 'kept');
  symlinkSync(target, shared);
  appendUserDataDiagnostic('a', {}, places);
  expect(readFileSync(own, 'utf8')).toBe(full);
  const other = path.join(places.sharedDirectory, 'other');
  mkdirSync(other);
  const inOther = { ...places, sharedDirectory: other };
  linkSync(target, getDiagnosticLogPaths(inOther)[1]!);
  appendUserDataDiagnostic('a', {}, inOther);
  expect(readFileSync(target, 'utf8')).toBe('kept');
});
