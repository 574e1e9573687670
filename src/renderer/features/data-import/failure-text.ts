import { formatSize } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ImportFailure } from '#shared/data-import/import-page.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';

/** Says why an import ended early, and what to do next. */
export function importFailureText({ code, requiredBytes, availableBytes }: ImportFailure): string {
  if (requiredBytes !== undefined && availableBytes !== undefined) {
    return t('dataImport.failure.WORKSPACE_INSUFFICIENT_SPACE', {
      required: formatSize(requiredBytes),
      available: formatSize(availableBytes),
    });
  }
  const key = `dataImport.failure.${code}`;
  return t(t.has(key) ? (key as LabelKey) : 'dataImport.failure.unknown');
}
