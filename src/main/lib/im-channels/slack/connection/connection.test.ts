import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { startChannel, type StartedChannel } from '../../test/start-channel.ts';
import { openFakeSlackChannel } from '../test/fake-slack-channel.ts';

let fake: Awaited<ReturnType<typeof openFakeSlackChannel>>;
let slack: typeof fake.slack;
let channel: StartedChannel;
beforeEach(async () => {
  fake = await openFakeSlackChannel();
  slack = fake.slack;
  channel = await startChannel(fake.plugin, fake.config);
});
afterEach(async () => {
  await channel.stop();
  await fake.close();
});

it('shows the home page, and follows Slack to a new connection', async () => {
  await slack.openHome('ann');
  await vi.waitFor(() =>
    expect(
      JSON.stringify(slack.calls.find(({ method }) => method === 'views.publish')?.body),
    ).toContain('connected to *Office*'),
  );
  const opened = () =>
    slack.calls.filter(({ method }) => method === 'apps.connections.open').length;
  expect(opened()).toBe(1);
  slack.events.refresh();
  await vi.waitFor(() => expect([opened(), slack.connections]).toEqual([2, 2]));
  // Slack closes the old connection later.
  slack.events.cut(1);
  await vi.waitFor(() => expect(slack.connections).toBe(1));
  expect(channel.statuses.at(-1)).toBe('connected');
  await slack.say('ann', 'still there?');
  await vi.waitFor(() => expect(channel.received).toHaveLength(1));
});

it('reports a connection that never came about, and gives it up when it is stopped', async () => {
  // Slack's client goes on trying until the token is refused.
  slack.events.createAddress = () => 'ws://127.0.0.1:1';
  const stopping = new AbortController();
  const { signal } = stopping;
  const starting = fake.plugin.lifecycle.start({ ...channel.context, signal });
  await vi.waitFor(() =>
    expect(slack.calls.filter(({ method }) => method === 'apps.connections.open')).toHaveLength(2),
  );
  slack.refuse('apps.connections.open', 'invalid_auth');
  await vi.waitFor(() => expect(channel.statuses.at(-1)).toMatch(/^failed: .*invalid_auth/), 5000);
  stopping.abort();
  await (await starting).stop('test');
});

it('asks the user for a new token when Slack refuses the old one', async () => {
  slack.refuse('apps.connections.open', 'token_revoked');
  slack.cut();
  await vi.waitFor(() => expect(channel.statuses.at(-1)).toMatch(/^failed: .*token_revoked/), 5000);
});
