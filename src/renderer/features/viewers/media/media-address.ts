import { localFileAddress } from '#renderer/platform/desktop/local-file.ts';
import type { FileViewerProps } from '#renderer/platform/workbench/viewer-types.ts';

/** Returns a URL that changes with the file, so that the element loads it again. */
export function mediaAddressOf({ path, subChatId, version }: FileViewerProps['file']): string {
  return `${localFileAddress(path, subChatId)}&version=${version}`;
}
