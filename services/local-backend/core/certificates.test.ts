import { X509Certificate } from 'node:crypto';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryDirectory } from '#test/temporary.ts';
import { loadCertificates } from './certificates.ts';

test('certificates that were made under a wrong date are replaced, and sound ones are kept', async () => {
  const folder = temporaryDirectory();
  const now = Date.now();
  onTestFinished(() => void vi.useRealTimers());
  vi.useFakeTimers({ toFake: ['Date'], now: now + 365 * 24 * 60 * 60_000 });
  await loadCertificates(folder, ['a.test']);
  vi.setSystemTime(now);
  const made = await loadCertificates(folder, ['a.test']);
  expect(Date.parse(new X509Certificate(made.certificate).validFrom)).toBeLessThan(now);
  expect(await loadCertificates(folder, ['a.test'])).toEqual(made);
});
