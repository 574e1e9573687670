import type { QueryClient } from '@tanstack/react-query';
import { getDefaultStore } from 'jotai';
import * as z from 'zod/mini';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { createPageLogger } from '#renderer/platform/logging/page-logger.ts';
import type { RpcApi } from '#renderer/platform/rpc/rpc-api.ts';
import { soundNotificationsEnabledAtom } from '#renderer/platform/tasks/sound-notifications.ts';
import { fontStyleAtom, fontStyleSchema } from '#renderer/platform/theme/font-style.ts';
import { themeChoiceAtom, themeChoiceSchema } from '#renderer/platform/theme/theme.ts';
import type { PagePreferenceUpdate } from '#shared/app-connectors/self-control.ts';

const log = createPageLogger('SelfControl');

/** Applies a preference that an agent has changed at the user's request. */
export function applyPreference(
  { key, value }: PagePreferenceUpdate,
  { desktopPresence }: Pick<RpcApi, 'desktopPresence'>,
  queryClient: Pick<QueryClient, 'invalidateQueries'>,
): void {
  const store = getDefaultStore();
  switch (key) {
    case 'themeBrightness':
      store.set(themeChoiceAtom, themeChoiceSchema.parse(value));
      return;
    case 'fontStyle':
      store.set(fontStyleAtom, fontStyleSchema.parse(value));
      return;
    case 'soundNotificationsEnabled':
      store.set(soundNotificationsEnabledAtom, z.boolean().parse(value));
      return;
    case 'desktopNotificationsEnabled':
      desktopPresence.setNotificationsEnabled
        .mutate({ isEnabled: z.boolean().parse(value) })
        .then(() =>
          queryClient.invalidateQueries(desktopPresence.areNotificationsEnabled.queryFilter()),
        )
        .catch(showErrorToast);
      return;
    default:
      log.warn('Unknown preference key from Connector', { key });
  }
}
