import type { LabelKey } from '#shared/locale/page-texts.ts';
import { lookupTable } from '#shared/lookup-table.ts';

const messages = lookupTable<LabelKey>({
  permission_denied: 'spaceFeishu.importDenied',
  source_conflict: 'spaceFeishu.importConflict',
  invalid_request: 'spaceFeishu.importInvalid',
  space_unavailable: 'spaceFeishu.importSpaceUnavailable',
  resource_not_found: 'spaceFeishu.importNotFound',
  resource_too_large: 'spaceFeishu.importTooLarge',
});

/** Returns a function that explains why an import has failed, by the service's code. */
export function mapSourceImportError(isTamblo: boolean): (code: string) => LabelKey {
  return (code) => {
    if (code === 'connection_unavailable' || code === 'KPW_CREDENTIAL_UNAVAILABLE') {
      return isTamblo
        ? 'spaceTamblo.connectionUnavailable'
        : 'spaceFeishu.importConnectionUnavailable';
    }
    return messages[code] ?? 'spaceFeishu.failed';
  };
}
