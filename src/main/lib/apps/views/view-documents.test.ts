import { describe, expect, test } from 'vitest';
import { renderCsp } from '../packages/manifest/view-security.ts';
import {
  type AppViewResource,
  handleAppViewRequest,
  injectAppTrackingIdentity,
  resolveZrvSsoViewDeclaration,
} from './view-documents.ts';

const proof = 'a'.repeat(64);
const policy = renderCsp({}, [], "'self'");
const html = (text: string | Buffer, mimeType = 'text/html'): AppViewResource => ({
  content: Buffer.from(text),
  mimeType,
  contentSecurityPolicy: policy,
  trackingIdentityProof: proof,
});

describe('the files of views', () => {
  const files: Record<string, AppViewResource> = {
    'index.html': html(
      '<!-- Licence --><!doctype html>\n<html lang="en"><head><title>',
      'Text/HTML ; charset=utf-8',
    ),
    'other.html': html('<p>'),
    'broken/index.html': html(Buffer.from([0xff])),
  };
  const get = (address: string, method = 'GET') =>
    handleAppViewRequest(new Request(address, { method }), {
      async readViewResource({ viewId, resourcePath }) {
        if (viewId === 'fails') throw new Error('Secret path');
        return viewId === 'broken' ? files['broken/index.html'] : files[resourcePath];
      },
    });

  test.each([
    ['GET', 'nkapp://app/list/index.html', 200],
    ['HEAD', 'nkapp://app/list/index.html', 200],
    ['POST', 'nkapp://app/list/index.html', 405],
    ['GET', 'nkapp://app/list', 400],
    ['GET', 'nkapp://app/list/a%2Fb', 400],
    ['GET', 'nkapp://app/list/index.html?nk_revision=1&nk_revision=2', 400],
    ['GET', 'nkapp://app/list/missing.js', 404],
    ['GET', 'nkapp://app/fails/index.html', 404],
    ['GET', 'nkapp://app/broken/index.html', 404],
  ])('%s %s gives %i', async (method, address, status) => {
    const response = await get(address, method);
    expect(response.status).toBe(status);
    expect(response.headers.get('cache-control')).toBe('no-store');
    expect(response.headers.get('allow')).toBe(status === 405 ? 'GET, HEAD' : null);
    expect(response.headers.get('content-security-policy')).toBe(status === 200 ? policy : null);
    const hasBody = method === 'GET' && status === 200;
    expect((await response.text()).length > 0).toBe(hasBody);
  });

  test('only the main document gets the scripts of the host', async () => {
    const main = await (await get('nkapp://app/list/index.html')).text();
    expect(main).toMatch(
      /<head><script data-nuvikwork-window-open-compat>[^]*<meta name="nkapp-tracking-identity"[^>]*><title>$/,
    );
    expect(await (await get('nkapp://app/list/other.html')).text()).toBe('<p>');
  });

  test.each([
    ['\uFEFF <p>', '\uFEFF ', '<p>'],
    ['<!doctype html><html a="1>2"><body>', '<!doctype html><html a="1>2">', '<body>'],
    ['<header>', '', '<header>'],
  ])('the tracking identity is the first content of %j', (document, before, after) => {
    const meta = `<meta name="nkapp-tracking-identity" content="${proof}">`;
    expect(injectAppTrackingIdentity(document, proof)).toBe(before + meta + after);
    expect(injectAppTrackingIdentity(document, proof.toUpperCase())).toBe(document);
  });

  test('only trusted views are signed in, at origins that their policy allows', () => {
    const [origin] = ['https://a.example'];
    const torvane = { zrvSso: [origin] };
    const security = { csp: { connectDomains: [origin!] } };
    const view = { viewId: 'list', sdkProfile: 'first-party', torvane, security } as const;
    expect(resolveZrvSsoViewDeclaration({ ...view, torvane: undefined })).toEqual([]);
    expect(resolveZrvSsoViewDeclaration(view)).toEqual([origin]);
    const refused = [
      [{ ...view, sdkProfile: 'public' }, 'ROUTE_FORBIDDEN'],
      [{ ...view, security: undefined }, 'INVALID_DEFINITION'],
    ] as const;
    for (const [declaration, code] of refused) {
      expect(() => resolveZrvSsoViewDeclaration(declaration)).toThrow(
        expect.objectContaining({ code }) as Error,
      );
    }
  });
});
