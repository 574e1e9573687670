import { useQuery } from '@tanstack/react-query';
import { FolderOpen, X } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { formatSize } from '#renderer/platform/locale/format.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { BrowserDownload } from '#shared/in-app-browser/records.ts';
import type { BrowserSession } from './browser-session.ts';

interface DownloadsProps {
  browser: BrowserSession;
  isOpen: boolean;
  onOpenChange: (isOpen: boolean) => void;
}

/** Lists the files that the user has downloaded in this conversation. A new download opens the list. */
export function Downloads({ browser, isOpen, onOpenChange }: DownloadsProps) {
  const { rpc, session } = browser;
  const { data: downloads = [] } = useQuery(rpc.listDownloads.queryOptions({ session }));
  const [shownSince] = useState(Date.now);
  // A small file may be complete before this renders for the first time.
  const isNew = ({ state, startedAt }: BrowserDownload): boolean =>
    state === 'running' || startedAt >= shownSince;
  const count = downloads.filter(isNew).length;
  const previousCount = useRef(count);
  useEffect(() => {
    if (count > previousCount.current) onOpenChange(true);
    previousCount.current = count;
  }, [count, onOpenChange]);
  if (!isOpen) return null;
  return (
    <section aria-label={t('browser.downloads')} className="border-t border-line px-3 py-2">
      <div className="flex items-center justify-between">
        <h2 className="font-medium">{t('browser.downloads')}</h2>
        <IconButton icon={X} label={t('common.close')} onClick={() => onOpenChange(false)} />
      </div>
      {downloads.length === 0 && <p className="text-muted">{t('browser.noDownloads')}</p>}
      <ul className="max-h-40 overflow-y-auto">
        {downloads.toReversed().map((download) => (
          <DownloadRow key={download.downloadId} download={download} browser={browser} />
        ))}
      </ul>
    </section>
  );
}

function DownloadRow({
  download,
  browser,
}: {
  download: BrowserDownload;
  browser: BrowserSession;
}) {
  const { downloadId, fileName: name, state, receivedBytes, totalBytes } = download;
  const { rpc, session } = browser;
  const act = (procedure: 'cancelDownload' | 'revealDownload') => (): void => {
    rpc[procedure].mutate({ session, downloadId }).catch(showErrorToast);
  };
  return (
    <li className="flex min-h-9 items-center gap-3">
      <span className="min-w-0 flex-1 truncate" title={name}>
        {name}
      </span>
      {state === 'running' && (
        <progress
          aria-label={name}
          className="h-1 w-20 shrink-0 accent-accent"
          max={totalBytes ?? undefined}
          value={totalBytes ? receivedBytes : undefined}
        />
      )}
      <span className="shrink-0 text-small text-muted">{describe(download)}</span>
      {state === 'running' && (
        <IconButton
          icon={X}
          label={t('browser.download.cancel', { name })}
          onClick={act('cancelDownload')}
        />
      )}
      {state === 'completed' && (
        <IconButton
          icon={FolderOpen}
          label={t('browser.download.show', { name })}
          onClick={act('revealDownload')}
        />
      )}
    </li>
  );
}

function describe({ state, receivedBytes, totalBytes }: BrowserDownload): string {
  if (state === 'cancelled') return t('browser.download.cancelled');
  if (state === 'failed') return t('browser.download.failed');
  const received = formatSize(receivedBytes);
  if (state === 'completed' || totalBytes === null) return received;
  return t('browser.download.progress', { received, total: formatSize(totalBytes) });
}
