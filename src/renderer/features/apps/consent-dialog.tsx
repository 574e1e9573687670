import { t } from '#renderer/platform/locale/t.ts';
import { formatSize } from '#renderer/platform/locale/format.ts';
import { InstallPreviewDialog } from '#renderer/platform/market/install-preview-dialog.tsx';
import type { AppAccess } from '#shared/apps/access.ts';
import { describeReplaced } from '#shared/apps/describe-replaced.ts';
import type { AppOrigin } from '#shared/apps/installed-apps.ts';
import { AppAccessList } from './app-access.tsx';

/** What the user agrees to when they install or update an application. */
export interface Consent {
  appId: string;
  name: string;
  title: string;
  description?: string;
  publisher?: string;
  /** Names the application that offers the package. */
  offeredBy?: string;
  version: string;
  sizeBytes?: number;
  access: readonly AppAccess[];
  /** What the installed version may do already. */
  known?: readonly AppAccess[];
  isUpdate?: boolean;
  /** Known for packages from a file. The market's packages are verified during their installation. */
  originVerification?: AppOrigin;
  installedVersion?: string;
  installedName?: string;
  findsData?: boolean;
  hasNamesake?: boolean;
  replacesOfficial?: boolean;
  isBusy?: boolean;
  /** Why the installation has failed, if the dialog stays open for another try. */
  error?: string;
  onAgree: () => void;
  onClose: () => void;
}

/** Says what an application may do before it is installed. */
export function ConsentDialog({ consent }: { consent: Consent }) {
  const { publisher, offeredBy, version, sizeBytes, originVerification } = consent;
  const isUnverified = originVerification?.origin === 'unofficial';
  return (
    <InstallPreviewDialog
      title={consent.title}
      description={consent.description}
      facts={[
        offeredBy && t('apps.offeredBy', { name: offeredBy }),
        publisher &&
          t(isUnverified ? 'apps.claimedPublisher' : 'apps.publisher', { name: publisher }),
        t('skills.detail.version', { version }),
        sizeBytes === undefined ? null : t('apps.detail.size', { size: formatSize(sizeBytes) }),
      ]}
      warning={originVerification && describeOrigin(originVerification, consent.replacesOfficial)}
      replaces={describeReplaced(consent, t)}
      action={consent.isUpdate ? t('market.update') : undefined}
      isBusy={consent.isBusy ?? false}
      error={consent.error}
      onInstall={consent.onAgree}
      onClose={consent.onClose}
    >
      <h3 className="mb-2 font-medium">{t('apps.access')}</h3>
      <AppAccessList access={consent.access} known={consent.known} />
    </InstallPreviewDialog>
  );
}

/** Returns why the user should hesitate, if there is a reason. */
export function describeOrigin(
  { origin, reason }: AppOrigin,
  replacesOfficial: boolean | undefined,
): string | undefined {
  if (reason === 'revoked-key') return t('apps.install.revoked');
  if (origin === 'official') return undefined;
  return t(replacesOfficial ? 'apps.install.replacesOfficial' : 'apps.install.unofficial');
}
