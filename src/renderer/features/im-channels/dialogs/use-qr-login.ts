import { useRef, useState } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useQrFlow } from '../qr/use-qr-flow.ts';

/** Follows the sign-in to WeChat. `verify` passes on the digits that the phone asks for. */
export function useQrLogin(onConfirmed: () => void) {
  const { channels } = useRpc();
  const passOn = useRef<(digits: string) => void>(undefined);
  const digits = useRef<Promise<string>>(undefined);
  const [isVerifying, setIsVerifying] = useState(false);
  const flow = useQrFlow({
    async start() {
      digits.current = undefined;
      return { code: await channels.startWeixinQrLogin.mutate() };
    },
    async poll({ qrcode }: { qrcode: string; qrImage: string }) {
      const verifyCode = await digits.current;
      const { status } = await channels.pollWeixinQrLogin.mutate({ qrcode, verifyCode });
      // Not earlier: if the question fails, it is asked again with the same digits.
      digits.current = undefined;
      setIsVerifying(false);
      if (status === 'needVerifycode') {
        digits.current = new Promise((resolve) => (passOn.current = resolve));
      }
      if (status === 'confirmed') onConfirmed();
      // Each question waits for news by itself.
      return { answer: status, pauseMs: 0 };
    },
    finalAnswers: ['confirmed', 'expired', 'verifyBlocked'],
    expired: 'expired',
    renewals: 3,
  });
  return {
    ...flow,
    state: isVerifying && flow.state === 'needVerifycode' ? ('scanned' as const) : flow.state,
    verify: (code: string) => {
      setIsVerifying(true);
      passOn.current?.(code);
    },
  };
}
