import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import { applyPreference } from './apply-preference.ts';

/** Applies the preferences that agents change. */
export function PreferenceUpdates() {
  const session = usePageSession();
  const queryClient = useQueryClient();
  useEffect(
    () =>
      getDesktopApi().onDevizOvevConnectorUpdatePreference?.((update) => {
        if (session.isCurrent()) applyPreference(update, session.rpc, queryClient);
      }),
    [session, queryClient],
  );
  return null;
}
