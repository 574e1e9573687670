import { useQuery } from '@tanstack/react-query';
import { CirclePlay } from 'lucide-react';
import { useEffect, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { openExternal } from '#renderer/platform/design/open-external.ts';
import { Picture } from '#renderer/platform/design/picture.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { usePageTracking } from '#renderer/platform/identity/use-page-tracking.ts';
import { t } from '#renderer/platform/locale/t.ts';
import type { ScheduleTemplate } from '#shared/home/content.ts';
import { type ScheduleForm, toScheduleForm } from '#shared/scheduled-tasks/schedule-form.ts';
import { CRON_EVENTS } from '#shared/tracking-events/cron.ts';

const firstShown = 5;

interface ScheduleTemplatesProps {
  chosenId: string | undefined;
  onChoose: (template: ScheduleTemplate) => void;
}

/** Offers templates of scheduled tasks. Without any, it shows nothing. */
export function ScheduleTemplates({ chosenId, onChoose }: ScheduleTemplatesProps) {
  const { data: templates = [] } = useQuery(
    useRpc().homeContent.listScheduleTemplates.queryOptions(),
  );
  const [isExpanded, setIsExpanded] = useState(false);
  const track = usePageTracking();
  const isOffered = templates.length > 0;
  useEffect(() => {
    if (isOffered) track({ event_type: CRON_EVENTS.PROMPT_TEMPLATES_SHOWN });
  }, [isOffered, track]);
  if (!isOffered) return null;
  const { id: template_id, videoUrl } = templates.find(({ id }) => id === chosenId) ?? {};
  const hasMore = !isExpanded && templates.length > firstShown + 1;
  return (
    <div role="group" aria-label={t('cron.templates')}>
      <p className="mb-1.5 font-medium" aria-hidden>
        {t('cron.templates')}
      </p>
      <div className="flex flex-wrap gap-1.5">
        {(hasMore ? templates.slice(0, firstShown) : templates).map((template) => (
          <button
            key={template.id}
            type="button"
            title={template.scheduleLabel}
            aria-pressed={template.id === chosenId}
            className="flex min-h-7 items-center gap-1.5 rounded-full border border-line px-3 text-small transition-colors hover:border-line-strong aria-pressed:border-accent aria-pressed:bg-accent-soft"
            onClick={() => onChoose(template)}
          >
            {template.iconUrl && <Picture src={template.iconUrl} alt="" className="size-4" />}
            {template.title}
          </button>
        ))}
        {hasMore && (
          <Button size="small" kind="quiet" onClick={() => setIsExpanded(true)}>
            {t('cron.templates.more')}
          </Button>
        )}
      </div>
      {videoUrl && (
        <Button
          size="small"
          kind="quiet"
          icon={CirclePlay}
          className="mt-1.5"
          onClick={() => {
            track({ event_type: CRON_EVENTS.PROMPT_TEMPLATE_PREVIEW_OPEN, template_id });
            void openExternal(videoUrl);
          }}
        >
          {t('cron.templates.watch')}
        </Button>
      )}
    </div>
  );
}

/** Returns the fields of the form for the schedule that a template proposes. */
export function toTemplateSchedule({
  schedulePreset: { frequency, time, weekdays = [1] },
}: Pick<ScheduleTemplate, 'schedulePreset'>): ScheduleForm {
  const days = weekdays.map((day) => day % 7);
  const form = { ...toScheduleForm(undefined), time };
  if (frequency !== 'weekly') return { ...form, repeat: frequency };
  if (days.length === 1) return { ...form, repeat: 'weekly', weekday: String(days[0]) };
  const [hour, minute] = time.split(':').map(Number);
  return { ...form, repeat: 'cron', expr: `${minute} ${hour} * * ${days.join(',')}` };
}
