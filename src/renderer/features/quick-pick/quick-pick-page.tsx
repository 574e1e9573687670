import { BrandMark } from '#renderer/platform/design/brand-mark.tsx';
import { Button } from '#renderer/platform/design/button.tsx';
import { useIdentityReading, usePageServices } from '#renderer/platform/identity/page-context.ts';
import { PageSessionProvider } from '#renderer/platform/identity/page-session-provider.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { getLocalizedDisplayName } from '#shared/profile/product.ts';
import { QuickPick } from './quick-pick.tsx';
import { quickPickHost } from './quick-pick-host-service.ts';
import { QuickPickFrame } from './quick-pick-frame.tsx';

/** Shows the quick pick of the signed-in identity, and otherwise the way to the sign-in. */
export function QuickPickPage() {
  const { identity } = usePageServices();
  const reading = useIdentityReading();
  const { scope } = identity;
  if (reading.kind === 'loading') return null;
  const isOpen = reading.kind === 'known' && reading.account.loggedIn && scope !== undefined;
  if (!isOpen) return <SignInNotice />;
  return (
    <PageSessionProvider key={scope.activationId}>
      <QuickPick />
    </PageSessionProvider>
  );
}

function SignInNotice() {
  const product = getLocalizedDisplayName([document.documentElement.lang]);
  return (
    <QuickPickFrame>
      <div className="flex h-16 items-center gap-3 px-4">
        <BrandMark size={24} />
        <p className="flex-1">{t('quickPick.signIn.text')}</p>
        <Button kind="primary" autoFocus onClick={() => void quickPickHost.openTask(null, null)}>
          {t('quickPick.signIn', { product })}
        </Button>
      </div>
    </QuickPickFrame>
  );
}
