import type { LabelKey } from '#shared/locale/page-texts.ts';
import { failureText, type FailureTexts } from '../design/failure-text.ts';
import { toast } from '../design/toast.tsx';
import { t } from '../locale/t.ts';
import { readFailureCode } from '../rpc/error-classifiers.ts';
import { mapShareDownloadError } from './share-download-errors.ts';

/** Explains why a skill or plugin could not be installed, changed, shared or removed. */
export const extensionFailures: FailureTexts = {
  ARCHIVE_REFUSED: 'extensions.refused.invalid',
  BODY_TOO_LARGE: 'extensions.refused.tooLarge',
  DOWNLOAD_ADDRESS_REFUSED: 'extensions.refused.address',
  DOWNLOAD_CONNECTION_LOST: 'extensions.refused.unavailable',
  DOWNLOAD_DIGEST_MISMATCH: 'extensions.refused.integrity',
  ENTERPRISE_MARKET_API_ERROR: 'extensions.refused.unavailable',
  ENTERPRISE_MARKET_DOWNLOAD_URL_MISSING: 'extensions.refused.notOffered',
  ENTERPRISE_UPLOAD_FAILED: 'extensions.refused.unavailable',
  IDENTITY_ACCESS_DENIED: 'extensions.refused.forbidden',
  IDENTITY_CONNECTOR_EXPLICIT_CONFIG_REQUIRED: 'extensions.refused.connectorOff',
  MANAGED_RESOURCE_LOCKED: 'extensions.refused.required',
  PLUGIN_ALREADY_INSTALLED: 'extensions.refused.alreadyInstalled',
  PLUGIN_FOLDER_CONFLICT: 'extensions.refused.nameTaken',
  PLUGIN_MANAGED_BY_ORGANIZATION: 'extensions.refused.managed',
  PLUGIN_MANIFEST_MISSING: 'extensions.refused.noPlugin',
  PLUGIN_MARKET_IDENTITY_MISMATCH: 'extensions.refused.marketChanged',
  PLUGIN_MARKET_NOT_FOUND: 'extensions.refused.notOffered',
  PLUGIN_PACKAGE_INVALID: 'extensions.refused.invalid',
  PLUGIN_SELECTION_EXPIRED: 'extensions.refused.chooseAgain',
  PLUGIN_SHARE_UNAVAILABLE: 'extensions.refused.link',
  PUBLIC_SKILL_SUBMISSION_FAILED: 'extensions.refused.submission',
  SHARE_EXTENSION_TYPE_MISMATCH: 'extensions.refused.otherKind',
  SHARE_SIZE_EXCEEDED: 'extensions.refused.tooLarge',
  SKILL_DIR_IN_USE: 'extensions.refused.inUse',
  SKILL_ENTERPRISE_SHARE_AUTH_MISMATCH: 'extensions.refused.link',
  SKILL_ENTERPRISE_SHARE_AUTH_REQUIRED: 'extensions.refused.link',
  SKILL_ENTERPRISE_SHARE_ID_INVALID: 'extensions.refused.link',
  SKILL_IDENTITY_NOT_CALIBRATED: 'failure.signedOut',
  SKILL_INSTALL_BUSY: 'extensions.refused.inUse',
  SKILL_INSTALL_SOURCE_CHANGED: 'extensions.refused.marketChanged',
  SKILL_MARKET_NOT_FOUND: 'extensions.refused.notOffered',
  SKILL_MD_MISSING_NAME: 'extensions.refused.invalid',
  SKILL_MD_NOT_A_FILE: 'extensions.refused.invalid',
  SKILL_MD_NO_FRONTMATTER: 'extensions.refused.invalid',
  SKILL_MD_YAML_PARSE_ERROR: 'extensions.refused.invalid',
  SKILL_PACKAGE_INVALID: 'extensions.refused.noSkill',
  SKILL_PACKAGE_INVALID_BASE64: 'extensions.refused.invalid',
  SKILL_PACKAGE_LIMIT_EXCEEDED: 'extensions.refused.tooLarge',
  SKILL_PACKAGE_ROOT_AMBIGUOUS: 'extensions.refused.invalid',
  SKILL_PREVIEW_MISMATCH: 'extensions.refused.marketChanged',
  SKILL_PREVIEW_REQUIRED: 'extensions.refused.marketChanged',
  SKILL_PREVIEW_TARGET_CHANGED: 'extensions.refused.marketChanged',
  SKILL_RUNTIME_NAME_CONFLICT: 'extensions.refused.nameTaken',
  SKILL_SERVICE_UNAVAILABLE: 'extensions.refused.unavailable',
  SKILL_SHARE_EXPIRED: 'extensions.refused.link',
  SKILL_SHARE_UNVERIFIED: 'extensions.refused.integrity',
  SKILL_TARGET_EXISTS: 'extensions.refused.nameTaken',
  SKILL_UNVERIFIED_REPLACEMENT_FORBIDDEN: 'extensions.refused.nameTaken',
  SUBMISSION_PACKAGE_INVALID: 'extensions.refused.invalid',
  api_error: 'extensions.refused.unavailable',
  invalid_category: 'extensions.refused.submission',
  publish_fields_missing: 'extensions.refused.submission',
};

/** Shows why a change failed. `fallback` is the text for a failure without a known reason. */
export function showExtensionFailure(error: unknown, fallback: LabelKey): void {
  const text = extensionFailureText(error, fallback);
  toast.error(text, { id: text });
}

export function extensionFailureText(error: unknown, fallback: LabelKey): string {
  const text = failureText(error, extensionFailures);
  const isExplained = readFailureCode(error) !== undefined && text !== t('failure.unknown');
  return isExplained ? text : t(fallback);
}

/** Explains why something could not be downloaded. `fallback` is the text for a failure without a known reason. */
export function downloadFailureText(error: unknown, fallback: LabelKey): string {
  const kind = mapShareDownloadError(error);
  const text = `skills.enterpriseMarket.installErrors.${kind}` as const;
  return extensionFailureText(error, kind === 'unknown' ? fallback : text);
}
