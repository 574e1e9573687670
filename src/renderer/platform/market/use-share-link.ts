import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { showExtensionFailure } from './extension-failures.ts';

interface SharedLink {
  shareUrl: string;
  expiresAt: string | null;
}

/** Creates a link to a copy of a skill or plugin, and holds it while its dialog is open. */
export function useShareLink(create: () => Promise<SharedLink>) {
  const [link, setLink] = useState<SharedLink>();
  const share = useMutation({
    meta: { showsFailure: true },
    mutationFn: create,
    onSuccess: setLink,
    onError: (error) => showExtensionFailure(error, 'extensions.refused.unavailable'),
  });
  return {
    link,
    isSharing: share.isPending,
    share: () => share.mutate(),
    close: () => setLink(undefined),
  };
}
