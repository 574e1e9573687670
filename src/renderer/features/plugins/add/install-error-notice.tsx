import { useState } from 'react';
import { ConfirmDialog } from '#renderer/platform/design/confirm.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { readErrorDetails } from '#renderer/platform/market/share-download-errors.ts';
import { isCancelled, readFailureCode } from '#renderer/platform/rpc/error-classifiers.ts';
import { errorMessage } from '#shared/errors.ts';

const noticeMs = 8000;
/** The download does not match what the market has published. */
const integrityFailure = /INTEGRITY|DIGEST|HASH_MISMATCH|CHECKSUM/;

/**
 * Explains a package that is damaged or was changed on the way. `showInstallError` returns false for other
 * failures, which the caller explains.
 */
export function usePluginInstallErrorNotice() {
  const [detail, setDetail] = useState<string>();
  const showInstallError = (error: unknown): boolean => {
    if (isCancelled(error) || readFailureCode(error) === 'PLUGIN_INSTALL_DECLINED') return true;
    if (!integrityFailure.test(`${readFailureCode(error)} ${errorMessage(error)}`)) return false;
    toast.error(t('plugins.installErrors.packageIntegrityFailed'), {
      duration: noticeMs,
      action: {
        label: t('plugins.installErrors.viewDetails'),
        onClick: () => setDetail(describe(error)),
      },
    });
    return true;
  };
  const copy = async (): Promise<void> => {
    await navigator.clipboard.writeText(detail ?? '');
    toast.success(t('plugins.installErrors.copied'));
    setDetail(undefined);
  };
  const dialog = detail !== undefined && (
    <ConfirmDialog
      question={{
        title: t('plugins.installErrors.detailTitle'),
        text: `${t('plugins.installErrors.detailHint')}\n\n${detail}`,
        action: t('plugins.installErrors.copyDetail'),
        cancel: t('plugins.installErrors.close'),
        answer: (isCopy) => {
          if (isCopy) copy().catch(showErrorToast);
          else setDetail(undefined);
        },
      }}
    />
  );
  return { showInstallError, dialog };
}

function describe(error: unknown): string {
  const details = Object.entries(readErrorDetails(error) ?? {});
  return [errorMessage(error), ...details.map(([name, value]) => `${name}: ${value}`)].join('\n');
}
