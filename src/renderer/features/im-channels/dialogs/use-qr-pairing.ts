import { useState } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useQrFlow } from '../qr/use-qr-flow.ts';

export type TambloChannelId = 'tamblo' | 'tamblo-global' | 'corp-tamblo';

interface Credentials {
  clientId: string;
  /** Only stands for the secret, which stays in the main process. */
  clientSecret: string;
}

/** Has Tamblo create a robot. The user confirms it by scanning the code. */
export function useQrPairing(channelId: TambloChannelId) {
  const { channels } = useRpc();
  const [credentials, setCredentials] = useState<Credentials>();
  const flow = useQrFlow({
    async start() {
      setCredentials(undefined);
      const code = await channels.startTambloRegistration.mutate({ channelId });
      return { code, lifetimeMs: code.expireIn * 1000 };
    },
    async poll({
      deviceCode,
      pollInterval,
    }: Awaited<ReturnType<typeof channels.startTambloRegistration.mutate>>) {
      const answer = await channels.pollTambloRegistration.mutate({ channelId, deviceCode });
      if (answer.status === 'confirmed') setCredentials(answer);
      const seconds = (answer.status === 'waiting' && answer.pollInterval) || pollInterval;
      return { answer: answer.status, pauseMs: seconds * 1000 };
    },
    finalAnswers: ['confirmed', 'expired', 'denied'],
    expired: 'expired',
  });
  return { ...flow, credentials };
}
