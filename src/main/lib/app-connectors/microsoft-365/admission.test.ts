import { expect, it } from 'vitest';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import { MicrosoftAdmissionClient, microsoftMailDomain } from './admission.ts';

it.each([
  ['ann@Example.COM', 'example.com'],
  ['ann@bücher.example', 'xn--bcher-kva.example'],
])('finds the domain of %s', (email, domain) => {
  expect(microsoftMailDomain(email)).toBe(domain);
});

it.each([
  'ann@localhost',
  'ann@a.example@b.example',
  '@example.com',
  `${'a'.repeat(65)}@example.com`,
  'ann b@example.com',
])('refuses %s', (email) => {
  expect(() => microsoftMailDomain(email)).toThrow('MICROSOFT_EMAIL_UNAVAILABLE');
});

it('waits as long as the service asks for, and at least a second', async () => {
  let now = 0;
  let requests = 0;
  const headers = new Headers({ 'retry-after': '5' });
  const client = new MicrosoftAdmissionClient({
    hub: {
      async requestAt() {
        requests += 1;
        if (requests === 1) throw new ApiHttpError({ status: 429, data: {}, headers });
        return requests === 2 ? { allowed: true } : { allowed: 'yes' };
      },
    },
    captureIdentity: () => () => {},
    now: () => now,
  });
  const check = () => client.check('ann@example.com', new AbortController().signal);
  await expect(check()).rejects.toThrow('429');
  now = 4999;
  await expect(check()).rejects.toThrow('M365_ADMISSION_RATE_LIMITED');
  now = 5000;
  expect(await check()).toEqual({ allowed: true });
  await expect(check()).rejects.toThrow('M365_ADMISSION_UNAVAILABLE');
});
