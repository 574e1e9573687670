import { DriveBrowser } from '#renderer/platform/spaces/drive/drive-browser.tsx';
import { toSpaceFileTab } from '#renderer/platform/spaces/files/file-tabs.ts';
import { useSpaceScope } from '#renderer/platform/spaces/use-space-scope.ts';
import { useTaskPanel } from '#renderer/platform/workbench/panel/panel-state.ts';
import type { PanelTabProps } from '#renderer/platform/workbench/panel/panel-types.ts';
import { driveFileName } from '#shared/spaces/drive-paths.ts';

/** Lists the files of a space beside its conversation. */
export default function FilesTab({ chat: { id: spaceId } }: PanelTabProps) {
  const scope = useSpaceScope();
  const panel = useTaskPanel(spaceId);
  const collection = 'materials';
  return (
    <DriveBrowser
      scope={scope}
      spaceId={spaceId}
      collection={collection}
      onOpen={({ id, path }) =>
        panel.open(
          toSpaceFileTab({ scope, spaceId, collection }, { id, name: driveFileName(path) }),
        )
      }
    />
  );
}
