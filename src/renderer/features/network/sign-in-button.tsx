import { Suspense, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { lazyWithTexts } from '#renderer/platform/design/lazy-with-texts.ts';
import { t } from '#renderer/platform/locale/t.ts';

const LoginNetworkSettings = lazyWithTexts(() => import('./login-network-settings.tsx'));

export function SignInNetworkButton() {
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <Button kind="quiet" size="small" onClick={() => setIsOpen(true)}>
        {t('network.settings')}
      </Button>
      <Suspense>{isOpen && <LoginNetworkSettings onClose={() => setIsOpen(false)} />}</Suspense>
    </>
  );
}
