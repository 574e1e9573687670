import { X } from 'lucide-react';
import { useAtom } from 'jotai';
import { useEffect, useEffectEvent } from 'react';
import * as z from 'zod/mini';
import { Button } from '#renderer/platform/design/button.tsx';
import { cardFrame } from '#renderer/platform/design/card.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { staticPage } from '#renderer/platform/design/static-page.ts';
import { storedAtom } from '#renderer/platform/storage/page-storage.ts';
import type { ShownActivity } from '#shared/home/content.ts';

const impressionsAtom = storedAtom('activity-impressions', z.record(z.string(), z.number()), {});

interface ActivityCardProps {
  activity: ShownActivity;
  onClose: (id: string) => void;
}

/** Shows a page of the service as a picture of itself: it runs no scripts, loads nothing and takes no clicks. */
export function ActivityCard({ activity, onClose }: ActivityCardProps) {
  const { id, title, html, height, openUrl, maxImpressions } = activity;
  const [impressions, setImpressions] = useAtom(impressionsAtom);
  const count = useEffectEvent(() => {
    const seen = impressions[id] ?? 0;
    if (maxImpressions !== undefined && seen >= maxImpressions) onClose(id);
    else setImpressions({ [id]: seen + 1 });
  });
  useEffect(() => count(), []);
  return (
    <div className={classNames(cardFrame, 'relative mb-3 overflow-hidden')}>
      <iframe
        title={title}
        {...staticPage(html)}
        tabIndex={-1}
        style={{ height }}
        className="pointer-events-none w-full bg-[white] scheme-light"
      />
      <div className="absolute top-1.5 right-1.5 flex gap-1.5">
        {openUrl && (
          <Button size="small" onClick={() => void openExternal(openUrl)}>
            {t('home.activity.open')}
          </Button>
        )}
        <IconButton
          icon={X}
          label={t('home.notice.close', { title })}
          onClick={() => onClose(id)}
        />
      </div>
    </div>
  );
}
