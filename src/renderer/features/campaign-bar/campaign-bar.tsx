import { useAtomValue } from 'jotai';
import { X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { newTaskDraft, useDraftAccess } from '#renderer/platform/composer/draft.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { classNames } from '#renderer/platform/design/class-names.ts';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { usePageTracking } from '#renderer/platform/identity/use-page-tracking.ts';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { useCurrentModel } from '#renderer/platform/models/use-current-model.ts';
import type { CampaignBar } from '#shared/home/campaign-bar.ts';
import { CAMPAIGN_BAR_EVENTS } from '#shared/tracking-events/workbench.ts';
import { useBarVisits } from './bar-visits.ts';

type BarContent = NonNullable<CampaignBar['content']['en']>;
type BarAction = BarContent['primaryAction'];

const colors = {
  primary: 'bg-accent-soft',
  warning: 'bg-warning-soft',
  info: 'border border-line bg-raised',
};

/** Shows the campaign that the service announces, if there is one. */
export default function CurrentCampaignBar() {
  const bar = useCurrentBar();
  return bar && <Bar key={bar.id} bar={bar} />;
}

function useCurrentBar(): CampaignBar | null {
  const [bar, setBar] = useState<CampaignBar | null>(null);
  useEffect(() => {
    const { getCampaignBar: read, onCampaignBarChanged: subscribe } = getDesktopApi();
    let isOutdated = false;
    const stop = subscribe?.((next) => {
      isOutdated = true;
      setBar(next);
    });
    // Without an answer, there is nothing to announce.
    read?.().then(
      (current) => isOutdated || setBar(current),
      () => {},
    );
    return () => {
      isOutdated = true;
      stop?.();
    };
  }, []);
  return bar;
}

function Bar({ bar }: { bar: CampaignBar }) {
  const report = usePageTracking();
  const { campaignId: campaign_id, trackingTag: tracking_tag } = bar;
  const track = (name: keyof typeof CAMPAIGN_BAR_EVENTS): void =>
    report({ event_type: CAMPAIGN_BAR_EVENTS[name], campaign_id, tracking_tag });
  const { isShown, ...visits } = useBarVisits(bar, () => track('SHOWN'));
  const dismiss = (): void => {
    track('DISMISSED');
    visits.dismiss();
  };
  const isChinese = useAtomValue(languageAtom).startsWith('zh');
  const switchModel = useSwitchModel();
  const { zh, en } = bar.content;
  const content = isChinese ? (zh ?? en) : (en ?? zh);
  if (!isShown || !content) return null;
  const { title, description, primaryAction, secondaryAction } = content;
  const run = ({ action, payload = {} }: BarAction): void => {
    switch (action) {
      case 'switch-model':
        track('CLICKED');
        if (switchModel(payload.model)) visits.dismiss();
        break;
      case 'open-url':
        track('CLICKED');
        void openExternal(String(payload.url));
        break;
      case 'dismiss':
        dismiss();
        break;
      case 'dismiss-later':
        track('DISMISSED');
        visits.dismissForNow();
    }
  };
  return (
    <section
      aria-label={title}
      className={classNames(
        'mb-3 flex flex-wrap items-center gap-3 rounded-card py-2.5 pr-2 pl-3.5',
        colors[bar.severity],
      )}
    >
      {bar.imageSrc && (
        <Picture src={bar.imageSrc} alt="" className="size-10 rounded-control object-cover" />
      )}
      <div className="min-w-40 flex-1 wrap-anywhere">
        <p className="font-medium">{title}</p>
        {description && <p className="text-small">{description}</p>}
      </div>
      {secondaryAction && (
        <Button size="small" onClick={() => run(secondaryAction)}>
          {secondaryAction.label}
        </Button>
      )}
      <Button size="small" kind="primary" onClick={() => run(primaryAction)}>
        {primaryAction.label}
      </Button>
      <IconButton icon={X} label={t('campaignBar.close')} onClick={dismiss} />
    </section>
  );
}

/** Returns a function that chooses the model of the next task. It returns false if the user does not have the model. */
function useSwitchModel(): (key: unknown) => boolean {
  const { models } = useCurrentModel(undefined);
  const draft = useDraftAccess(newTaskDraft);
  return (wanted) => {
    const model = models.find(({ key }) => key === wanted);
    if (model) draft.change((now) => ({ ...now, modelLevel: model.key }));
    else toast.error(t('campaignBar.modelMissing'));
    return model !== undefined;
  };
}
