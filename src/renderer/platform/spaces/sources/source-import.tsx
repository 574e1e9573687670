import { usePageSession } from '#renderer/platform/identity/page-context.ts';
import type { BrowserDrivePlatform } from '../drive/browser-drive-platform.ts';
import { SourceImportPicker } from './import-picker.tsx';
import type { SpaceSource } from './source-records.ts';
import { useSourceApi } from './use-source-api.ts';

interface SourceImportProps {
  platform: BrowserDrivePlatform;
  source: SpaceSource;
  onClose: () => void;
}

/** Imports documents of a source into the space of an open drive. */
export function SourceImport({ platform, source, onClose }: SourceImportProps) {
  const { scope, spaceId } = platform.context;
  return (
    <SourceImportPicker
      api={useSourceApi(source)}
      scope={scope}
      sessionKey={usePageSession().scope.activationId}
      spaceId={spaceId}
      source={source}
      onImported={() => platform.reload()}
      onClose={onClose}
    />
  );
}
