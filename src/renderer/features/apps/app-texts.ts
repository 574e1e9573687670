import { failureText, type FailureTexts } from '#renderer/platform/design/failure-text.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { AppOperationType } from '#shared/apps/installed-apps.ts';

/** Explains why an application could not be shown, installed, changed or removed. */
export const appFailures: FailureTexts = {
  'app-busy': 'apps.busyError',
  'app-incompatible': 'apps.incompatibleError',
  'app-not-found': 'apps.detail.gone',
  'app-operation-failed': 'apps.genericError',
  'app-package-cancelled': 'apps.cancelledError',
  'app-package-conflict': 'apps.localInstall.errors.conflict',
  'app-package-expired': 'apps.localInstall.errors.expired',
  'app-package-invalid': 'apps.localInstall.errors.invalid',
  'app-package-misleading': 'failure.misleadingName',
  'app-package-not-found': 'apps.localInstall.errors.notFound',
  'app-package-operation-failed': 'apps.localInstall.errors.generic',
  'app-package-protected': 'apps.protectedError',
  'app-protected': 'apps.protectedError',
  'apps-auth-required': 'failure.signedOut',
  'apps-disabled': 'apps.unavailable.text',
  'apps-unavailable': 'apps.notReadyError',
  'install-expired': 'apps.changedError',
  'installation-changed': 'apps.changedError',
  'invalid-response': 'apps.marketError',
  'market-disabled': 'apps.marketDisabled',
  'no-release': 'apps.noRelease',
  'not-found': 'apps.detail.gone',
  'package-download-timeout': 'apps.downloadTimeout',
  'release-changed': 'apps.changedError',
  'release-expired': 'apps.changedError',
  'source-unavailable': 'apps.marketError',
  'source-unverified': 'apps.unverifiedError',
};

export function appFailureText(error: unknown, type?: AppOperationType): string {
  // For an installed application, "no release" means that there is no newer one.
  const texts =
    type === 'update' ? { ...appFailures, 'no-release': 'apps.upToDate' as const } : appFailures;
  return failureText(error, texts, 'apps.genericError');
}

interface Unavailable {
  /** The remark on a card. */
  label: string;
  description: string;
}

interface Availability {
  status: string;
  reasonCode?: string | null;
  compatibilityReason?: string;
}

/** Explains why an application of the market cannot be installed. Returns undefined if it can. */
export function describeUnavailable(availability: Availability): Unavailable | undefined {
  const { status, reasonCode, compatibilityReason } = availability;
  if (status !== 'unavailable') return undefined;
  if (reasonCode === 'NO_RELEASE') {
    return { label: t('apps.noReleaseShort'), description: t('apps.noRelease') };
  }
  const reason = compatibilityReason ?? reasonCode ?? '';
  if (!reason.startsWith('RUNTIME_')) {
    return { label: t('apps.installUnavailableShort'), description: t('apps.installUnavailable') };
  }
  const { label, description } = describeIncompatible(reason);
  return { label: t(label), description: t(description) };
}

export function describeIncompatible(reason: string | undefined) {
  const cause = reason === 'RUNTIME_PLATFORM_UNSUPPORTED' ? 'platform' : 'version';
  return {
    label: `apps.incompatible.${cause}Short`,
    description: `apps.incompatible.${cause}`,
  } as const;
}
