import { act, screen, waitFor } from '@testing-library/react';
import { beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { Emitter } from '#shared/async/emitter.ts';
import { type CampaignBar, campaignBarSchema } from '#shared/home/campaign-bar.ts';
import { testIdentityScope } from '#test/identity.ts';
import CurrentCampaignBar from './campaign-bar.tsx';

beforeEach(() => localStorage.clear());

const open = { label: 'Read more', action: 'open-url', payload: { url: 'https://example.com/' } };
const storageKey = `campaign-bars:${testIdentityScope('ann').identityKey}`;
const later = { label: 'Later', action: 'dismiss-later' };

function createBar(changes: object = {}, actions: object = {}): CampaignBar {
  const content = { en: { title: 'A new model', primaryAction: open, ...actions } };
  return campaignBarSchema.parse({ id: crypto.randomUUID(), content, ...changes });
}

async function show(bar: CampaignBar | null) {
  const changes = new Emitter<CampaignBar | null>();
  const opened: string[] = [];
  const tracked: unknown[] = [];
  onTestFinished(() => void vi.unstubAllGlobals());
  vi.stubGlobal('desktopApi', {
    getCampaignBar: async () => bar,
    onCampaignBarChanged: changes.on,
    openExternal: async (url: string) => void opened.push(url),
  });
  const page = await renderScreen(<CurrentCampaignBar />, {
    'app.trackPageEvent': (event: unknown) => void tracked.push(event),
    'agent.listModels': () => ({}),
    'settings.getModelPreference': () => ({}),
  });
  return { ...page, changes, opened, tracked };
}

const title = () => screen.queryByText('A new model');

it('announces the campaign, opens its page, and follows its changes', async () => {
  const { user, changes, opened } = await show(createBar());
  await user.click(await screen.findByRole('button', { name: 'Read more' }));
  expect(opened).toEqual(['https://example.com/']);
  act(() => changes.emit(null));
  expect(title()).toBeNull();
});

it('reports whether the campaign was seen, followed or closed', async () => {
  const { user, tracked } = await show(createBar({ campaignId: 'spring', trackingTag: 'b' }));
  await user.click(await screen.findByRole('button', { name: 'Read more' }));
  await user.click(screen.getByRole('button', { name: 'Close announcement' }));
  const campaign = { campaign_id: 'spring', tracking_tag: 'b' };
  await waitFor(() =>
    expect(tracked).toEqual([
      { event_type: 'campaign_bar_shown', ...campaign },
      { event_type: 'campaign_bar_clicked', ...campaign },
      { event_type: 'campaign_bar_dismissed', ...campaign },
    ]),
  );
});

it('stays away as long as the user and the campaign want', async () => {
  const bar = createBar({ fatigue: { cooldownHours: 2 } }, { secondaryAction: later });
  const first = await show(bar);
  await first.user.click(await screen.findByRole('button', { name: 'Later' }));
  expect(title()).toBeNull();
  first.unmount();

  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3 * 60 * 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  const second = await show(bar);
  await second.user.click(await screen.findByRole('button', { name: 'Close announcement' }));
  await waitFor(() => expect(title()).toBeNull());
  second.unmount();
  await show(bar);
  expect(title()).toBeNull();
});

it('counts again when it returns after the user has put it off', async () => {
  const bar = createBar(
    { fatigue: { maxImpressions: 1, cooldownHours: 2 } },
    { secondaryAction: later },
  );
  const first = await show(bar);
  await first.user.click(await screen.findByRole('button', { name: 'Later' }));
  first.unmount();
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3 * 60 * 60_000 });
  onTestFinished(() => void vi.useRealTimers());
  const { changes } = await show(bar);
  act(() => changes.emit(bar));
  expect(title()).toBeNull();
});

it('is shown only so often, and only in its time', async () => {
  const bar = createBar({ fatigue: { maxImpressions: 1 } });
  const { changes } = await show(createBar());
  await waitFor(() => expect(title()).not.toBeNull());
  const visit = { id: bar.id, impressions: 1, hiddenUntil: 0, isDismissed: false };
  localStorage.setItem(storageKey, JSON.stringify([visit]));
  const now = Date.now();
  const soon = new Date(now + 300).toISOString();
  act(() => {
    // Another window has shown it.
    window.dispatchEvent(new StorageEvent('storage', { key: storageKey }));
    changes.emit(bar);
  });
  expect(title()).toBeNull();
  act(() => changes.emit(createBar({ endAt: new Date(now - 1000).toISOString() })));
  expect(title()).toBeNull();
  act(() => changes.emit(createBar({ startAt: soon })));
  expect(title()).toBeNull();
  await waitFor(() => expect(title()).not.toBeNull());
});
