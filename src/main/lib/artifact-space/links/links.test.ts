import { expect, it } from 'vitest';
import { findPageMentionTarget } from '#shared/artifact-space/page-mentions.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { tambloOrigins } from '#shared/profile/origins.ts';
import { InvalidPageMentionMetadataError, PageMentionApiClient } from './page-mention-client.ts';
import { PageMentions } from './page-mentions.ts';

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
