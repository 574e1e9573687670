import type { FailureTexts } from '../design/failure-text.ts';

/** Explains why a workbench could not be installed, changed or removed. */
export const workbenchFailures: FailureTexts = {
  INVALID_WORKBENCH_PACKAGE: 'workbenchMarket.failure.package',
  VADAVOR_BUILTIN_PROTECTED: 'workbenchMarket.failure.builtin',
  VADAVOR_DOWNLOAD_FAILED: 'workbenchMarket.failure.download',
  VADAVOR_DOWNLOAD_URL_INVALID: 'workbenchMarket.failure.package',
  VADAVOR_ID_MISMATCH: 'workbenchMarket.failure.package',
  VADAVOR_INSTALL_FAILED: 'workbenchMarket.failure.install',
  VADAVOR_INSTALL_IN_PROGRESS: 'workbenchMarket.failure.busy',
  VADAVOR_MARKET_IDENTITY_UNVERIFIED: 'workbenchMarket.failure.unverified',
  VADAVOR_NOT_INSTALLED: 'workbenchMarket.failure.gone',
  VADAVOR_NOT_MANAGED: 'workbenchMarket.lifecycleUnavailable',
  VADAVOR_PREVIEW_ACCOUNT_REQUIRED: 'workbenchMarket.failure.unverified',
  VADAVOR_PREVIEW_VERSION_CHANGED: 'workbenchMarket.failure.changed',
  VADAVOR_ZIP_INVALID: 'workbenchMarket.failure.package',
  VADAVOR_ZIP_NOT_FOUND: 'workbenchMarket.failure.package',
};
