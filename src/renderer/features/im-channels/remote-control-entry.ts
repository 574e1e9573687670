import { useEffect } from 'react';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import type { PageSession } from '#renderer/platform/identity/page-session.ts';
import { commandRegistry, RENDERER_COMMANDS } from '#renderer/platform/workbench/commands.ts';
import { mainNavigation } from '#renderer/platform/workbench/main-navigation.ts';
import { CodedError } from '#shared/errors.ts';
import { IM_ENTRY_PLATFORMS } from '#shared/im-channels/hidden-platforms.ts';

/** Answers the command that leads the user to the ways of reaching the agent from elsewhere. */
export function RemoteControlEntry(): null {
  const session = usePageSession();
  useEffect(
    () =>
      commandRegistry.register(RENDERER_COMMANDS.OPEN_REMOTE_CONTROL, (isCurrent?: () => boolean) =>
        openRemoteControl(session, isCurrent),
      ),
    [session],
  );
  return null;
}

async function openRemoteControl(
  { rpc }: PageSession,
  isCurrent: () => boolean = () => true,
): Promise<void> {
  const { hiddenIds } = await rpc.industryEditions.getWindowLayout.query();
  if (hiddenIds.includes('imChannel')) throw unavailable();
  const { mobileVisible } = await rpc.settings.getFeatureFlags.query();
  if (mobileVisible) {
    await commandRegistry.execute(RENDERER_COMMANDS.MOBILE_REMOTE_OPEN, isCurrent);
    return;
  }
  const hidden = await rpc.channels.getHiddenChannels.query();
  if (IM_ENTRY_PLATFORMS.every((id) => hidden.includes(id))) throw unavailable();
  mainNavigation.navigate({ type: 'settings', page: 'im-channels' }, { isCurrent });
}

function unavailable(): CodedError {
  return new CodedError('REMOTE_CONTROL_UNAVAILABLE', {
    message: 'Remote control is unavailable',
  });
}
