import { useQuery } from '@tanstack/react-query';
import { useEffect, useRef, useState, type MouseEvent } from 'react';
import type { AnnotationTarget } from '#renderer/platform/annotations/reference.ts';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { useToolbarZoom, type Zoom } from '#renderer/platform/viewers/toolbar/use-toolbar-zoom.ts';
import { ViewerLoading, ViewerProblem } from '#renderer/platform/viewers/viewer-states.tsx';
import type { FileViewerProps } from '#renderer/platform/workbench/viewer-types.ts';
import { mediaAddressOf } from './media-address.ts';

interface Size {
  width: number;
  height: number;
}

/** Shows a picture. A click marks a point of it. */
export default function PictureViewer(props: FileViewerProps) {
  const { file } = props;
  const [failedVersion, setFailedVersion] = useState<string>();
  const { subChatId, path, version } = file;
  // Browsers cannot decode TIFF, so the main process converts its first page.
  const isTiff = /\.tiff?$/i.test(path);
  const tiff = useQuery({
    ...useRpc().files.tiffPreview.queryOptions({ subChatId, path, version }),
    enabled: isTiff,
  });
  const address = isTiff ? tiff.data?.dataUrl : mediaAddressOf(file);
  if (file.isOversizedPicture)
    return <ViewerProblem file={file} reason="viewer.problem.tooManyPixels" />;
  if (failedVersion === file.version || tiff.isError)
    return <ViewerProblem file={file} reason="viewer.problem.damaged" />;
  if (!address) return <ViewerLoading />;
  return (
    <MarkedPicture {...props} address={address} onError={() => setFailedVersion(file.version)} />
  );
}

function MarkedPicture({
  file,
  toolbar,
  focused,
  onMark,
  address,
  onError,
}: FileViewerProps & { address: string; onError: () => void }) {
  const [area, room] = useSize();
  const [natural, setNatural] = useState<Size>();
  const [zoom, setZoom] = useState<Zoom>('fit');
  const [clicked, setClicked] = useState<{ target: AnnotationTarget; focused: unknown }>();
  const fitted =
    natural && room && Math.min(1, room.width / natural.width, room.height / natural.height);
  const scale = zoom === 'fit' ? fitted : zoom;
  useToolbarZoom(toolbar, scale ? { value: scale, fitting: zoom === 'fit' } : undefined, setZoom);
  const point = clicked && clicked.focused === focused ? clicked.target : focused?.target;

  const mark = ({ currentTarget, clientX, clientY }: MouseEvent): void => {
    const { left, top, width, height } = currentTarget.getBoundingClientRect();
    const [x, y] = [toFraction(clientX - left, width), toFraction(clientY - top, height)];
    setClicked({ target: { kind: 'point', x, y }, focused });
    onMark({ kind: 'point', x, y });
  };

  return (
    <div
      ref={area}
      tabIndex={0}
      className="flex min-h-0 flex-1 overflow-auto bg-sunken p-4 -outline-offset-2"
    >
      <div className="relative m-auto shrink-0">
        <Picture
          src={address}
          alt={file.name}
          draggable={false}
          // Transparent pictures are usually drawn for a white page.
          className="max-w-none cursor-crosshair bg-[white] outline outline-line"
          style={
            natural && scale
              ? { width: Math.floor(natural.width * scale) }
              : { opacity: 0, width: 1 }
          }
          onLoad={({ currentTarget: { naturalWidth, naturalHeight } }) =>
            setNatural({ width: naturalWidth || 600, height: naturalHeight || 600 })
          }
          onError={onError}
          onClick={mark}
        />
        {point?.kind === 'point' && (
          <span
            className="pointer-events-none absolute size-4 -translate-1/2 rounded-full border-2 border-on-accent bg-accent shadow-floating"
            style={{ left: `${point.x * 100}%`, top: `${point.y * 100}%` }}
          />
        )}
      </div>
    </div>
  );
}

function toFraction(offset: number, length: number): number {
  return Math.min(1, Math.max(0, Math.round((offset / length) * 1000) / 1000));
}

function useSize() {
  const element = useRef<HTMLDivElement>(null);
  const [size, setSize] = useState<Size>();
  useEffect(() => {
    const observer = new ResizeObserver(([entry]) => setSize(entry?.contentRect));
    observer.observe(element.current!);
    return () => observer.disconnect();
  }, []);
  return [element, size] as const;
}
