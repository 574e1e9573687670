import { expect, it } from 'vitest';
import { findPageMentionTarget } from '#shared/artifact-space/page-mentions.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { tambloOrigins } from '#shared/profile/origins.ts';
import {
  decodeHtmlEntities,
  extractFaviconCandidates,
  extractJsonLdImage,
  parseMetaTagsToMap,
} from './html-readers.ts';
import { LinkPreviews } from './link-previews.ts';
import { InvalidPageMentionMetadataError, PageMentionApiClient } from './page-mention-client.ts';
import { PageMentions } from './page-mentions.ts';
import { isSafeHttpUrlForFetch } from './safe-fetch.ts';

it('accepts only public hosts', () => {
  const hosts = [
    '169.254.169.254',
    '[fd00::1]',
    '[::ffff:127.0.0.1]',
    '100.100.1.1',
    'printer.localhost',
    '0x7f.1',
    'a:b@a.test',
    '100.128.0.1',
    '172.32.0.1',
  ];
  expect(hosts.filter((host) => isSafeHttpUrlForFetch(`http://${host}/`))).toEqual([
    '100.128.0.1',
    '172.32.0.1',
  ]);
});

it('reads the head of a page', () => {
  const html = `<META property='OG:Title' content="A > B &amp;lt;"><meta property="og:title" content="Second">
    <meta name="size" content=large/><link rel="apple-touch-icon" href="/touch"><link rel="stylesheet" href="/css">
    <link rel="shortcut icon" sizes="16x16" href="/small"><script type='application/ld+json'>broken</script>
    <script type="application/ld+json">{"@graph":[{},{"image":[{"url":" /a.png "}]}]}</script>`;
  expect(Object.fromEntries(parseMetaTagsToMap(html))).toEqual({
    'og:title': 'A > B &lt;',
    size: 'large',
  });
  expect(extractFaviconCandidates(html)).toEqual(['/small', '/touch']);
  expect(extractJsonLdImage(html)).toBe('/a.png');
  expect(decodeHtmlEntities('&#x1F600;&#39;&#9999999;')).toBe("😀'&#9999999;");
});

it('never follows a redirect to a private address, and remembers a missing icon', async () => {
  const asked: string[] = [];
  const previews = new LinkPreviews({
    getFaviconService: () => 'https://icons.test',
    async fetch(url) {
      asked.push(url as string);
      return Response.redirect('http://192.168.0.1/icon.png');
    },
  });
  expect(await previews.fetchGoogleFaviconUrl('https://a.test/one')).toEqual({ iconUrl: null });
  await previews.fetchGoogleFaviconUrl('https://a.test/two');
  expect(asked).toEqual(['https://icons.test/s2/favicons?domain=a.test&sz=32']);
});

it('accepts page metadata only for the mentioned address, and drops unsafe icons', async () => {
  const ask = (answer: object) =>
    new PageMentionApiClient({
      validateTarget: () => true,
      createSession: () => ({
        request: async () => ({
          status: 200,
          headers: new Headers(),
          requestId: undefined,
          data: {
            name: ' Plan ',
            resource_type: 'doc',
            target_url: 'https://DOCS.test:443/1',
            ...answer,
          },
        }),
      }),
    }).requestMetadata(
      { appId: 'docs', href: 'https://docs.test/1' },
      { apiBase: 'http://api.test/v1', assertCurrent: () => {}, run: (work) => work() },
    );
  expect((await ask({ icon: '/page-mentions/icons/a' })).iconUrl).toBe(
    'http://api.test/page-mentions/icons/a',
  );
  for (const icon of ['/other/a', 'https://user@a.test/a'])
    expect(await ask({ icon })).toEqual({ title: 'Plan', resourceType: 'doc' });
  await expect(ask({ target_url: 'https://docs.test/2' })).rejects.toThrow(
    InvalidPageMentionMetadataError,
  );
});

it('describes a mentioned page once for each identity, and only while the feature is on', async () => {
  expect(findPageMentionTarget(`${tambloOrigins.docs}.other.test/1`)).toBeUndefined();
  const target = findPageMentionTarget(`${tambloOrigins.docs}/1`)!;
  const switched = new Emitter();
  const state = { isOn: true, key: 'first', requests: 0 };
  const mentions = new PageMentions({
    client: {
      requestMetadata: async () => ({ title: `Plan ${++state.requests}`, resourceType: 'doc' }),
    },
    gate: { get: () => state.isOn, onChange: switched.on },
    capture: () => ({ key: state.key, apiBase: '', assertCurrent() {}, run: (work) => work() }),
  });
  const read = async (stream = mentions.observe(target)) => (await stream.next()).value;
  const stream = mentions.observe(target);
  expect([await read(stream), await read()]).toMatchObject([
    { title: 'Plan 1' },
    { title: 'Plan 1' },
  ]);
  state.key = 'second';
  expect(await read()).toMatchObject({ title: 'Plan 2' });
  state.isOn = false;
  switched.emit();
  expect(await read(stream)).toBeNull();
});
