import { expect, test } from 'vitest';
import { ApiHttpError } from '#main/auth/api/api-http-error.ts';
import {
  SsoTicketTransportError,
  SsoTicketUnavailableError,
} from '#main/lib/extensions/organization/organization-api-client.ts';
import { readInitialHostContext } from '#shared/embedded-apps/initial-host-context.ts';
import type { StandardWebManifest } from '#shared/standard-web/manifest.ts';
import {
  hasStandardWebNavigationCredential,
  toPublicStandardWebUrl,
} from '#shared/standard-web/navigation-credential.ts';
import {
  classifyStandardWebOpeningFailure,
  httpDiagnostic,
  isZrvAutoLoginUnavailable,
  StandardWebAutoLoginUnavailableError,
  StandardWebTambloAutoLoginError,
  StandardWebTambloLoginUrlError,
  StandardWebTargetInvalidError,
} from './opening-failures.ts';
import {
  buildFeltoTargetUrl,
  normalizeNavigationEnvironment,
  prepareStandardWebTargetUrl,
} from './target-url.ts';

const environment = normalizeNavigationEnvironment({ theme: 'dark', timeZone: 'Asia/Tokyo' }, 'zh');

test('a target gets its parameters once, and hints that no server sees', () => {
  const target = prepareStandardWebTargetUrl(
    'https://a.example/p?x=1&t=old&t=older#top',
    environment,
    {
      t: 'a b',
      absent: undefined,
    },
  );
  expect(target).toMatch(/^https:\/\/a\.example\/p\?x=1&t=a\+b#top&nuvikwork-host-context=/);
  expect(readInitialHostContext(target)).toEqual({
    theme: 'dark',
    locale: 'zh',
    platform: 'desktop',
    timeZone: 'Asia/Tokyo',
  });
  expect(toPublicStandardWebUrl(target)).toBe('https://a.example/p?x=1&t=a+b#top');
});

test('a Felto page opens only where its manifest leads', () => {
  const manifest: StandardWebManifest = {
    appId: 'business-felto',
    allowedOrigins: ['https://www.felto.test'],
    urlPatterns: ['https://www.felto.test/**'],
    open: { type: 'guest' },
  };
  const build = (url: string, change: Partial<StandardWebManifest> = {}, appId = manifest.appId) =>
    buildFeltoTargetUrl(url, environment, { ...manifest, ...change }, () => ({ appId }));
  expect(build('https://www.felto.test/a')).toContain('https://www.felto.test/a#');
  expect(() => build('https://www.felto.test/a', { open: { type: 'external' } })).toThrow(
    'Invalid',
  );
  expect(() => build('https://www.felto.test/a\\b')).toThrow('Invalid');
  expect(() => build('https://other.test/a')).toThrow('Invalid');
  expect(() => build('https://www.felto.test/a', {}, 'business-velkra')).toThrow('Invalid');
});

test.each([
  ['https://a.example/?access_token=1', true],
  ['https://a.example/?auth_code=1', true],
  ['https://a.example/?sig=1', true],
  ['https://a.example/#/page?ticket=1', true],
  ['https://a.example/#%', true],
  ['https://a.example/?error_code=1&country-code=2', false],
  ['https://a.example/?signal=1&barcode=2', false],
  ['https://a.example/#token', false],
])('%s carries a credential: %s', (url, expected) => {
  expect(hasStandardWebNavigationCredential(url)).toBe(expected);
  expect(toPublicStandardWebUrl(url) === url).toBe(!expected);
});

function refusal(status: number, data: unknown = {}): StandardWebTambloAutoLoginError {
  const headers = new Headers({ 'x-request-id': 'r-1' });
  const cause = new ApiHttpError({ status, data, headers } as ConstructorParameters<
    typeof ApiHttpError
  >[0]);
  return new StandardWebTambloAutoLoginError(status, cause);
}

test.each([
  [new StandardWebTargetInvalidError(''), 'target-invalid'],
  [new StandardWebAutoLoginUnavailableError(''), 'auto-login'],
  [new StandardWebTambloLoginUrlError(''), 'auto-login'],
  [refusal(401), undefined],
  [refusal(403), 'forbidden'],
  [refusal(422), 'invalid'],
  [refusal(500), 'failed'],
  [new StandardWebTambloAutoLoginError(403, undefined, 'invalid'), 'invalid'],
  [new Error('anything else'), undefined],
])('%o is shown as %s', (error, expected) => {
  expect(classifyStandardWebOpeningFailure(error)).toBe(expected);
});

test('only harmless facts of a failed request are kept', () => {
  const secret = { code: 'business_page_forbidden', token: 'secret' };
  expect(httpDiagnostic(refusal(403, secret))).toEqual({
    status: 403,
    code: 'business_page_forbidden',
    requestId: 'r-1',
  });
  expect(httpDiagnostic(refusal(403, { code: 'secret' }))).toEqual({
    status: 403,
    requestId: 'r-1',
  });
  expect(httpDiagnostic(new Error('secret'))).toEqual({});
});

test('missing tickets differ from refused ones', () => {
  expect(isZrvAutoLoginUnavailable(new SsoTicketTransportError('timeout'))).toBe(true);
  const codes = ['connector_short_token_failed', 'account_locked'];
  const refused = codes.map((code) => new SsoTicketUnavailableError('zrv', code));
  expect(refused.map(isZrvAutoLoginUnavailable)).toEqual([true, false]);
});
