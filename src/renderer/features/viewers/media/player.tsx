import { AudioLines } from 'lucide-react';
import { useState } from 'react';
import { ViewerProblem } from '#renderer/platform/viewers/viewer-states.tsx';
import type { FileViewerProps } from '#renderer/platform/workbench/viewer-types.ts';
import { mediaAddressOf } from './media-address.ts';

const videos = /\.(?:mp4|m4v|mov|webm|mkv|ogv)$/i;

/** Plays sound and video. The file is fetched in ranges, so seeking does not wait for all of it. */
export default function Player({ file }: FileViewerProps) {
  const [failedVersion, setFailedVersion] = useState<string>();
  if (failedVersion === file.version) {
    return <ViewerProblem file={file} reason="viewer.problem.unplayable" />;
  }
  const media = {
    src: mediaAddressOf(file),
    controls: true,
    controlsList: 'nodownload',
    preload: 'metadata',
    'aria-label': file.name,
    onError: () => setFailedVersion(file.version),
  };
  return (
    <div className="flex min-h-0 flex-1 flex-col items-center justify-center gap-4 bg-sunken p-4">
      {videos.test(file.path) ? (
        <video {...media} className="max-h-full w-full rounded-control" />
      ) : (
        <>
          <AudioLines size={40} className="text-faint" aria-hidden />
          <p className="max-w-full truncate font-medium">{file.name}</p>
          <audio {...media} className="w-full max-w-md" />
        </>
      )}
    </div>
  );
}
