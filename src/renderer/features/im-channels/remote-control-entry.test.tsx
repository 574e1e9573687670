import { expect, it, vi } from 'vitest';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { renderScreen } from '#renderer/test/render-page.tsx';
import { defaultFeatureFlags } from '#shared/feature-flags.ts';
import { IM_ENTRY_PLATFORMS } from '#shared/im-channels/hidden-platforms.ts';
import { RemoteControlEntry } from './remote-control-entry.ts';

const unavailable = 'Remote control is unavailable';

it.each([
  ['the chat apps', {}, '/settings'],
  ['nothing without a chat app', { hidden: IM_ENTRY_PLATFORMS }, unavailable],
  ['nothing that the profile hides', { hiddenIds: ['imChannel'] }, unavailable],
  ['the phone', { hidden: IM_ENTRY_PLATFORMS, mobileVisible: true }, 'phone'],
])('remote control leads to %s', async (_name, options, expected) => {
  const {
    hidden = [],
    hiddenIds = [],
    mobileVisible = false,
  } = options as {
    hidden?: string[];
    hiddenIds?: string[];
    mobileVisible?: boolean;
  };
  const opened: string[] = [];
  vi.spyOn(mainNavigation, 'navigate').mockImplementation(({ type }) => {
    opened.push(`/${type}`);
    return true;
  });
  const end = commandRegistry.register(RENDERER_COMMANDS.MOBILE_REMOTE_OPEN, () => {
    opened.push('phone');
  });
  await renderScreen(<RemoteControlEntry />, {
    'industryEditions.getWindowLayout': () => ({ hiddenIds, order: [] }),
    'settings.getFeatureFlags': () => ({ ...defaultFeatureFlags, mobileVisible }),
    'channels.getHiddenChannels': () => hidden,
  });
  await commandRegistry
    .execute(RENDERER_COMMANDS.OPEN_REMOTE_CONTROL)
    .catch((error: Error) => opened.push(error.message));
  expect(opened).toEqual([expected]);
  end();
  vi.restoreAllMocks();
});
