import { useMutation } from '@tanstack/react-query';
import { useAtom, useAtomValue } from 'jotai';
import { useState } from 'react';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { Card } from '#renderer/platform/design/card.tsx';
import { Dialog } from '#renderer/platform/design/dialog.tsx';
import { Markdown } from '#renderer/platform/design/markdown/markdown.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { getStateUpdate } from '#shared/updates/update-state.ts';
import { appUpdateStateAtom, offeredUpdateAtom, updateNoticeStateAtom } from './update-state.ts';

/** Says in the sidebar that there is a new version, or how far it has come. */
export default function AppUpdateNoticeBar() {
  const [notice, setNotice] = useAtom(updateNoticeStateAtom);
  const state = useAtomValue(appUpdateStateAtom);
  const isMandatory = state ? getStateUpdate(state)?.mandatory : false;
  const [areNotesShown, setAreNotesShown] = useState(false);
  const install = useMutation({
    mutationFn: async () => getDesktopApi().installUpdate?.(),
  });
  if (!notice) return <UpdateOfferCard />;
  const { version } = notice;
  if (notice.status === 'downloading') {
    const text = t('updates.downloading', { version, percent: Math.floor(notice.progress) });
    return (
      <Card className="mb-2 px-3 py-2 text-small">
        <p>{text}</p>
        <progress
          aria-label={text}
          className="w-full accent-accent"
          max={100}
          value={notice.progress}
        />
      </Card>
    );
  }
  const postpone = (): void => {
    setNotice(null);
    void getDesktopApi().deferCurrentUpdate?.();
  };
  const { releaseNotes } = notice;
  return (
    <Card className="mb-2 px-3 py-2 text-small">
      <div role="status">
        <p className="font-medium">{t('updates.ready', { version })}</p>
        <p className="text-muted">{t('updates.ready.text')}</p>
      </div>
      <div className="mt-2 flex flex-wrap gap-1.5">
        <Button
          kind="primary"
          size="small"
          isBusy={install.isPending}
          onClick={() => install.mutate()}
        >
          {t('updates.restart')}
        </Button>
        {!isMandatory && (
          <Button size="small" onClick={postpone}>
            {t('updates.later')}
          </Button>
        )}
        {releaseNotes && (
          <Button kind="quiet" size="small" onClick={() => setAreNotesShown(true)}>
            {t('updates.notes')}
          </Button>
        )}
      </div>
      {releaseNotes && (
        <Dialog
          isOpen={areNotesShown}
          onClose={() => setAreNotesShown(false)}
          title={t('updates.notes.title', { version: releaseNotes.version })}
        >
          {releaseNotes.pages.map((page) => (
            <Markdown key={page} text={page} />
          ))}
        </Dialog>
      )}
    </Card>
  );
}

function UpdateOfferCard() {
  const offered = useAtomValue(offeredUpdateAtom);
  const load = useMutation({
    mutationFn: async () => getDesktopApi().downloadUpdate?.(),
  });
  if (!offered) return null;
  return (
    <Card className="mb-2 px-3 py-2 text-small">
      <p role="status" className="font-medium">
        {t('updates.available', { version: offered.version })}
      </p>
      <div className="mt-2 flex flex-wrap gap-1.5">
        <Button kind="primary" size="small" isBusy={load.isPending} onClick={() => load.mutate()}>
          {t('updates.download')}
        </Button>
        {!offered.mandatory && (
          <Button size="small" onClick={() => void getDesktopApi().deferCurrentUpdate?.()}>
            {t('updates.later')}
          </Button>
        )}
      </div>
    </Card>
  );
}
